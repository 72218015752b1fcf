#include "rezaz/products/bench/bench_device_context.h"

#include <utility>

#include "rezaz/api/properties/property.h"
#include "rezaz/drivers/eeprom/m24c64_eeprom_driver.h"
#include "rezaz/drivers/flash/led_flash_driver.h"
#include "rezaz/drivers/sensors/sensor_driver.h"
#include "rezaz/products/bench/aligner/bench_global_motion.h"
#include "rezaz/products/bench/aligner/bench_ml_aligner.h"
#include "rezaz/products/bench/bench_calibration.h"
#include "rezaz/products/bench/bench_lens_entries.h"
#include "rezaz/products/bench/bench_model_data.h"
#include "rezaz/products/bench/bench_modules.h"
#include "rezaz/products/bench/bench_sensor.h"
#include "rezaz/products/bench/camera_model/bench_camera_model.h"
#include "rezaz/products/bench/format_converter/bench_format_converter.h"
#include "rezaz/products/bench/intelligent_camera/bench_intelligent_camera.h"
#include "rezaz/products/bench/multicam/bench_multicam_controller.h"
#include "rezaz/products/bench/reprocessing/bench_reprocessing_data.h"
#include "rezaz/products/bench/stamps/bench_stamps.h"
#include "rezaz/products/bench/tone/bench_tone_adjustment.h"
#include "rezaz/products/bench/tone/bench_tone_inputs.h"
#include "rezaz/qmis/qmis_client.h"

namespace rezaz {
namespace {

constexpr Property<int32_t> kPowerThrottle{"vendor.camera.bench.power_throttle", 0,
                                           "the bench's kind of power throttle; 2 is the tablet's"};

// For each size of a video, what its warp leaves room for; the ultra-wide camera's picture only helps.
constexpr std::pair<Size, VideoBokehSizes> kBokehSizes[] = {
    {{1920, 1080}, {{2304, 1296}, {1280, 720}, {480, 270}}},
    {{1280, 720}, {{1280, 720}, {1280, 720}, {320, 180}}},
    {{640, 480}, {{1280, 960}, {1280, 960}, {320, 240}}},
};

constexpr AddressRange kCalibrationRange = {0, 8191};

// It also serves the virtual cameras of its module.
EepromModuleDescription EepromOf(const bench::Module& module) {
  EepromOptions eeprom = {.address_range = kCalibrationRange};
  for (const bench::Module& served : bench::kModules) {
    if (served.spec.RealCounterpart() != module.spec) continue;
    eeprom.modules.push_back({bench::Describe(served).name, served.spec, bench::GetCalibrationConfig(served.spec)});
  }
  return {module.Node("eeprom"), MakeEepromDriver, std::move(eeprom),
          MakeDeviceKey(module.spec, ModuleDeviceRole::kEeprom)};
}

}  // namespace

ProductSetup BenchDeviceContext::MakeSetup() {
  ProductSetup options = CommonProductSetup();
  options.make_model_data = [](const ModelDataSources& sources) { return std::make_shared<BenchModelData>(sources); };
  for (const bench::Module& module : bench::kModules) {
    const SensorModuleInfo description = bench::Describe(module);
    options.sensor_modules.push_back({module.Node("sensor"), description.name, bench::MakeSensorDriver, description});
    if (!module.is_virtual()) options.eeprom_entries.push_back(EepromOf(module));
  }

  bench::AddLensEntries(options);
  options.flash_entries = {{"/dev/qmis-flash-bench-rear", [](std::unique_ptr<QmisClient> client) {
                              return MakeLedFlashDriver(std::move(client), bench::kFlash);
                            }}};

  options.ai_zoom_enabled = true;

  options.saliency_enabled = true;
  options.prebuilt_swfv_enabled = true;
  options.has_roi_tracking = true;
  options.has_autocal = true;
  options.eis_settings = {true, true, true};
  options.video_bokeh = VideoBokehOptions{.sizes = {std::begin(kBokehSizes), std::end(kBokehSizes)}};
  options.portrait_blur =
      PortraitBlurOptions{.size_4_3 = bench::kBinnedArray,
                          .size_16_9 = Size(1280, 720),
                          .votes = {.enable_tele_vote = true, .wide_vote_ratio = 4, .tele_vote_ratio = 4}};
  options.rectiface_settings = {true, true};
  options.fusion_zoom_range = bench::kTeleHelpsWide;
  options.tele_always_on = true;
  options.make_multicam_controller = [](const std::shared_ptr<ModelSpecificDataController>& model_data) {
    return std::make_shared<bench::BenchMulticamController>(model_data);
  };

  options.dpm.kind = DpmOptions::kProKind;
  options.secure_operation = true;
  options.front_end_recovery_enabled = true;
  options.power_throttle_kind = kPowerThrottle.Get();
  return options;
}

// In the section that is kept in memory for the launch.
[[gnu::section(".text_pinned")]] void BenchDeviceContext::AddOwnControllers() {
  AddController<ToneAdjustmentController>(std::make_shared<bench::BenchToneAdjustment>());
  AddController<OisLumaShadingController>(std::make_shared<bench::BenchOisLumaShading>());
  AddController<SlsDehazeController>(std::make_shared<bench::BenchDehaze>());
  AddController<BlendingController>(std::make_shared<bench::BenchBlending>());
  AddController<NibbeProcessingController>(std::make_shared<bench::BenchNibbeProcessing>());
  AddController<GlobalMotionController>(std::make_shared<bench::BenchGlobalMotion>());
  AddController<MlAlignerController>(std::make_shared<bench::BenchMlAligner>());
  AddController<CpiController>(std::make_shared<bench::BenchCameraModel>());
  AddController<FormatConverterController>(std::make_shared<bench::BenchFormatConverter>());
  AddController<ReprocessingDataController>(std::make_shared<bench::BenchReprocessingData>());
  AddController<IntelligentCameraController>(std::make_shared<bench::BenchIntelligentCamera>());
}

}  // namespace rezaz
