// How a thread is scheduled: its name, policy, niceness and CPUs.
#pragma once

#include <sched.h>
#include <sys/types.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace rezaz {

enum class Priority : uint32_t { kNormal = 0, kHigh = 1, kMaxNonRealtime = 2, kRealtime = 3, kUnknown = 4 };
std::string_view PriorityToString(Priority priority);

struct SchedulerPolicy {
  int32_t scheduler_policy = SCHED_OTHER;
  int32_t scheduler_priority = 0;

  friend bool operator==(const SchedulerPolicy&, const SchedulerPolicy&) = default;
};

struct ThreadSchedule {
  std::string name = "";  // cut to 15 bytes; empty keeps the thread's name
  SchedulerPolicy policy = {};
  int nice = 0;
  std::vector<int32_t> cpus = {};  // empty keeps the thread's CPU set

  friend bool operator==(const ThreadSchedule&, const ThreadSchedule&) = default;
};

inline const ThreadSchedule kSchedNormalPriority{};
inline const ThreadSchedule kSchedHighPriority{.nice = -10};
inline const ThreadSchedule kSchedMaxNonRealtimePriority{.nice = -20};
inline const ThreadSchedule kSchedRealtimePriority{.policy = {SCHED_FIFO, 1}};

// kUnknown gives the normal schedule.
ThreadSchedule CreateThreadScheduleForPriority(Priority priority);

// With every field filled.
ThreadSchedule GetCurrentThreadSchedule();

// A `thread` of 0 is the calling one. What the system refuses (no privilege, no such CPU) is logged once per
// process and skipped; the rest is still applied.
void ApplyThreadSchedule(const ThreadSchedule& schedule, pid_t thread = 0);

// Applies a schedule to the calling thread and restores the one it had.
class ScopedThreadSchedule {
 public:
  explicit ScopedThreadSchedule(const ThreadSchedule& schedule) { ApplyThreadSchedule(schedule); }
  ~ScopedThreadSchedule() { ApplyThreadSchedule(previous_); }
  ScopedThreadSchedule(const ScopedThreadSchedule&) = delete;
  ScopedThreadSchedule& operator=(const ScopedThreadSchedule&) = delete;

 private:
  const ThreadSchedule previous_ = GetCurrentThreadSchedule();
};

}  // namespace rezaz
