// How much power a camera may use for a frame. Nodes learn it from a DpmFrame and tell their drivers and controllers.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

namespace rezaz {

enum class PowerMode : int32_t {
  kUndefined = -1,  // in a frame: as before
  kNormal = 0,
  kLowPowerLight = 1,
  kLowPowerUltra = 2,
  kLowPowerExtreme = 3,
  kStandby = 4,
};

constexpr std::string_view PowerModeToString(PowerMode mode) {
  switch (mode) {
    case PowerMode::kUndefined: return "Undefined";
    case PowerMode::kNormal: return "Normal";
    case PowerMode::kLowPowerLight: return "LowPowerLight";
    case PowerMode::kLowPowerUltra: return "LowPowerUltra";
    case PowerMode::kLowPowerExtreme: return "LowPowerExtreme";
    case PowerMode::kStandby: return "Standby";
  }
  return "Unknown";
}

// What goes with a change of the power mode.
struct PowerModeUpdateInfo {
  // Bits 0 to 2: cameras going to standby; 3 to 5: cameras returning; 6 and 7: session number. It comes from a signed
  // byte, so the bits above say nothing.
  int32_t mixed_mode = 0;
  uint32_t framework_request_id = UINT32_MAX;  // stays so for a frame without a request
  bool is_virtual_transition = false;          // two cameras share the sensor, which keeps running
  int32_t update_ref = -1;                     // request of this camera's latest return to normal; -1: none
  int32_t previous_update_ref = -1;            // the return before that
};

// The numbers of two cameras that change state together; -1: unused.
struct VirtualTransition {
  int32_t from = -1;
  int32_t to = -1;
};
using VirtualTransitionCameraInfo = std::array<VirtualTransition, 3>;

}  // namespace rezaz
