#include "rezaz/products/bench/bench_sensor.h"

#include <utility>

#include "platform/imaging_driver/sensor_registers.h"
#include "rezaz/drivers/sensors/gorlan/gorlan_sensor_driver.h"
#include "rezaz/drivers/sensors/gorlan/gorlan_tables.h"
#include "rezaz/products/bench/bench_modules.h"
#include "rezaz/qmis/qmis_client.h"

namespace rezaz::bench {
namespace {

constexpr uint64_t kDoubleDensityRegister = 0x3200;

// The order matters: of the modes that cover a request the first is kept, and so small streams get a binned one. None
// may be smaller, since the statistics engine halves its input and must then deliver 640 pixels a row.
constexpr GorlanVariant::Mode kModes[] = {
    {kBinnedArray, 2, 30, {75, 4000}, {78, 4160}}, {{1280, 720}, 2, 30, {75, 4000}, {78, 4160}},
    {kPixelArray, 1, 30, {75, 2000}, {78, 2080}},  {{2560, 1440}, 1, 30, {75, 2000}, {78, 2080}},
    {{1280, 720}, 2, 60, {75, 2000}, {78, 2080}},  {{1280, 720}, 2, 120, {75, 1000}, {78, 1040}},
};

constexpr GorlanVariant kSensor = {.pixel_array = kPixelArray,
                                   .pixel_pitch_um = 2,
                                   .wide_size = {2560, 1440},
                                   .unbinned_line_length = 3072,
                                   .modes = kModes};

constexpr GorlanVariant::Mode kUltraWideModes[] = {
    {kUltraWideArray, 1, 30, {75, 2000}},
    {{2048, 1152}, 1, 30, {75, 2000}},
};

constexpr GorlanVariant kUltraWideSensor = {.pixel_array = kUltraWideArray,
                                            .pixel_pitch_um = 2,
                                            .wide_size = {2048, 1152},
                                            .unbinned_line_length = 3072,
                                            .modes = kUltraWideModes};

// In the modes for pictures: the wide sends two views and the tele four, while the ultra-wide measures their difference
// itself. An image of them is as wide as the picture and a quarter as high.
void AddPhaseDetection(const ModuleSpec& module, SensorTables& tables) {
  using rezaz_api::CsiDataType;
  constexpr float kPicturesPerSecond = 30;
  constexpr uint32_t kVirtualChannel = 1;
  constexpr int32_t kSparseKind = 1;
  const bool is_sparse = module == kUltraWide;
  tables.properties.pd_pipeline_kind = is_sparse ? kSparseKind : 0;
  tables.properties.pd_format = {.binning_factor = {2, 4}, .records_offset = 5, .full_confidence = 1023};
  for (rezaz_api::SensorMode& mode : tables.modes) {
    if (mode.frame_rate_range.max > kPicturesPerSecond) continue;
    rezaz_api::SensorOutput& output = mode.output;
    const Size size = {output.image.size.width, output.image.size.height / 4};
    if (is_sparse) {
      output.sparse_pd = {size, CsiDataType::kUserDefined7, kVirtualChannel};
      mode.uses_pdaf_calibration_type_3 = true;
      continue;
    }
    output.pd = {size, CsiDataType::kRaw10, kVirtualChannel};
    if (module == kTele) output.vertical_pd = {size, CsiDataType::kUserDefined7, kVirtualChannel};
  }
}

// In any mode, and without a gap in the stream.
void AddTransitionToTwin(rezaz_api::SensorMode& mode) {
  mode.settings.push_back({kDoubleDensityRegister, 0});
  mode.virtual_state = false;
  mode.alternative_output = mode.output;
  mode.transition_kind = 1;
  mode.transit_during_streaming = true;
  mode.virtual_transition_setting = {.to_physical = {{kDoubleDensityRegister, 0}},
                                     .to_virtual = {{kDoubleDensityRegister, 1}}};
}

}  // namespace

SensorTables MakeSensorTables(const SensorModuleInfo& module) {
  const bool is_ultra_wide = module.module_spec == kUltraWide;
  const bool is_wide_sensor = module.module_spec.RealCounterpart() == kWide;
  GorlanVariant sensor = is_ultra_wide ? kUltraWideSensor : kSensor;
  sensor.name = module.name;
  if (module.module_spec == kTwin) sensor.pixel_pitch_um = 1;
  SensorTables tables = MakeGorlanTables(sensor, module);
  if (!is_ultra_wide) tables.properties.binned_size = kBinnedArray;
  tables.registers.frames_per_request = imaging_driver::SensorRegisters().frames_per_request;
  if (is_wide_sensor) {
    tables.properties.black_levels = {/*R*/ 60, /*Gr*/ 64, /*B*/ 70, /*Gb*/ 66};
    tables.properties.supports_dynamic_mipi_rate = true;
    tables.registers.qsc_registers = {.qsc_table = 0x3400, .qsc_enable = 0x33FF};
    tables.registers.static_dpc = {.static_dpc_pixel_count = 0x3500, .data = 0x3501};
  }
  if (module.module_spec == kFront) tables.modes.emplace_back(tables.modes[0]).is_face_auth = true;
  if (ModuleOf(module.module_spec).can_focus()) AddPhaseDetection(module.module_spec.RealCounterpart(), tables);
  for (rezaz_api::SensorMode& mode : tables.modes) {
    if (!is_wide_sensor) mode.alternative_mipi.reset();
    if (module.module_spec == kWide) AddTransitionToTwin(mode);
  }
  return tables;
}

std::unique_ptr<SensorDriver> MakeSensorDriver(std::unique_ptr<QmisClient> client, const SensorModuleInfo& module,
                                               const SensorDriverOptions& options, std::optional<uint8_t>) {
  return std::make_unique<GorlanSensorDriver>(std::move(client), MakeSensorTables(module), module, options);
}

}  // namespace rezaz::bench
