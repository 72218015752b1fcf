#include "rezaz/utils/profiling/full/analyzer_options.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "rezaz/utils/experiment_flag.h"

namespace rezaz {
namespace {

constexpr std::pair<std::string_view, bool AnalyzerOptions::*> kSwitches[] = {
    {"vendor.camera.debug.camera_performance_analyzer.always_on_recording", &AnalyzerOptions::always_on_recording},
    {"vendor.camera.debug.camera_performance_analyzer.lockless_payload_timing_queues",
     &AnalyzerOptions::lockless_payload_timing},
    {"vendor.camera.debug.camera_performance_analyzer.lockless_node_profiling",
     &AnalyzerOptions::lockless_node_profiling},
    {"vendor.camera.debug.camera_performance_analyzer.dynamic_node_hash_lookup_population",
     &AnalyzerOptions::dynamic_node_groups},
    {"vendor.camera.debug.isp_performance_analyzer.enable", &AnalyzerOptions::isp_profiling},
    {"vendor.camera.debug.enable_lens_performance_analyzer", &AnalyzerOptions::lens_profiling},
    {"vendor.camera.debug.enable_memory_metric_tracker", &AnalyzerOptions::memory_metrics},
    {"vendor.camera.debug.camera_performance_analyzer.enable_session_idx_suffix", &AnalyzerOptions::session_suffix},
};

constexpr std::pair<std::string_view, int32_t AnalyzerOptions::*> kCapacities[] = {
    {"vendor.camera.debug.camera_performance_analyzer.working_buffer_capacity",
     &AnalyzerOptions::working_buffer_capacity},
    {"vendor.camera.debug.camera_performance_analyzer.final_buffer_capacity", &AnalyzerOptions::final_buffer_capacity},
    {"vendor.camera.debug.graph_runner_queue_performance_analyzer.buffer_capacity",
     &AnalyzerOptions::queue_sample_capacity},
};

}  // namespace

AnalyzerOptions AnalyzerOptions::Read(const SystemProperties& properties) {
  AnalyzerOptions options;
  options.user_build = properties.Get("ro.build.type", "user") == "user";
  for (const auto& [key, member] : kSwitches) options.*member = properties.GetAs<bool>(key).value_or(options.*member);
  for (const auto& [key, member] : kCapacities) {
    options.*member = std::max(properties.GetAs<int32_t>(key).value_or(options.*member), 1);
  }
  if (!options.lockless_payload_timing) {
    options.lockless_payload_timing = ExperimentFlag("enable_cpa_lockless_profiling", false).GetBoolValue();
  }
  return options;
}

}  // namespace rezaz
