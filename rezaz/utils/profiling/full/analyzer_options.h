#pragma once

#include <cstdint>

#include "rezaz/api/properties/system_properties.h"

namespace rezaz {

// The switches of a full analyzer, read once when it is made. analyzer_options.cc has their defaults.
struct AnalyzerOptions {
  static AnalyzerOptions Read(const SystemProperties& properties);

  bool user_build = true;            // writes reports only when asked to
  bool always_on_recording = false;  // reports the latest frames, not only those near trouble
  int32_t working_buffer_capacity = 1;
  int32_t final_buffer_capacity = 1;
  int32_t queue_sample_capacity = 1;

  bool lockless_payload_timing = false;  // ports leave their records in a queue instead of taking the camera's lock
  bool lockless_node_profiling = false;  // nodes do so with their events
  bool dynamic_node_groups = false;      // with the latter: groups that the graph does not have are let in

  bool isp_profiling = false;
  bool lens_profiling = false;
  bool memory_metrics = false;
  bool session_suffix = false;  // report files are named after the session's random id
};

}  // namespace rezaz
