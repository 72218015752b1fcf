#include "rezaz/api/sensor/camera_sensor.h"

namespace rezaz_api {

std::string_view ToString(CameraDeviceStatus status) {
  switch (status) {
    case CameraDeviceStatus::kNotPresent: return "not present";
    case CameraDeviceStatus::kPresent: return "present";
  }
  return "unknown";
}

}  // namespace rezaz_api
