// Runs callbacks at given times, in time order and never early, on one thread. Thread-safe.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <thread>

#include "rezaz/api/thread/thread_schedule.h"

namespace rezaz {

class TimeTriggeredTaskPool {
  struct Timeline;

 public:
  // Releasing a task cancels its pending triggers. A task that outlives its pool does nothing.
  class Task {
   public:
    Task(std::shared_ptr<Timeline> timeline, std::function<void()> callback, SchedulerPolicy policy);
    ~Task();
    Task(const Task&) = delete;
    Task& operator=(const Task&) = delete;

    // Each call gives one run. The clock is that of GetCurrentBootTimeNanos(); a past time means now.
    void TriggerAt(int64_t boot_time_ns);

    // Triggers that are set and have not begun.
    int GetNumberOfPendingTriggers() const;

    // Cancels the task for good and waits for a run in progress, unless called from that run. An owner
    // that the callback refers to calls this first in its destructor.
    void ClearCallback();

   private:
    friend class TimeTriggeredTaskPool;
    struct Job;

    const std::shared_ptr<Timeline> timeline_;
    const std::shared_ptr<Job> job_;
  };

  TimeTriggeredTaskPool();

  // Lets a running callback end and drops the pending triggers.
  ~TimeTriggeredTaskPool();

  // The thread takes `policy` for each run, where the system allows it.
  std::shared_ptr<Task> CreateTask(std::function<void()> callback, SchedulerPolicy policy = {});

 private:
  const std::shared_ptr<Timeline> timeline_;
  std::thread thread_;
};

}  // namespace rezaz
