#include "rezaz/products/bench/bench_traits.h"

#include <utility>

#include "rezaz/controllers/multicam/zoom_curves.h"

namespace rezaz::bench {

CameraTraits PhysicalTraits(const Module& module, const rezaz_api::SensorStaticProperties& sensor) {
  CameraTraits traits = PlainCameraTraits(Describe(module), sensor);
  traits.SetZoomRange({1, module.most_zoom});
  if (sensor.binned_size.area() > 0) traits.scaler.stream_configurations.raw_sizes = {sensor.binned_size};
  if (module.spec == kWide) {
    traits.scaler.reprocessing_configurations = {.maximum_size = kBinnedArray, .add_raw_input = true};
    traits.scaler.stream_use_cases = {true};  // of stills that reprocessing fills
  }
  traits.default_sensor_module_spec = kWide;
  traits.vendor.hal_touch_roi_tracking = true;
  traits.lens.has_ois = module.has_ois();
  if (module.spec == kWide) {
    traits.request.capabilities.high_speed = true;
    traits.control.high_speed_video_configurations = {{{1280, 720}, 30, 120, 4}, {{1280, 720}, 120, 120, 4}};
  }
  if (module.can_focus()) {
    traits.lens.minimum_focus_distance = 10;
    traits.lens.hyperfocal_distance = 0.2f;
    traits.request.AddFrameKeys(KeySwitch::kAfRegions);
  }
  if (module.spec != kFront) {
    traits.flash = DescribeFlash(kFlash);
    traits.control.flash_modes = true;
    traits.request.AddFrameKeys(KeySwitch::kRanging);
    traits.request.AddFrameKeys(KeySwitch::kRangingOptions);
  }
  return traits;
}

CameraTraits LogicalRearTraits(const rezaz_api::SensorStaticProperties& wide_sensor,
                               std::vector<rezaz_api::SensorStaticProperties> other_sensors) {
  CameraTraits traits = PhysicalTraits(ModuleOf(kWide), wide_sensor);
  traits.further_sensors = std::move(other_sensors);
  traits.module.module_spec = kLogicalRear;
  traits.SetZoomRange({0.5f, 16});  // the chip switches the wide off at 15.84, and warns of a range that ends before
  traits.vendor.zoom_curve_types = kZoomCurves.Get();

  RequestOptions& request = traits.request;
  request.capabilities.logical_multi_camera = true;
  request.result_keys.push_back(KeySwitch::kActivePhysicalId);
  request.AddFrameKeys(KeySwitch::kAdditionalResults);
  request.physical_camera_request_keys = {ANDROID_CONTROL_AE_MODE, ANDROID_SENSOR_EXPOSURE_TIME,
                                          ANDROID_SENSOR_SENSITIVITY};
  return traits;
}

}  // namespace rezaz::bench
