#include "rezaz/controllers/scheduling/scheduling_configuration.h"

#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {
namespace {

constexpr Property<bool> kEnableTuning{"vendor.camera.debug.schedule.enable_tuning", false,
                                       "the other properties of \"schedule.\" hold, except on user builds"};
constexpr Property<bool> kNormalToHigh{"vendor.camera.debug.schedule.priority_normal_to_high", false,
                                       "work of normal priority gets high priority; unset: as the product has it"};
constexpr Property<int32_t> kExternalTaskPoolSize{"vendor.camera.debug.schedule.external_task_pool_size", 0,
                                                  "threads for work beside the graphs; unset: as the product has it"};
constexpr Property<int32_t> kPortGroupCount{"vendor.camera.debug.schedule.num_node_input_group_holder_overrides", 0,
                                            "how many input groups the properties of \"port_group.\" override"};

// Each of these stands for a family: what its purpose names follows after the name.
constexpr Property<int32_t> kThreadLimit{"vendor.camera.debug.schedule.thread_config_limits", 0,
                                         "+ \".high_big_power\", with a priority, an affinity and a process group: "
                                         "threads of that pool; 0: as the product has it"};
constexpr Property<bool> kAssignAffinity{
    "vendor.camera.debug.schedule.assign_priority_to_affinity", false,
    "+ \".high_big\", with a priority and an affinity: work of that priority runs on those cores"};
constexpr Property<int32_t> kWakeThreshold{"vendor.camera.debug.schedule.wake_thread_threshold", 0,
                                           "+ \".high\", with a priority: how much work must wait before another "
                                           "thread is woken; unset: as the product has it"};
constexpr Property<int32_t> kActiveBaseline{
    "vendor.camera.debug.schedule.thread_active_baseline", 0,
    "+ \".high\", with a priority: threads that are woken however little work waits; 0: as the product has it"};
constexpr Property<int32_t> kEagerFrames{
    "vendor.camera.debug.schedule.initial_eager_wakeup_frames", 0,
    "+ \".high\", with a priority: first frames whose work always wakes a thread; unset: as the product has it"};
constexpr Property<std::string> kPortGroupName{
    "vendor.camera.debug.schedule.port_group.node_class_group_name", "",
    "+ \".1\" and so on: the input group, as the node's class, a colon and the group's name"};
constexpr Property<std::string> kPortGroupPriority{
    "vendor.camera.debug.schedule.port_group.priority", "",
    "+ \".1\" and so on: normal, high, maxnonrealtime or realtime; else as the node asks"};
constexpr Property<std::string> kPortGroupAffinity{
    "vendor.camera.debug.schedule.port_group.cpu_affinity", "",
    "+ \".1\" and so on: auto, small, medium or big; else as the node asks"};
constexpr Property<std::string> kPortGroupProcessGroup{
    "vendor.camera.debug.schedule.port_group.process_group", "",
    "+ \".1\" and so on: performance or power; else as the node asks"};
constexpr Property<bool> kPortGroupShortDuration{"vendor.camera.debug.schedule.port_group.short_duration", false,
                                                 "+ \".1\" and so on: the group's work is short"};
constexpr Property<std::string> kPortGroupPushMode{
    "vendor.camera.debug.schedule.port_group.push_mode", "",
    "+ \".1\" and so on: normal, skip (the line) or wake (a thread at once); else as the node asks"};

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

// The member of the family whose name ends with the pieces.
template <typename T, typename... Pieces>
std::optional<T> Read(const Property<T>& family, const Pieces&... pieces) {
  StatusOr<T> value = SystemProperties::GetInstance().GetAs<T>(StrCat(family.name, pieces...));
  return value.ok() ? std::optional<T>(*std::move(value)) : std::nullopt;
}

template <typename Enum, size_t kCount>
Enum ReadKeyword(const Keyword<Enum> (&keywords)[kCount], const Property<std::string>& family, int32_t index) {
  const std::string word = Read(family, ".", index).value_or("");
  for (const auto& [keyword, value] : keywords) {
    if (keyword == word) return value;
  }
  return Enum::kUnknown;
}

void OverridePools(std::string_view priority_word, Priority priority, SchedulingThreadsConfig& threads) {
  for (const auto& [affinity_word, affinity] : kAffinities) {
    const std::string suffix = StrCat(".", priority_word, "_", affinity_word);
    for (const auto& [group_word, group] : kProcessGroups) {
      const int32_t limit = Read(kThreadLimit, suffix, "_", group_word).value_or(0);
      if (limit != 0) threads.thread_config_limits[{priority, affinity, group}] = limit;
    }
    if (Read(kAssignAffinity, suffix).value_or(false)) {
      threads.priority_to_affinity[priority] = affinity;
    }
  }
}

void OverrideWakeRules(std::string_view word, Priority priority, SchedulingThreadsConfig& threads) {
  int32_t& threshold = threads.wake_thread_threshold[priority];
  threshold = Read(kWakeThreshold, ".", word).value_or(threshold);

  int32_t& baseline = threads.thread_active_baseline[priority];
  const int32_t wanted_baseline = Read(kActiveBaseline, ".", word).value_or(0);
  if (wanted_baseline >= 1) baseline = wanted_baseline;

  int32_t& eager_frames = threads.initial_eager_wakeup_frames[priority];
  eager_frames = Read(kEagerFrames, ".", word).value_or(eager_frames);
}

void OverridePortGroup(int32_t index, SchedulingThreadsConfig& threads) {
  const std::string node_class_group_name = Read(kPortGroupName, ".", index).value_or("");
  CHECK(!node_class_group_name.empty()) << "Unable to apply override due to empty node class group name!";
  CHECK_NE(node_class_group_name.find(':'), std::string::npos)
      << "Invalid group name for override ( " << node_class_group_name << " )!";
  CHECK(!threads.input_port_group_schedule_overrides.contains(node_class_group_name))
      << "Duplicate node class group name ( " << node_class_group_name << " )!";

  threads.input_port_group_schedule_overrides[node_class_group_name] = {
      .thread_config = {ReadKeyword(kPriorities, kPortGroupPriority, index),
                        ReadKeyword(kAffinities, kPortGroupAffinity, index),
                        ReadKeyword(kProcessGroups, kPortGroupProcessGroup, index)},
      .short_duration = Read(kPortGroupShortDuration, ".", index).value_or(false)};

  const PushToQueueMode mode = ReadKeyword(kPushModes, kPortGroupPushMode, index);
  if (mode != PushToQueueMode::kUnknown) threads.input_port_group_push_mode_overrides[node_class_group_name] = mode;
}

}  // namespace

SchedulingConfiguration MakeSchedulingConfiguration(const SchedulingCustomizer& adjust) {
  SchedulingConfiguration configuration;
  if (adjust) adjust(&configuration);
  const bool tuning = kEnableTuning.Get() && SystemProperties::GetInstance().Get("ro.build.type", "user") != "user";
  return tuning ? MakeDebugScheduleConfiguration(std::move(configuration)) : configuration;
}

SchedulingConfiguration MakeDebugScheduleConfiguration(SchedulingConfiguration base) {
  base.scheduling_tuner_enabled = true;
  bool& normal_to_high = base.scheduling_flags.require_normal_priority_to_high_priority;
  normal_to_high = kNormalToHigh.Find().value_or(normal_to_high);

  SchedulingThreadsConfig& threads = base.thread_configs;
  for (const auto& [word, priority] : kPriorities) {
    OverridePools(word, priority, threads);
    OverrideWakeRules(word, priority, threads);
  }
  const int32_t port_groups = kPortGroupCount.Get();
  for (int32_t index = 1; index <= port_groups; ++index) OverridePortGroup(index, threads);
  threads.external_task_pool_size = kExternalTaskPoolSize.Find().value_or(threads.external_task_pool_size);
  return base;
}

}  // namespace rezaz
