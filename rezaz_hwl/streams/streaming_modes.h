// Chooses the power hints that stay on while a stream configuration runs.
#pragma once

#include <cstdint>

#include "rezaz_hwl/zch.h"

namespace rezaz {

// What a product asks for beyond the standard hints.
struct StreamingModeSwitches {
  bool optimized_tnr_frequency = false;
  bool raise_backend_for_120fps = false;
  bool raise_backend_for_front_1080p30 = false;
  bool raise_cpu_for_rear_60fps = false;

  // From the system properties; the first two are read once in a process.
  static StreamingModeSwitches Read();
};

// A set of StreamingModeBit, also called the camera mode.
uint64_t ChooseStreamingModes(const zch::StreamConfiguration& overall_config, bool is_first_party, bool is_front_camera,
                              const StreamingModeSwitches& switches);

}  // namespace rezaz
