#pragma once

#include <cstdint>
#include <ostream>
#include <string>
#include <string_view>
#include <utility>

#include "rezaz/api/thread/thread_schedule.h"

namespace rezaz {

// The cluster of cores that a worker thread may run on.
enum class CpuAffinity : uint32_t { kSmallCore = 0, kMediumCore = 1, kBigCore = 2, kAuto = 3, kUnknown = 4 };

// Whether the system schedules a worker thread for speed or for low power.
enum class ProcessGroup : uint32_t { kCameraServicePerformance = 0, kCameraServicePower = 1, kUnknown = 2 };

// How a ready input group enters the run queue.
enum class PushToQueueMode : uint32_t {
  kNormal = 0,
  kSkipAhead = 1,   // ahead of the work that waits
  kWakeThread = 2,  // to a sleeping worker if there is one, else ahead of the work that waits
  kUnknown = 3,
};

std::string_view CpuAffinityToString(CpuAffinity affinity);
std::string_view ProcessGroupToString(ProcessGroup group);
std::string_view PushToQueueModeToString(PushToQueueMode mode);

// Names one pool of worker threads.
struct ThreadConfig {
  Priority priority = Priority::kNormal;
  CpuAffinity cpu_affinity = CpuAffinity::kAuto;
  ProcessGroup process_group = ProcessGroup::kCameraServicePerformance;

  friend bool operator==(const ThreadConfig&, const ThreadConfig&) = default;
  template <typename H>
  friend H AbslHashValue(H state, const ThreadConfig& config) {
    return H::combine(std::move(state), config.priority, config.cpu_affinity, config.process_group);
  }
};

// How an input group of a node asks to be run.
struct SchedulingParams {
  ThreadConfig thread_config;
  bool short_duration = false;  // a ranked queue prefers such work
  PushToQueueMode push_mode = PushToQueueMode::kNormal;
};

// "RunnerH:P+:B": priority, process group and affinity, short enough for the name of a thread.
std::string ScheduleGroupName(const ThreadConfig& config);

// The three fields in words, each behind its label.
std::string DescribeThreadConfig(const ThreadConfig& config, std::string_view priority_label = "Priority ",
                                 std::string_view affinity_label = ", affinity ",
                                 std::string_view process_group_label = ", group ");

std::ostream& operator<<(std::ostream& out, const ThreadConfig& config);
std::ostream& operator<<(std::ostream& out, const SchedulingParams& params);

}  // namespace rezaz
