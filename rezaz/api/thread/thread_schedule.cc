/*
 * Reads and sets a thread's name, policy, niceness and CPUs through Linux calls, in which a thread
 * id of 0 stands for the caller. The settings are applied one by one, so a refused one does not
 * hold up the rest. What is read from a thread can be applied to it later, which is how a borrowed
 * schedule is given back.
 */
#include "rezaz/api/thread/thread_schedule.h"

#include <sys/prctl.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>

#include "platform/android/utils.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {
namespace {

constexpr size_t kMaxNameLength = 15;

// A workstation refuses most schedules, so only the first refusal is worth a line.
void ReportRefusal(std::string_view what) {
  // The exchange lets one caller through even when several threads are refused at once. The flag
  // is shared by all kinds of refusal, so a refused name also silences a later refused policy.
  static constinit std::atomic<bool> reported{false};
  if (!reported.exchange(true)) PLOG(INFO) << "The system refuses a thread's " << what << "; going on without";
}

bool SetName(const std::string& name, pid_t thread) {
  // prctl can name only the calling thread; another thread of this process is named through its
  // comm file.
  if (thread == 0) return prctl(PR_SET_NAME, name.c_str()) == 0;
  return android::base::WriteStringToFile(name.substr(0, kMaxNameLength), StrCat("/proc/self/task/", thread, "/comm"));
}

bool SetCpus(const std::vector<int32_t>& cpus, pid_t thread) {
  cpu_set_t set;
  CPU_ZERO(&set);
  for (const int32_t cpu : cpus) {
    // CPU_SET must not be given a number outside the set. {-1, 2} leaves CPU 2; if nothing is
    // left, the kernel refuses the empty set.
    if (cpu >= 0 && cpu < CPU_SETSIZE) CPU_SET(cpu, &set);
  }
  return sched_setaffinity(thread, sizeof(set), &set) == 0;
}

}  // namespace

std::string_view PriorityToString(Priority priority) {
  switch (priority) {
    case Priority::kNormal: return "Normal";
    case Priority::kHigh: return "High";
    case Priority::kMaxNonRealtime: return "Max Non-Realtime";
    case Priority::kRealtime: return "Realtime";
    case Priority::kUnknown: break;
  }
  // Stands after the switch, so that a number outside the enum ends here too.
  return "Unknown";
}

ThreadSchedule CreateThreadScheduleForPriority(Priority priority) {
  switch (priority) {
    case Priority::kHigh: return kSchedHighPriority;
    case Priority::kMaxNonRealtime: return kSchedMaxNonRealtimePriority;
    case Priority::kRealtime: return kSchedRealtimePriority;
    case Priority::kNormal:
    case Priority::kUnknown: break;
  }
  return kSchedNormalPriority;
}

ThreadSchedule GetCurrentThreadSchedule() {
  char name[kMaxNameLength + 1] = {};
  prctl(PR_GET_NAME, name);
  sched_param parameters{};
  sched_getparam(0, &parameters);
  ThreadSchedule schedule{
      .name = name,
      .policy = {sched_getscheduler(0) & ~SCHED_RESET_ON_FORK, parameters.sched_priority},
      .nice = getpriority(PRIO_PROCESS, 0),
  };
  cpu_set_t set;
  // Leaves `cpus` empty, which means "keep" when the schedule is applied.
  if (sched_getaffinity(0, sizeof(set), &set) != 0) return schedule;
  // Ends at the last CPU in the set: for CPUs 0 and 3, `missing` goes from 2 to 1 to 0, and the
  // loop stops after 3.
  for (int cpu = 0, missing = CPU_COUNT(&set); missing > 0; ++cpu) {
    if (!CPU_ISSET(cpu, &set)) continue;
    schedule.cpus.push_back(cpu);
    --missing;
  }
  return schedule;
}

// Only an empty name or CPU set means "keep". Policy and niceness are always set, so a schedule
// with just a name also asks for SCHED_OTHER and niceness 0.
void ApplyThreadSchedule(const ThreadSchedule& schedule, pid_t thread) {
  if (!schedule.name.empty() && !SetName(schedule.name, thread)) ReportRefusal("name");
  const sched_param parameters{.sched_priority = schedule.policy.scheduler_priority};
  if (sched_setscheduler(thread, schedule.policy.scheduler_policy, &parameters) != 0) ReportRefusal("policy");
  // On Linux niceness belongs to the single thread, so a thread id is accepted here.
  if (setpriority(PRIO_PROCESS, thread, schedule.nice) != 0) ReportRefusal("niceness");
  if (!schedule.cpus.empty() && !SetCpus(schedule.cpus, thread)) ReportRefusal("CPU set");
}

}  // namespace rezaz
