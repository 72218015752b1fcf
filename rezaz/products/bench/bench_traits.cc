#include "rezaz/products/bench/bench_traits.h"

namespace rezaz::bench {

CameraTraits PhysicalTraits(const Module& module, const rezaz_api::SensorStaticProperties& sensor) {
  CameraTraits traits = PlainCameraTraits(Describe(module), sensor);
  traits.SetZoomRange({1, module.most_zoom});
  traits.scaler.stream_configurations.raw_sizes = {kBinnedArray};
  traits.default_sensor_module_spec = kWide;
  return traits;
}

CameraTraits LogicalRearTraits(const rezaz_api::SensorStaticProperties& wide_sensor) {
  CameraTraits traits = PhysicalTraits(ModuleOf(kWide), wide_sensor);
  traits.module.module_spec = kLogicalRear;
  traits.SetZoomRange({0.5f, 16});  // the chip switches the wide off at 15.84, and warns of a range that ends before
  traits.vendor.zoom_curve_types = true;

  RequestOptions& request = traits.request;
  request.capabilities.logical_multi_camera = true;
  request.result_keys.push_back(KeySwitch::kActivePhysicalId);
  request.AddFrameKeys(KeySwitch::kAdditionalResults);
  request.physical_camera_request_keys = {ANDROID_CONTROL_AE_MODE, ANDROID_SENSOR_EXPOSURE_TIME,
                                          ANDROID_SENSOR_SENSITIVITY};
  return traits;
}

}  // namespace rezaz::bench
