/*
 * Fills the options of a full analyzer from two tables, which pair each property with the member
 * that receives its value. Read walks both tables, bounds the capacities and lets an experiment
 * turn on one of the switches. The result is a plain value, so a property that changes later does
 * not reach options that were read before.
 */
#include "rezaz/utils/profiling/full/analyzer_options.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/properties/property.h"
#include "rezaz/utils/experiment_flag.h"
#include "rezaz/utils/profiling/analyzer_properties.h"

namespace rezaz {
namespace {

// Read assigns through the pointer to member, so a new switch needs a row here and a member in
// AnalyzerOptions, but no new code in Read.
constexpr std::pair<Property<bool>, bool AnalyzerOptions::*> kSwitches[] = {
    {{"vendor.camera.debug.camera_performance_analyzer.always_on_recording", false,
      "the performance report has the latest frames, not only those near trouble"},
     &AnalyzerOptions::always_on_recording},
    {{"vendor.camera.debug.camera_performance_analyzer.lockless_payload_timing_queues", false,
      "ports record for the performance report without waiting for each other; unless true, as the experiment "
      "enable_cpa_lockless_profiling says"},
     &AnalyzerOptions::lockless_payload_timing},
    {{"vendor.camera.debug.camera_performance_analyzer.lockless_node_profiling", false,
      "nodes record for the performance report without waiting for each other"},
     &AnalyzerOptions::lockless_node_profiling},
    {{"vendor.camera.debug.camera_performance_analyzer.dynamic_node_hash_lookup_population", false,
      "with lockless_node_profiling, the report also has input groups that the graph did not have at first"},
     &AnalyzerOptions::dynamic_node_groups},
    {{"vendor.camera.debug.isp_performance_analyzer.enable", true,
      "the performance report has the blocks of the image signal processor"},
     &AnalyzerOptions::isp_profiling},
    {kEnableLensPerformanceAnalyzer, &AnalyzerOptions::lens_profiling},
    {{"vendor.camera.debug.enable_memory_metric_tracker", false, "the performance report has the process's memory"},
     &AnalyzerOptions::memory_metrics},
    {{"vendor.camera.debug.camera_performance_analyzer.enable_session_idx_suffix", false,
      "report files are named after the session's random id"},
     &AnalyzerOptions::session_suffix},
};

constexpr int32_t kMostRecords = 100'000;  // a mistyped number must not ask for more memory than there is
constexpr std::pair<Property<int32_t>, int32_t AnalyzerOptions::*> kCapacities[] = {
    {{"vendor.camera.debug.camera_performance_analyzer.working_buffer_capacity", 300,
      "latest frames of each camera that are kept in case that something goes wrong"},
     &AnalyzerOptions::working_buffer_capacity},
    {{"vendor.camera.debug.camera_performance_analyzer.final_buffer_capacity", 700,
      "frames of each camera that the performance report can have"},
     &AnalyzerOptions::final_buffer_capacity},
    {{"vendor.camera.debug.graph_runner_queue_performance_analyzer.buffer_capacity", 30000,
      "samples of the work queues that the performance report can have"},
     &AnalyzerOptions::queue_sample_capacity},
};

}  // namespace

AnalyzerOptions AnalyzerOptions::Read(const SystemProperties& properties) {
  AnalyzerOptions options;
  // A device that does not tell its build type counts as a user build.
  options.user_build = properties.Get("ro.build.type", "user") == "user";
  for (const auto& [property, member] : kSwitches) options.*member = property.Get();
  // Zero and negative numbers become 1, and 250000 becomes 100000, so each capacity leaves room
  // for at least one record.
  for (const auto& [property, member] : kCapacities) options.*member = std::clamp(property.Get(), 1, kMostRecords);
  // The experiment is asked only if the property gave false. It can therefore turn the queues on,
  // but setting the property to false does not hold them off.
  if (!options.lockless_payload_timing) {
    options.lockless_payload_timing = ExperimentFlag("enable_cpa_lockless_profiling", false).GetBoolValue();
  }
  return options;
}

}  // namespace rezaz
