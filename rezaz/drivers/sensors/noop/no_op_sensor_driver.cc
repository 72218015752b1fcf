#include "rezaz/drivers/sensors/noop/no_op_sensor_driver.h"

#include <utility>

#include "rezaz/api/properties/system_properties.h"
#include "rezaz/drivers/sensors/common/sensor_bus.h"
#include "rezaz/drivers/sensors/common/sensor_limits.h"

namespace rezaz {
namespace {

using rezaz_api::CsiDataType;
using rezaz_api::SensorImage;
using rezaz_api::SensorMode;

constexpr std::string_view kName = "NoOpSensor";
constexpr Size kSize = {4080, 3064};

// The two modes are the two states of one sensor, each with a transition from the other.
SensorMode MakeMode(bool virtual_state) {
  const SensorImage image = {kSize, CsiDataType::kRaw10};
  const SensorImage embedded_data = {{kSize.width, 4}, CsiDataType::kEmbedded8};
  return {
      .output = {.image = image, .pd = SensorImage{{4080, 766}, CsiDataType::kRaw10}, .embedded_data = embedded_data},
      .alternative_output = {{.image = image,
                              .pd = SensorImage{{2032, 382}, CsiDataType::kRaw10},
                              .embedded_data = embedded_data}},
      .frame_rate_range = {15, 30},
      .transition_info = {{.source_mode_index = virtual_state ? 0 : 1}},
      .virtual_state = virtual_state,
      .horizontal_blanking = 6288,
      .vertical_blanking = 8160,
      .frame_length_lines = 11224,
      .line_length_pixels = 10368,
      .pixel_rate_vt = 3'506'180'000,
      .pixel_rate_output = 1'870'560'000,
      .pipeline_delay = 2,
      .timestamp_offset = 600'000,
  };
}

SensorTables MakeTables(const SensorModuleInfo& module) {
  const bool dodud = GetBoolProperty("vendor.camera.debug.enable_photo_dodud", true);
  const double black = dodud ? 256 : 64;
  const auto [width, height] = kSize;
  SensorTables tables = {.modes = {MakeMode(false), MakeMode(true)},
                         .analog_gain = {.m0 = 1, .c1 = 32},
                         .digital_gain = {.m0 = 1, .c1 = 256}};
  tables.properties = {
      .pixel_array_size = kSize,
      .active_array_size = kSize,
      .uses_first_sof_fence = true,
      .wide_size = {width, 3 * height / 4},
      .binned_wide_size = {width / 2, 3 * height / 8},
      .binned_size = {width / 2, height / 2},
      .settings_range = ComputeSensorSettingsRange(kName, module.module_spec.position, tables.modes,
                                                   {.analog_gain = {1, 32},
                                                    .digital_gain = {1, 16},
                                                    .max_linecount_normal = 65535,
                                                    .minimum_exposure_linecount = 8}),
      .physical_size_mm = PixelArrayToPhysicalSize(kSize, /*pixel_pitch_um=*/1.2),
      .white_level = dodud ? 4095.0 : 1023.0,
      .black_levels = {black, black, black, black},
      .pd_pipeline_kind = 0,
      .name = std::string(kName),
  };
  return tables;
}

class NoOpProduct : public SensorProduct {
 public:
  explicit NoOpProduct(const SensorModuleInfo& module) : SensorProduct(MakeTables(module)), module_name_(module.name) {}

  bool Bypasses(std::string_view step) const override {
    LOG(INFO) << kName << " (" << module_name_ << "): Bypassing " << step;
    return true;
  }

 private:
  const std::string module_name_;
};

// Only the start of a stream reaches the kernel, as a wait of no time, so that its fence and its event work.
class NoOpBus : public SensorBus {
 public:
  using SensorBus::SensorBus;

  TransactionSubmitResult Submit(SensorTransaction, SensorProgram&) override { return {}; }
  TransactionSubmitResult SubmitAtFrame(SensorTransaction, SensorProgram&, const FrameTrigger& trigger) override {
    return {.trigger_event_counter = trigger.count};
  }
};

}  // namespace

NoOpSensor::NoOpSensor(std::unique_ptr<QmisClient> client, const SensorModuleInfo& module,
                       const SensorDriverOptions& options)
    : SensorGenericDriver(std::make_unique<NoOpBus>(std::move(client)), std::make_unique<NoOpProduct>(module), module,
                          options) {}

std::vector<SensorModuleDescription> RegisterNoOpSensorFactory(std::span<const SensorModuleDescription> modules) {
  const auto factory = [](std::unique_ptr<QmisClient> client, const SensorModuleInfo& module,
                          const SensorDriverOptions& options,
                          std::optional<uint8_t>) -> StatusOr<std::unique_ptr<SensorDriver>> {
    return std::make_unique<NoOpSensor>(std::move(client), module, options);
  };
  std::vector<SensorModuleDescription> result;
  for (const SensorModuleDescription& module : modules) {
    result.push_back({"/dev/qmis-test", std::string(kName), factory, module.description});
  }
  return result;
}

}  // namespace rezaz
