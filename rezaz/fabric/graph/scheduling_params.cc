/*
 * Turns scheduling enums and structs into text for logs and pool names. The enum texts, apart from
 * those of PriorityToString, are picked by numeric value through TextOf, so each table must keep
 * the order of its enum. The stream operators share DescribeThreadConfig and differ from other
 * callers only in their labels.
 */
#include "rezaz/fabric/graph/scheduling_params.h"

#include <algorithm>
#include <cstddef>

#include "rezaz/api/strings/strings.h"
#include "rezaz/api/util/enum.h"

namespace rezaz {
namespace {

// The last text stands for every value that has none of its own.
template <typename Enum, size_t kSize>
std::string_view TextOf(Enum value, const std::string_view (&texts)[kSize]) {
  // The index is capped at the last entry: a value of 9 with five texts gives min(9, 4) = 4, so
  // nothing is read past the table.
  return texts[std::min<size_t>(EnumToValue(value), kSize - 1)];
}

}  // namespace

// The table itself is a temporary, but the returned view points at a string literal, which lives
// as long as the program.
std::string_view CpuAffinityToString(CpuAffinity affinity) {
  return TextOf(affinity, {"Small Core", "Medium Core", "Big Core", "Auto", "Unrecognized Core"});
}

std::string_view ProcessGroupToString(ProcessGroup group) {
  return TextOf(group, {"CameraServicePerformance", "CameraServicePower", "Unknown"});
}

std::string_view PushToQueueModeToString(PushToQueueMode mode) {
  return TextOf(mode, {"Normal", "Skip Ahead", "Wake Thread", "Unknown"});
}

// A default ThreadConfig gives "RunnerN:P+:A". M can stand for a priority or for the medium cores,
// so the position of a letter matters.
std::string ScheduleGroupName(const ThreadConfig& config) {
  return StrCat("Runner", TextOf(config.priority, {"N", "H", "M", "R", "U"}), ":",
                TextOf(config.process_group, {"P+", "P-", "U"}), ":",
                TextOf(config.cpu_affinity, {"S", "M", "B", "A", "U"}));
}

std::string DescribeThreadConfig(const ThreadConfig& config, std::string_view priority_label,
                                 std::string_view affinity_label, std::string_view process_group_label) {
  return StrCat(priority_label, PriorityToString(config.priority), affinity_label,
                CpuAffinityToString(config.cpu_affinity), process_group_label,
                ProcessGroupToString(config.process_group));
}

std::ostream& operator<<(std::ostream& out, const ThreadConfig& config) {
  return out << DescribeThreadConfig(config, "priority: ", ", cpu_affinity: ", ", process_group: ");
}

std::ostream& operator<<(std::ostream& out, const SchedulingParams& params) {
  return out << "{ " << params.thread_config << ", short_duration: " << (params.short_duration ? "true" : "false")
             << ", push_mode: " << PushToQueueModeToString(params.push_mode) << " }";
}

}  // namespace rezaz
