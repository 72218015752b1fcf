#pragma once

#include <cstdint>
#include <string_view>

namespace rezaz {

// Names a sensor model in the tuning tables, which supply the other numbers.
using CameraSensor = uint32_t;
inline constexpr CameraSensor INVALID_CAMERA_SENSOR = 0;

}  // namespace rezaz

namespace rezaz_api {

// Whether a camera can be opened, as the framework is told.
enum class CameraDeviceStatus : uint32_t {
  kNotPresent = 0,
  kPresent = 1,
};

std::string_view ToString(CameraDeviceStatus status);  // "not present", "present", else "unknown"

}  // namespace rezaz_api
