/*
 * Prints the scheduling settings as text and turns the scheduling that an input group requests
 * into the scheduling it gets. Translate joins the answers of TranslateThreadConfig and
 * GetPushToQueueMode, while IsShortDuration has to be asked separately. All override maps are read
 * through FindOverride, so the one switch overrides_enabled_ turns them off together. The
 * translator's state is const from construction on, and its methods only read it.
 */
#include "rezaz/fabric/graph/scheduling_configuration.h"

#include <utility>

namespace rezaz {
namespace {

// Pairs the printed text of a flag with a pointer to its member, so that operator<< can loop
// instead of naming the flags. A flag added to SchedulingFlags stays out of the dump until it gets
// a row here. The labels bring their own spacing and equals sign and are printed as they stand.
constexpr std::pair<std::string_view, bool SchedulingFlags::*> kFlagLabels[] = {
    {"require_affinity_auto_only = ", &SchedulingFlags::require_affinity_auto_only},
    {"require_process_group_performance_only = ", &SchedulingFlags::require_process_group_performance_only},
    {"require_push_to_queue_mode_wake_thread_af_node = ",
     &SchedulingFlags::require_push_to_queue_mode_wake_thread_af_node},
    {"require_critical_nodes_realtime_priority = ", &SchedulingFlags::require_critical_nodes_realtime_priority},
    {"require_push_to_queue_mode_wake_thread_tnr_align_node = ",
     &SchedulingFlags::require_push_to_queue_mode_wake_thread_tnr_align_node},
    {"require_normal_high_priority_to_power_group = ", &SchedulingFlags::require_normal_high_priority_to_power_group},
    {" require_normal_priority_to_high_priority = ", &SchedulingFlags::require_normal_priority_to_high_priority},
    {" require_retiming_node_shutter_notification_to_realtime  = ",
     &SchedulingFlags::require_retiming_node_shutter_notification_to_realtime},
    {" require_ae_node_to_realtime_priority = ", &SchedulingFlags::require_ae_node_to_realtime_priority},
    {" require_realtime_to_medium_affinity = ", &SchedulingFlags::require_realtime_to_medium_affinity},
};

constexpr std::string_view kEmptyMapping = "  mapping is empty.\n";

void PrintCounts(std::ostream& out, const CountByPriority& counts, std::string_view prefix, std::string_view label) {
  // Lines follow the iteration order of the hash map, which is unspecified, so dumps of equal
  // configurations can differ in order. A priority without an entry gets no line, although it
  // counts as 0.
  for (const auto& [priority, count] : counts) out << prefix << PriorityToString(priority) << label << count << "\n";
}

void PrintThreadLimits(std::ostream& out, const SchedulingThreadsConfig& config) {
  out << "Max threads by Priority:\n";
  // The position in the vector is the numeric value of the priority, so the index can be turned
  // straight back into a Priority for its name.
  for (uint32_t priority = 0; priority < config.max_threads_by_priority.size(); ++priority) {
    out << "Priority: " << PriorityToString(Priority{priority})
        << " thread limit: " << config.max_threads_by_priority[priority] << "\n";
  }
  out << "\nGraphRunner Thread Limits:\n";
  for (const auto& [pool, limit] : config.thread_config_limits) {
    out << DescribeThreadConfig(pool, "Priority: ", ", affinity: ", ", process group: ") << ", Thread Limit: " << limit
        << "\n";
  }
  out << "\nInitial Thread Count: " << config.initial_thread_count << "\n"
      << "External TaskPool thread count: " << config.external_task_pool_size << "\n";
}

void PrintWakeRules(std::ostream& out, const SchedulingThreadsConfig& config) {
  out << "\nThread Wake Threshold:\n";
  PrintCounts(out, config.wake_thread_threshold, "  Priority: ", " wake threshold: ");
  out << "\nThread Wake Threshold to be applied if there are " << config.wake_threshold_min_nodes << " nodes.\n";
  out << "\nThread minimum active:\n";
  PrintCounts(out, config.thread_active_baseline, " Priority: ", " minimum number of active threads: ");
  out << "\nInitial Eager Wakeup Frames:\n";
  PrintCounts(out, config.initial_eager_wakeup_frames, "  Priority: ", " initial eager wakeup frames: ");
}

void PrintOverrides(std::ostream& out, const SchedulingThreadsConfig& config) {
  out << "\nPriority to Affinity Mapping:\n";
  // Without this line an empty map would leave a bare heading, which could pass for a dump that
  // was cut short.
  if (config.priority_to_affinity.empty()) out << kEmptyMapping;
  for (const auto& [priority, affinity] : config.priority_to_affinity) {
    out << "Map " << PriorityToString(priority) << " to " << CpuAffinityToString(affinity) << "\n";
  }
  out << "\nNode InputPortGroupHolder Scheduling Overrides:\n";
  if (config.input_port_group_schedule_overrides.empty()) out << kEmptyMapping;
  for (const auto& [name, params] : config.input_port_group_schedule_overrides) {
    out << "  " << name << ": " << params << "\n";
  }
  out << "\nNode InputPortGroupHolder PushToQueueMode Overrides:\n";
  if (config.input_port_group_push_mode_overrides.empty()) out << kEmptyMapping;
  for (const auto& [name, mode] : config.input_port_group_push_mode_overrides) {
    out << "  " << name << ": " << PushToQueueModeToString(mode) << "\n";
  }
}

// Null means either that overrides are off or that the key has no entry, so callers need a single
// test. The result points into the map and holds only while the map is unchanged, which the const
// members of the translator ensure. Key is a separate parameter because some maps are searched by
// Priority and others by string_view.
template <typename Map, typename Key>
const typename Map::mapped_type* FindOverride(bool overrides_enabled, const Map& overrides, const Key& key) {
  if (!overrides_enabled) return nullptr;
  const auto it = overrides.find(key);
  return it != overrides.end() ? &it->second : nullptr;
}

// In a schedule override kUnknown means "leave this field alone", so an entry can change one field
// and keep the other two.
template <typename Enum>
void OverrideUnlessUnknown(Enum& value, Enum wanted) {
  if (wanted != Enum::kUnknown) value = wanted;
}

}  // namespace

std::ostream& operator<<(std::ostream& out, const SchedulingFlags& flags) {
  out << "{ SchedulingFlags: \n";
  // The conversion to int prints 0 or 1 even if the stream has been set to boolalpha.
  for (const auto& [label, flag] : kFlagLabels) out << label << int{flags.*flag} << ",\n";
  return out << " }";
}

std::ostream& operator<<(std::ostream& out, const SchedulingThreadsConfig& config) {
  out << "{ SchedulingThreadsConfig:\n";
  PrintThreadLimits(out, config);
  PrintWakeRules(out, config);
  PrintOverrides(out, config);
  return out << "\n}\n";
}

GraphRunnerScheduleTranslator::GraphRunnerScheduleTranslator(SchedulingFlags flags,
                                                             SchedulingThreadsConfig threads_config,
                                                             bool overrides_enabled)
    : scheduling_flags_(flags), threads_config_(std::move(threads_config)), overrides_enabled_(overrides_enabled) {}

// short_duration is not named in the result and so keeps its default: a request with true comes
// back with false.
SchedulingParams GraphRunnerScheduleTranslator::Translate(const SchedulingParams& requested,
                                                          std::string_view node_class_group_name) const {
  return {.thread_config = TranslateThreadConfig(requested, node_class_group_name),
          .push_mode = GetPushToQueueMode(node_class_group_name, requested.push_mode)};
}

ThreadConfig GraphRunnerScheduleTranslator::TranslateThreadConfig(const SchedulingParams& requested,
                                                                  std::string_view node_class_group_name) const {
  ThreadConfig config = requested.thread_config;
  // The priority is settled first because the steps below read config.priority, not the requested
  // one. With this flag on, a kNormal request is looked up in priority_to_affinity as kHigh, and
  // an entry for kNormal no longer matches it.
  if (config.priority == Priority::kNormal && scheduling_flags_.require_normal_priority_to_high_priority) {
    config.priority = Priority::kHigh;
  }

  // The first match wins: an entry for the priority, then the realtime rule, then auto-only. A
  // kRealtime request with both flags set and no entry therefore gets kMediumCore, not kAuto. If
  // nothing matches, the requested affinity stays.
  if (const auto* affinity = FindOverride(overrides_enabled_, threads_config_.priority_to_affinity, config.priority)) {
    config.cpu_affinity = *affinity;
  } else if (config.priority == Priority::kRealtime && scheduling_flags_.require_realtime_to_medium_affinity) {
    config.cpu_affinity = CpuAffinity::kMediumCore;
  } else if (scheduling_flags_.require_affinity_auto_only) {
    config.cpu_affinity = CpuAffinity::kAuto;
  }

  // The comparison uses the numeric order of Priority, so reordering that enum would change who is
  // moved. With both flags set, priorities up to kHigh go to the power group and those above it to
  // the performance group.
  if (config.priority <= Priority::kHigh && scheduling_flags_.require_normal_high_priority_to_power_group) {
    config.process_group = ProcessGroup::kCameraServicePower;
  } else if (scheduling_flags_.require_process_group_performance_only) {
    config.process_group = ProcessGroup::kCameraServicePerformance;
  }

  // An override by name comes last and so beats the flags and the priority mapping. The earlier
  // steps are not repeated: an entry that only raises kNormal to kRealtime keeps the affinity and
  // process group that were chosen for the old priority.
  if (const auto* params = FindOverride(overrides_enabled_, threads_config_.input_port_group_schedule_overrides,
                                        node_class_group_name)) {
    OverrideUnlessUnknown(config.priority, params->thread_config.priority);
    OverrideUnlessUnknown(config.cpu_affinity, params->thread_config.cpu_affinity);
    OverrideUnlessUnknown(config.process_group, params->thread_config.process_group);
  }
  return config;
}

// Reads the push mode map alone. The push_mode inside a schedule override for the same group has
// no effect here.
PushToQueueMode GraphRunnerScheduleTranslator::GetPushToQueueMode(std::string_view node_class_group_name,
                                                                  PushToQueueMode requested) const {
  const auto* mode =
      FindOverride(overrides_enabled_, threads_config_.input_port_group_push_mode_overrides, node_class_group_name);
  return mode != nullptr ? *mode : requested;
}

// A bool has no unknown value, so an entry for the group always replaces the request. If the
// request is true and the entry was added just to change the affinity, its default of false is the
// answer.
bool GraphRunnerScheduleTranslator::IsShortDuration(std::string_view node_class_group_name, bool requested) const {
  const auto* params =
      FindOverride(overrides_enabled_, threads_config_.input_port_group_schedule_overrides, node_class_group_name);
  return params != nullptr ? params->short_duration : requested;
}

// Neither the flags nor the overrides alter which CPUs belong to an affinity.
AffinityMap GraphRunnerScheduleTranslator::TranslateAffinityMap(const AffinityMap& affinity_map) const {
  return affinity_map;
}

}  // namespace rezaz
