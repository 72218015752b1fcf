#include "rezaz/api/thread/time_triggered_task_pool.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <utility>

#include "rezaz/api/time/time.h"

namespace rezaz {

struct TimeTriggeredTaskPool::Task::Job {
  // Null once cleared. A run holds it too, so that a callback may clear or release its own task.
  std::shared_ptr<const std::function<void()>> callback;
  SchedulerPolicy policy;
  int pending_triggers = 0;
};

// What the pool's thread and the tasks share; it lives as long as any of them.
struct TimeTriggeredTaskPool::Timeline {
  void Run() {
    // Waits use the steady clock, which stands still while the device sleeps; this bounds the delay.
    constexpr int64_t kLongestWaitNs = 1'000'000'000;
    ApplyThreadSchedule({.name = "TimeTriggered"});
    std::unique_lock lock(mutex);
    thread_id = std::this_thread::get_id();
    while (!stopped) {
      const int64_t now_ns = GetCurrentBootTimeNanos();
      if (triggers.empty()) {
        changed.wait(lock);
      } else if (const int64_t due_ns = triggers.begin()->first; due_ns > now_ns) {
        changed.wait_for(lock, std::chrono::nanoseconds(std::min(due_ns - now_ns, kLongestWaitNs)));
      } else {
        RunFirst(lock);
      }
    }
  }

  void RunFirst(std::unique_lock<std::mutex>& lock) {
    running = std::move(triggers.extract(triggers.begin()).mapped());
    --running->pending_triggers;
    auto callback = running->callback;
    const SchedulerPolicy policy = running->policy;
    lock.unlock();
    if (std::exchange(current_policy, policy) != policy) ApplyThreadSchedule({.policy = policy});
    (*callback)();
    callback.reset();
    lock.lock();
    running.reset();
    run_ended.notify_all();
  }

  // Returns the callback, to be destroyed without the lock.
  auto Cancel(const std::shared_ptr<Task::Job>& job) {
    std::lock_guard lock(mutex);
    std::erase_if(triggers, [&](const auto& trigger) { return trigger.second == job; });
    job->pending_triggers = 0;
    return std::move(job->callback);
  }

  SchedulerPolicy current_policy;  // of the pool's thread, which alone uses it

  std::mutex mutex;  // guards the members below and all jobs
  std::condition_variable changed;
  std::condition_variable run_ended;
  std::multimap<int64_t, std::shared_ptr<Task::Job>> triggers;  // by boot time
  std::shared_ptr<Task::Job> running;
  std::thread::id thread_id;
  bool stopped = false;
};

TimeTriggeredTaskPool::Task::Task(std::shared_ptr<Timeline> timeline, std::function<void()> callback,
                                  SchedulerPolicy policy)
    : timeline_(std::move(timeline)), job_(std::make_shared<Job>()) {
  if (callback) job_->callback = std::make_shared<const std::function<void()>>(std::move(callback));
  job_->policy = policy;
}

TimeTriggeredTaskPool::Task::~Task() { timeline_->Cancel(job_); }

void TimeTriggeredTaskPool::Task::TriggerAt(int64_t boot_time_ns) {
  std::lock_guard lock(timeline_->mutex);
  if (timeline_->stopped || job_->callback == nullptr) return;
  timeline_->triggers.emplace(boot_time_ns, job_);
  ++job_->pending_triggers;
  timeline_->changed.notify_one();
}

int TimeTriggeredTaskPool::Task::GetNumberOfPendingTriggers() const {
  std::lock_guard lock(timeline_->mutex);
  return timeline_->stopped ? 0 : job_->pending_triggers;
}

void TimeTriggeredTaskPool::Task::ClearCallback() {
  const auto callback = timeline_->Cancel(job_);
  std::unique_lock lock(timeline_->mutex);
  if (std::this_thread::get_id() == timeline_->thread_id) return;
  timeline_->run_ended.wait(lock, [this] { return timeline_->running != job_; });
}

TimeTriggeredTaskPool::TimeTriggeredTaskPool()
    : timeline_(std::make_shared<Timeline>()), thread_(&Timeline::Run, timeline_) {}

TimeTriggeredTaskPool::~TimeTriggeredTaskPool() {
  {
    std::lock_guard lock(timeline_->mutex);
    timeline_->stopped = true;
  }
  timeline_->changed.notify_one();
  // A callback may release the last reference to the pool's owner.
  if (thread_.get_id() == std::this_thread::get_id()) {
    thread_.detach();
  } else {
    thread_.join();
  }
}

std::shared_ptr<TimeTriggeredTaskPool::Task> TimeTriggeredTaskPool::CreateTask(std::function<void()> callback,
                                                                               SchedulerPolicy policy) {
  return std::make_shared<Task>(timeline_, std::move(callback), policy);
}

}  // namespace rezaz
