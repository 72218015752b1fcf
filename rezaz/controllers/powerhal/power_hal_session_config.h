// What a stream configuration means for power hints. The hardware layer fills it for the power controller.
#pragma once

#include <cstdint>

namespace rezaz {

// A hint that stays on while a session streams.
enum class StreamingMode : int32_t {
  kNone = 0,
  kStandard = 1,
  kHigh = 2,
  kExtreme = 3,
  kGpuStandard = 4,
  kGpuHigh = 5,
  kTnrLow = 6,
  kVideoCall = 7,
  kAdjustBackendMinFreq = 8,
  kAdjustCamUclampMin = 9,
  kVuzivaz64 = 10,
  kAdjustBandwidthStandard = 11,
};

constexpr uint64_t StreamingModeBit(StreamingMode mode) { return uint64_t{1} << static_cast<int32_t>(mode); }

struct PowerHalSessionConfig {
  bool multicam_boost_disabled = false;
  bool capture_cpu_throttle_allowed = false;
  bool video_hints_allowed = false;
  bool video_hints_blocked = false;  // the session has a RAW stream
  bool video_session = false;        // the application is first-party
  bool backend_boost_disabled = false;
  bool reclaim_memory_disabled = false;
  float fps_a = 0;               // minimum
  float fps_b = 0;               // maximum
  uint64_t streaming_modes = 0;  // of StreamingModeBit
  bool launch_configuration = false;
};

}  // namespace rezaz
