/*
 * Decides the sensor, sensor mode and use case that a frame is tuned with. Each is first derived
 * from the frame, then replaced by a forced value if there is one, or by the product's bringup
 * value if the derived one is invalid. One product with several apertures takes its sensor from a
 * debug property instead. The result also tells whether a value was replaced in this way.
 */
#include "rezaz_iq/tuning_usecase_resolution.h"

#include <algorithm>
#include <iterator>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/three_a_properties.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz_iq/tuning_controller_util.h"

namespace rezaz {
namespace {

// Rows have to go up by limit, since the first that fits is taken.
struct ApertureSensors {
  float up_to;
  std::string_view name;
  CameraSensor of_real;
  CameraSensor of_virtual;
};

// The last takes all that the others do not.
constexpr ApertureSensors kApertures[] = {
    {1.51f, "1.5", 132, 137}, {1.71f, "1.7", 133, 138}, {2.01f, "2.0", 134, 139},
    {2.81f, "2.8", 135, 140}, {4.01f, "4.0", 136, 141},
};
constexpr CameraSensor kUsualApertureSensor = 133;
constexpr float kUsualAperture = 1.7f;

// An instance that is neither real nor virtual gets the usual sensor, and the property is not
// read.
CameraSensor GetApertureSensor(SensorInstance instance) {
  if (instance != SensorInstance::kReal && instance != SensorInstance::kVirtual) return kUsualApertureSensor;
  const float value = kAmberlynValue.Find().value_or(kUsualAperture);
  // The search ends before the last row and so returns that row when nothing fits: 9 gives the 4.0
  // row, and 1.52 the 1.7 one.
  const ApertureSensors& row = *std::find_if(std::begin(kApertures), std::prev(std::end(kApertures)),
                                             [&](const ApertureSensors& aperture) { return value <= aperture.up_to; });
  LOG(VERBOSE) << "tuning ovveridden to amberlyn " << row.name;
  return instance == SensorInstance::kReal ? row.of_real : row.of_virtual;
}

std::string NameOf(CameraSensor sensor) { return StrCat("SENSOR ", sensor); }
std::string NameOf(zeruzeve::SensorMode mode) { return SensorMode_Name(mode); }
std::string NameOf(zeruzeve::CameraUsecase usecase) { return CameraUsecase_Name(usecase); }

// False when nothing is forced.
template <typename Part>
bool Force(std::string_view kind, Part forced, Part& part) {
  if (forced == 0) return false;
  // Has to come before the assignment, which replaces the original value.
  LOG_EVERY_N_SEC(INFO, 5) << "Overriding " << kind << " tuning due to debug flag." << "\nOriginal: " << NameOf(part)
                           << "\nNew: " << NameOf(forced);
  part = forced;
  return true;
}

// False when the part is valid. One that is not may be no fault: tuning does not know every mode of every sensor.
template <typename Part>
bool UseDefault(Part fallback, Part& part) {
  if (part != 0) return false;
  LOG_EVERY_N_SEC(INFO, 5) << NameOf(part) << ". Using default";
  part = fallback;
  return true;
}

}  // namespace

ResolvedTuningUsecase ResolveTuningUsecase(const UseCase& use_case, const TuningSensorState& sensor_state,
                                           const zeruzeve::TuningUsecase& forced, ProductId product) {
  const zeruzeve::TuningUsecase bringup = GetBringupTuningUsecase(product);
  CameraSensor sensor = ToCameraSensor(product, sensor_state.module_spec);
  bool overridden = Force("CameraSensor", forced.camera_sensor(), sensor);
  // Comes after Force, so the aperture's sensor replaces even a forced one.
  if (product == ProductId::PRODUCT_18 && sensor_state.lens.apertures.size() >= 2) {
    sensor = GetApertureSensor(sensor_state.module_spec.instance);
    overridden = true;
  } else if (sensor == INVALID_CAMERA_SENSOR) {
    LOG_EVERY_N_SEC(WARNING, 5) << "INVALID_CAMERA_SENSOR. Using sensor bringup";
    // Unlike a default mode or use case, a default sensor does not set overridden.
    sensor = bringup.camera_sensor();
  }

  zeruzeve::SensorMode mode = ToTuningSensorMode(product, sensor_state.sensor_mode, sensor_state.stream_size, use_case);
  // A forced value is never zero, so the default matters only when nothing is forced. The |=
  // evaluates its right side even if overridden is already true, which a || would skip.
  overridden |= Force("SensorMode", forced.sensor_mode(), mode) || UseDefault(bringup.sensor_mode(), mode);

  // Runs even if a use case is forced, so the fatal check in it still applies.
  zeruzeve::CameraUsecase usecase = ToCameraUsecase(use_case);
  overridden |=
      Force("CameraUsecase", forced.camera_usecase(), usecase) || UseDefault(bringup.camera_usecase(), usecase);

  ResolvedTuningUsecase resolved = {.overridden = overridden};
  resolved.usecase.set_camera_sensor(sensor);
  resolved.usecase.set_sensor_mode(mode);
  resolved.usecase.set_camera_usecase(usecase);
  return resolved;
}

}  // namespace rezaz
