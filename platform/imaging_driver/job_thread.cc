/*
 * Keeps jobs in a multimap sorted by boot time and runs them one at a time on a thread that the
 * first job starts. RunAt signals when its job has become the first; Loop sleeps until the first
 * is due, takes it out and runs it unlocked. Stop sets a flag that ends Loop and turns later jobs
 * away.
 */
#include "platform/imaging_driver/job_thread.h"

#include <pthread.h>

#include <ctime>
#include <future>
#include <memory>
#include <utility>

namespace imaging_driver {
namespace {

constexpr size_t kMaxThreadNameLength = 15;

}  // namespace

std::chrono::nanoseconds BootTime() {
  timespec now{};
  clock_gettime(CLOCK_BOOTTIME, &now);
  return std::chrono::seconds(now.tv_sec) + std::chrono::nanoseconds(now.tv_nsec);
}

JobThread::JobThread(std::string name) : name_(std::move(name)) {}

JobThread::~JobThread() { Stop(); }

void JobThread::Run(std::function<void()> job) { RunAt(BootTime(), std::move(job)); }

void JobThread::RunAt(std::chrono::nanoseconds boot_time, std::function<void()> job) {
  {
    const platform::MutexLock lock(mutex_);
    if (stopped_) return;
    const auto added = jobs_.emplace(boot_time, std::move(job));
    if (!thread_.joinable()) thread_ = std::thread([this] { Loop(); });
    if (added != jobs_.begin()) return;  // the thread is up for an earlier one first
  }
  changed_.Signal();
}

void JobThread::Drain() {
  // The lock ends with this if statement, before Run takes the mutex again.
  if (const platform::MutexLock lock(mutex_); stopped_ || !thread_.joinable()) return;
  auto reached = std::make_shared<std::promise<void>>();
  const std::future<void> done = reached->get_future();
  Run([reached = std::move(reached)] { reached->set_value(); });
  done.wait();  // also ends when the job is dropped
}

void JobThread::Stop() {
  // Outlives the lock, so that the jobs are destroyed without the mutex; a promise of Drain breaks
  // here, which ends its wait.
  decltype(jobs_) dropped;
  {
    const platform::MutexLock lock(mutex_);
    if (std::exchange(stopped_, true)) return;
    dropped.swap(jobs_);
  }
  changed_.Signal();
  if (thread_.joinable()) thread_.join();
}

void JobThread::Loop() {
  pthread_setname_np(pthread_self(), name_.substr(0, kMaxThreadNameLength).c_str());
  while (true) {
    std::function<void()> job;
    {
      platform::MutexLock lock(mutex_);
      while (!stopped_ && jobs_.empty()) changed_.Wait(mutex_);
      if (stopped_) return;
      if (const auto early = jobs_.begin()->first - BootTime(); early.count() > 0) {
        // An earlier job or Stop can end this wait too, so the loop looks at the map afresh.
        changed_.WaitUntil(mutex_, std::chrono::steady_clock::now() + early);
        continue;
      }
      job = std::move(jobs_.extract(jobs_.begin()).mapped());
    }
    job();
  }
}

}  // namespace imaging_driver
