/*
 * Builds the characteristics of the rear and the front camera in two stages. Traits are first made
 * from the module's description and the sensor's properties, then adjusted for the one camera and
 * turned into characteristics together with the 3A and white balance data. A car product changes
 * both stages: the orientation and the request keys in the traits, and the lens facing in the
 * result.
 */
#include "rezaz/products/vistelpro/camera_characteristics.h"

#include <algorithm>
#include <cmath>
#include <string>

#include "rezaz/api/properties/property.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/products/common/camera_traits.h"
#include "rezaz/products/common/fyrax_module.h"

namespace rezaz {
namespace {

using rezaz_api::SensorStaticProperties;

constexpr Property<float> kRearMaxDigitalZoom{"vendor.camera.debug.rear_camera_max_digital_zoom", 5,
                                              "the rear camera's range of zoom ratios reaches from 1 to here"};

// In a car both cameras are mounted upright and look outside, ahead.
constexpr int32_t kCarOrientation = 0;
constexpr uint8_t kAutomotiveLensFacingExteriorFront = 1;

// The range always contains 1, whichever side the property lies on: 5 gives 1 to 5, and 0.5 gives
// 0.5 to 1.
Range<float> RearZoomRatioRange() {
  static const float zoom = kRearMaxDigitalZoom.Get();
  // Comparisons with NaN are false, so min and max would both return it and the range would have
  // no usable end.
  if (std::isnan(zoom)) return {1.0f, 1.0f};
  return {std::min(zoom, 1.0f), std::max(zoom, 1.0f)};
}

// The orientation has to be replaced before the traits are derived from the info. The default
// module is the rear one for both cameras.
CameraTraits TabletTraits(const ModuleSpec& module, const SensorStaticProperties& sensor) {
  SensorModuleInfo info = DescribeFyraxModule(module);
  if (IsCarProduct()) info.orientation = kCarOrientation;
  CameraTraits traits = PlainCameraTraits(info, sensor);
  traits.default_sensor_module_spec = kFyraxRear;
  if (IsCarProduct()) traits.request.AddKeys(KeySwitch::kAutomotive);
  return traits;
}

std::unique_ptr<CameraCharacteristics> Build(const CameraTraits& traits, const Characteristics3A& characteristics_3a,
                                             WhiteBalanceEntries white_balance) {
  auto camera = BuildCameraCharacteristics(traits, characteristics_3a, white_balance);
  // Stays unset on a tablet that is not in a car.
  if (IsCarProduct()) camera->automotive.lens.facing = {kAutomotiveLensFacingExteriorFront};
  return camera;
}

}  // namespace

std::unique_ptr<CameraCharacteristics> BuildRearCameraCharacteristics(const SensorStaticProperties& sensor_properties,
                                                                      const Characteristics3A& characteristics_3a,
                                                                      WhiteBalanceEntries white_balance) {
  CameraTraits rear = TabletTraits(kFyraxRear, sensor_properties);
  rear.SetZoomRange(RearZoomRatioRange());
  return Build(rear, characteristics_3a, white_balance);
}

std::unique_ptr<CameraCharacteristics> BuildFrontCameraCharacteristics(const SensorStaticProperties& sensor_properties,
                                                                       const Characteristics3A& characteristics_3a,
                                                                       WhiteBalanceEntries white_balance) {
  CameraTraits front = TabletTraits(kFyraxFront, sensor_properties);
  front.control.target_fps_ranges = {{15, 15}, {15, 24}, {15, 30}, {30, 30}};
  return Build(front, characteristics_3a, white_balance);
}

// Looks for "_car" anywhere in the name, so "vistelpro_car" counts; a missing property reads as
// empty and means no car.
bool IsCarProduct() {
  static const bool is_car =
      SystemProperties::GetInstance().Get("ro.product.name", "").find("_car") != std::string::npos;
  return is_car;
}

}  // namespace rezaz
