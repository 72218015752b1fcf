#include "rezaz/controllers/scheduling/scheduling_configuration.h"

#include <string>
#include <string_view>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {
namespace {

template <typename Enum>
using Keyword = std::pair<std::string_view, Enum>;

constexpr Keyword<Priority> kPriorities[] = {{"normal", Priority::kNormal},
                                             {"high", Priority::kHigh},
                                             {"maxnonrealtime", Priority::kMaxNonRealtime},
                                             {"realtime", Priority::kRealtime}};
// Of several affinities that are assigned to one priority, the last in this order holds.
constexpr Keyword<CpuAffinity> kAffinities[] = {{"auto", CpuAffinity::kAuto},
                                                {"small", CpuAffinity::kSmallCore},
                                                {"medium", CpuAffinity::kMediumCore},
                                                {"big", CpuAffinity::kBigCore}};
constexpr Keyword<ProcessGroup> kProcessGroups[] = {{"performance", ProcessGroup::kCameraServicePerformance},
                                                    {"power", ProcessGroup::kCameraServicePower}};
constexpr Keyword<PushToQueueMode> kPushModes[] = {{"normal", PushToQueueMode::kNormal},
                                                   {"skip", PushToQueueMode::kSkipAhead},
                                                   {"wake", PushToQueueMode::kWakeThread}};

// The property whose name is the pieces, or `fallback`.
template <typename T, typename... Pieces>
T Read(T fallback, const Pieces&... pieces) {
  return SystemProperties::GetInstance().GetAs<T>(StrCat(pieces...)).value_or(std::move(fallback));
}

template <typename Enum, size_t kCount>
Enum ReadKeyword(const Keyword<Enum> (&keywords)[kCount], std::string_view property, int32_t index) {
  const auto word = Read<std::string>("", property, ".", index);
  for (const auto& [keyword, value] : keywords) {
    if (keyword == word) return value;
  }
  return Enum::kUnknown;
}

void OverridePools(std::string_view priority_word, Priority priority, SchedulingThreadsConfig& threads) {
  for (const auto& [affinity_word, affinity] : kAffinities) {
    const std::string suffix = StrCat(".", priority_word, "_", affinity_word);
    for (const auto& [group_word, group] : kProcessGroups) {
      const int32_t limit = Read(0, "vendor.camera.debug.schedule.thread_config_limits", suffix, "_", group_word);
      if (limit != 0) threads.thread_config_limits[{priority, affinity, group}] = limit;
    }
    if (Read(false, "vendor.camera.debug.schedule.assign_priority_to_affinity", suffix)) {
      threads.priority_to_affinity[priority] = affinity;
    }
  }
}

void OverrideWakeRules(std::string_view word, Priority priority, SchedulingThreadsConfig& threads) {
  int32_t& threshold = threads.wake_thread_threshold[priority];
  threshold = Read(threshold, "vendor.camera.debug.schedule.wake_thread_threshold", ".", word);

  int32_t& baseline = threads.thread_active_baseline[priority];
  const int32_t wanted_baseline = Read(0, "vendor.camera.debug.schedule.thread_active_baseline", ".", word);
  if (wanted_baseline >= 1) baseline = wanted_baseline;

  int32_t& eager_frames = threads.initial_eager_wakeup_frames[priority];
  eager_frames = Read(eager_frames, "vendor.camera.debug.schedule.initial_eager_wakeup_frames", ".", word);
}

void OverridePortGroup(int32_t index, SchedulingThreadsConfig& threads) {
  const auto node_class_group_name =
      Read<std::string>("", "vendor.camera.debug.schedule.port_group.node_class_group_name", ".", index);
  CHECK(!node_class_group_name.empty()) << "Unable to apply override due to empty node class group name!";
  CHECK_NE(node_class_group_name.find(':'), std::string::npos)
      << "Invalid group name for override ( " << node_class_group_name << " )!";
  CHECK(!threads.input_port_group_schedule_overrides.contains(node_class_group_name))
      << "Duplicate node class group name ( " << node_class_group_name << " )!";

  threads.input_port_group_schedule_overrides[node_class_group_name] = {
      .thread_config = {ReadKeyword(kPriorities, "vendor.camera.debug.schedule.port_group.priority", index),
                        ReadKeyword(kAffinities, "vendor.camera.debug.schedule.port_group.cpu_affinity", index),
                        ReadKeyword(kProcessGroups, "vendor.camera.debug.schedule.port_group.process_group", index)},
      .short_duration = Read(false, "vendor.camera.debug.schedule.port_group.short_duration", ".", index)};

  const PushToQueueMode mode = ReadKeyword(kPushModes, "vendor.camera.debug.schedule.port_group.push_mode", index);
  if (mode != PushToQueueMode::kUnknown) threads.input_port_group_push_mode_overrides[node_class_group_name] = mode;
}

}  // namespace

SchedulingConfiguration MakeSchedulingConfiguration(const SchedulingCustomizer& adjust) {
  SchedulingConfiguration configuration;
  if (adjust) adjust(&configuration);
  const bool tuning = GetBoolProperty("vendor.camera.debug.schedule.enable_tuning", false) &&
                      SystemProperties::GetInstance().Get("ro.build.type", "user") != "user";
  return tuning ? MakeDebugScheduleConfiguration(std::move(configuration)) : configuration;
}

SchedulingConfiguration MakeDebugScheduleConfiguration(SchedulingConfiguration base) {
  base.scheduling_tuner_enabled = true;
  bool& normal_to_high = base.scheduling_flags.require_normal_priority_to_high_priority;
  normal_to_high = Read(normal_to_high, "vendor.camera.debug.schedule.priority_normal_to_high");

  SchedulingThreadsConfig& threads = base.thread_configs;
  for (const auto& [word, priority] : kPriorities) {
    OverridePools(word, priority, threads);
    OverrideWakeRules(word, priority, threads);
  }
  const int32_t port_groups = Read(0, "vendor.camera.debug.schedule.num_node_input_group_holder_overrides");
  for (int32_t index = 1; index <= port_groups; ++index) OverridePortGroup(index, threads);
  threads.external_task_pool_size =
      Read<int32_t>(threads.external_task_pool_size, "vendor.camera.debug.schedule.external_task_pool_size");
  return base;
}

}  // namespace rezaz
