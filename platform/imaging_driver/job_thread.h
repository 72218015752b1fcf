// A thread that runs jobs at given times: the workers, the engines and the timeline of the simulated machine.
#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <string>
#include <thread>

#include "platform/thread/mutex.h"

namespace imaging_driver {

std::chrono::nanoseconds BootTime();

// Starts with its first job. Jobs run in the order of their times, equal times in the order given. Thread-safe.
class JobThread {
 public:
  explicit JobThread(std::string name);
  ~JobThread();

  void Run(std::function<void()> job);
  void RunAt(std::chrono::nanoseconds boot_time, std::function<void()> job);

  // Waits for the jobs that are due by now. Not from a job.
  void Drain();

  // Waits for the running job and drops all others, also those given later.
  void Stop();

 private:
  void Loop();

  const std::string name_;
  platform::Mutex mutex_;  // not held while a job runs
  platform::CondVar changed_;
  std::multimap<std::chrono::nanoseconds, std::function<void()>> jobs_ ABSL_GUARDED_BY(mutex_);
  bool stopped_ ABSL_GUARDED_BY(mutex_) = false;
  std::thread thread_;
};

}  // namespace imaging_driver
