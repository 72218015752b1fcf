// For the threads of a sensor's driver that a frame or an opening camera waits for.
#pragma once

#include <string>
#include <utility>

#include "rezaz/api/thread/thread_schedule.h"

namespace rezaz {

// Names the calling thread and asks for real-time scheduling. False when the system does not grant that, which is usual
// on a workstation.
inline bool SetRealtimeThread(std::string name) {
  const SchedulerPolicy& realtime = kSchedRealtimePriority.policy;
  ApplyThreadSchedule({.name = std::move(name), .policy = realtime});
  return GetCurrentThreadSchedule().policy.scheduler_priority == realtime.scheduler_priority;
}

}  // namespace rezaz
