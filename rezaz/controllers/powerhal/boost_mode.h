// The hints that the power service takes by name.
#pragma once

#include <cstdint>
#include <iterator>
#include <string_view>

#include "rezaz/controllers/powerhal/power_hal_session_config.h"

namespace rezaz {

// A hint with a duration.
enum class BoostMode : uint32_t {
  // The values are indices into kBoostNames, so a new hint needs its name at the same position
  // there.
  kCaptureCpuThrottle = 0,
  kBackend = 1,
  kLaunch = 2,
  kLaunchExtended = 3,
  kMulticam = 4,
  kFixedFps = 5,
  kVideoRecording = 6,
  kThermalLight = 7,
  kThermalModerate = 8,
  kThermalSevere = 9,
  kThermalCritical = 10,
  kThermalEmergency = 11,
  kThermalShutdown = 12,
  kHighPerformance = 13,
  kPaKillLevel1 = 14,
  kPaKillLevel2 = 15,
  kPaKillLevel3 = 16,
  kShot = 17,
  kReclaimDonatedMemory = 18,
  // A streaming mode has the same name for the service, but that one is switched as a mode and
  // this one as a boost.
  kAdjustCamUclampMin = 19,
  // The last index, for a table of 21 names.
  kCpuPerformance = 20,
};

// By BoostMode.
inline constexpr std::string_view kBoostNames[] = {
    "CAMERA_CAPTURE_CPU_THROTTLE",   "CAMERA_BACKEND_BOOST",          "CAMERA_LAUNCH",
    "CAMERA_LAUNCH_EXTENDED",        "CAMERA_MULTICAM_BOOST",         "CAMERA_FIXED_FPS",
    "CAMERA_VIDEO_RECORDING",        "CAMERA_THERMAL_LIGHT_BOOST",    "CAMERA_THERMAL_MODERATE_BOOST",
    "CAMERA_THERMAL_SEVERE_BOOST",   "CAMERA_THERMAL_CRITICAL_BOOST", "CAMERA_THERMAL_EMERGENCY_BOOST",
    "CAMERA_THERMAL_SHUTDOWN_BOOST", "CAMERA_HIGH_PERFORMANCE_BOOST", "CAMERA_PA_KILL_BOOST_LEVEL_1",
    "CAMERA_PA_KILL_BOOST_LEVEL_2",  "CAMERA_PA_KILL_BOOST_LEVEL_3",  "CAMERA_SHOT",
    "CAMERA_RECLAIM_DONATED_MEMORY", "CAMERA_ADJUST_CAM_UCLAMP_MIN",  "CAMERA_CPU_PERFORMANCE_BOOST",
};

// By StreamingMode.
inline constexpr std::string_view kStreamingModeNames[] = {
    "NONE",
    "CAMERA_STREAMING_STANDARD",
    "CAMERA_STREAMING_HIGH",
    "CAMERA_STREAMING_EXTREME",
    "CAMERA_GPU_STANDARD",
    "CAMERA_GPU_HIGH",
    "CAMERA_TNR_LOW",
    "CAMERA_STREAMING_VIDEO_CALL",
    "CAMERA_ADJUST_BACKEND_MIN_FREQ",
    "CAMERA_ADJUST_CAM_UCLAMP_MIN",
    "CAMERA_VUZIVAZ64",
    "CAMERA_ADJUST_BANDWIDTH_STANDARD",
};

// The result points to a string literal, so it stays valid for the whole run. For example,
// kMulticam is 4 and gives CAMERA_MULTICAM_BOOST.
constexpr std::string_view BoostModeToString(BoostMode mode) {
  const auto index = static_cast<size_t>(mode);
  // The fallback is not in kBoostNames, so SetPowerBoost turns it away as a bad name and the
  // service does not get it.
  return index < std::size(kBoostNames) ? kBoostNames[index] : "Unknown boost mode";
}

constexpr std::string_view StreamingModeToString(StreamingMode mode) {
  const auto index = static_cast<size_t>(mode);
  // Mode 0 is in the table as NONE, so it does not count as unknown.
  return index < std::size(kStreamingModeNames) ? kStreamingModeNames[index] : "UNKNOWN_MODE";
}

}  // namespace rezaz
