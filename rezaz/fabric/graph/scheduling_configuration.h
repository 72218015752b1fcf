#pragma once

#include <cstdint>
#include <ostream>
#include <string_view>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/util/containers.h"
#include "rezaz/fabric/graph/scheduling_params.h"

namespace rezaz {

// Device-wide rules; graph builders read those that name a node.
struct SchedulingFlags {
  bool require_affinity_auto_only = false;
  bool require_process_group_performance_only = false;
  bool require_push_to_queue_mode_wake_thread_af_node = false;
  bool require_critical_nodes_realtime_priority = false;
  bool require_push_to_queue_mode_wake_thread_tnr_align_node = false;
  bool require_normal_high_priority_to_power_group = false;
  bool require_normal_priority_to_high_priority = false;
  bool require_retiming_node_shutter_notification_to_realtime = false;
  bool require_ae_node_to_realtime_priority = false;
  bool require_realtime_to_medium_affinity = false;
};
std::ostream& operator<<(std::ostream& out, const SchedulingFlags& flags);

using CountByPriority = absl::flat_hash_map<Priority, int32_t>;  // a priority without an entry counts as 0
inline CountByPriority ForEachPriority(int32_t count) {
  return {{Priority::kNormal, count},
          {Priority::kHigh, count},
          {Priority::kMaxNonRealtime, count},
          {Priority::kRealtime, count}};
}

// Limits and wake-up rules of the worker pools.
struct SchedulingThreadsConfig {
  std::vector<int32_t> max_threads_by_priority = {7, 8, 3, 3};  // indexed by Priority
  absl::flat_hash_map<ThreadConfig, int32_t> thread_config_limits = {
      // stronger than the limit of the priority
      {{Priority::kNormal, CpuAffinity::kAuto, ProcessGroup::kCameraServicePerformance}, 7},
      {{Priority::kNormal, CpuAffinity::kBigCore, ProcessGroup::kCameraServicePerformance}, 1},
      {{Priority::kHigh, CpuAffinity::kAuto, ProcessGroup::kCameraServicePerformance}, 12},
      {{Priority::kHigh, CpuAffinity::kBigCore, ProcessGroup::kCameraServicePerformance}, 7},
      {{Priority::kHigh, CpuAffinity::kMediumCore, ProcessGroup::kCameraServicePerformance}, 5},
      {{Priority::kNormal, CpuAffinity::kAuto, ProcessGroup::kCameraServicePower}, 7},
      {{Priority::kHigh, CpuAffinity::kAuto, ProcessGroup::kCameraServicePower}, 1},
      {{Priority::kHigh, CpuAffinity::kBigCore, ProcessGroup::kCameraServicePower}, 1},
  };
  int32_t wake_threshold_min_nodes = 14;  // input groups of a pool from which wake_thread_threshold applies
  CountByPriority wake_thread_threshold = ForEachPriority(0);        // backlog beyond one item for each active worker
  CountByPriority thread_active_baseline = ForEachPriority(1);       // workers that are woken whatever the backlog
  CountByPriority initial_eager_wakeup_frames = ForEachPriority(0);  // first frames, whose work always wakes one
  absl::flat_hash_map<Priority, CpuAffinity> priority_to_affinity;
  StringMap<SchedulingParams> input_port_group_schedule_overrides;  // by node class name, ":", port group name
  StringMap<PushToQueueMode> input_port_group_push_mode_overrides;
  uint32_t initial_thread_count = 10;
  bool persist_threads = true;
  uint32_t external_task_pool_size = 3;
};

std::ostream& operator<<(std::ostream& out, const SchedulingThreadsConfig& config);

using AffinityMap = absl::flat_hash_map<CpuAffinity, std::vector<int32_t>>;  // CPU numbers; empty: any

// How the device schedules its graphs. Fixed when the device context is made.
struct SchedulingConfiguration {
  SchedulingFlags scheduling_flags;
  SchedulingThreadsConfig thread_configs;
  AffinityMap affinity_map = {{CpuAffinity::kSmallCore, {0, 1, 2, 3}},
                              {CpuAffinity::kMediumCore, {4, 5}},
                              {CpuAffinity::kBigCore, {6, 7}},
                              {CpuAffinity::kAuto, {}}};
  bool scheduling_tuner_enabled = false;
};

// Turns what an input group asks for into what it gets. Groups are named by node class name, ":", port group name.
class GraphRunnerScheduleTranslator {
 public:
  // Without overrides_enabled the overrides and priority_to_affinity of the configuration are ignored.
  GraphRunnerScheduleTranslator(SchedulingFlags flags, SchedulingThreadsConfig threads_config, bool overrides_enabled);

  // The answer has short_duration false; ask IsShortDuration for it.
  SchedulingParams Translate(const SchedulingParams& requested, std::string_view node_class_group_name) const;
  ThreadConfig TranslateThreadConfig(const SchedulingParams& requested, std::string_view node_class_group_name) const;
  PushToQueueMode GetPushToQueueMode(std::string_view node_class_group_name, PushToQueueMode requested) const;
  bool IsShortDuration(std::string_view node_class_group_name, bool requested) const;
  AffinityMap TranslateAffinityMap(const AffinityMap& affinity_map) const;
  const SchedulingFlags& scheduling_flags() const { return scheduling_flags_; }  // for the dump of the run queue

 private:
  const SchedulingFlags scheduling_flags_;
  const SchedulingThreadsConfig threads_config_;
  const bool overrides_enabled_;  // scheduling_tuner_enabled of the device
};

}  // namespace rezaz
