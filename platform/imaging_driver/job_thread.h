// A thread that runs jobs at given times: the workers, the engines and the timeline of the simulated machine.
#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <thread>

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
  std::mutex mutex_;  // guards the members below; not held while a job runs
  std::condition_variable changed_;
  std::multimap<std::chrono::nanoseconds, std::function<void()>> jobs_;
  bool stopped_ = false;
  std::thread thread_;
};

}  // namespace imaging_driver
