#include "rezaz/api/thread/time_triggered_task_pool.h"

#include <sys/timerfd.h>
#include <unistd.h>

#include <algorithm>
#include <map>
#include <optional>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/time/time.h"

namespace rezaz {
namespace {

// What the pool's thread waits for. Other threads set it without waking that one, and it also rings when its time has
// passed while the device slept.
class Alarm {
 public:
  Alarm() : fd_(timerfd_create(CLOCK_BOOTTIME, TFD_CLOEXEC)) { CHECK_GE(fd_, 0) << "timerfd_create"; }
  ~Alarm() { close(fd_); }
  Alarm(const Alarm&) = delete;
  Alarm& operator=(const Alarm&) = delete;

  // Replaces the time set before. A past one rings at once.
  void Set(int64_t boot_time_ns) {
    constexpr int64_t kNanosPerSecond = 1'000'000'000;
    const int64_t time_ns = std::max<int64_t>(boot_time_ns, 1);  // 0 would turn it off
    const itimerspec time = {.it_value = {time_ns / kNanosPerSecond, time_ns % kNanosPerSecond}};
    CHECK_EQ(timerfd_settime(fd_, TFD_TIMER_ABSTIME, &time, nullptr), 0);
  }

  // May also return without a ring.
  void Wait() {
    uint64_t rings;
    [[maybe_unused]] const ssize_t size = read(fd_, &rings, sizeof(rings));
  }

 private:
  const int fd_;
};

}  // namespace

struct TimeTriggeredTaskPool::Task::Job {
  // Null once cleared. A run holds it too, so that a callback may clear or release its own task.
  std::shared_ptr<const std::function<void()>> callback;
  SchedulerPolicy policy;
  int pending_triggers = 0;
};

// What the pool's thread and the tasks share; it lives as long as any of them.
struct TimeTriggeredTaskPool::Timeline {
  void Run() {
    ApplyThreadSchedule({.name = "TimeTriggered"});
    SchedulerPolicy current_policy = {};
    while (std::optional<Task::Job> job = WaitForDueJob()) {
      if (std::exchange(current_policy, job->policy) != job->policy) ApplyThreadSchedule({.policy = job->policy});
      (*job->callback)();
      job.reset();  // it may hold the last reference to the callback
      MutexLock lock(mutex);
      running.reset();
      run_ended.SignalAll();
    }
  }

  // A copy of the job that is now `running`; none once stopped.
  std::optional<Task::Job> WaitForDueJob() {
    MutexLock lock(mutex);
    thread_id = std::this_thread::get_id();
    while (!stopped) {
      if (!triggers.empty() && triggers.begin()->first <= GetCurrentBootTimeNanos()) {
        running = std::move(triggers.extract(triggers.begin()).mapped());
        --running->pending_triggers;
        return *running;
      }
      SetAlarm();
      lock.unlock();
      alarm.Wait();
      lock.lock();
      alarm_time.reset();
    }
    return std::nullopt;
  }

  void SetAlarm() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex) {
    if (triggers.empty() || alarm_time == triggers.begin()->first) return;
    alarm_time = triggers.begin()->first;
    alarm.Set(*alarm_time);
  }

  // Returns the callback, to be destroyed without the lock.
  auto Cancel(const std::shared_ptr<Task::Job>& job) {
    MutexLock lock(mutex);
    std::erase_if(triggers, [&](const auto& trigger) { return trigger.second == job; });
    job->pending_triggers = 0;
    return std::move(job->callback);
  }

  Mutex mutex;  // guards all jobs, too
  Alarm alarm;
  std::optional<int64_t> alarm_time ABSL_GUARDED_BY(mutex);  // none: not set, or it may have rung
  CondVar run_ended;
  std::multimap<int64_t, std::shared_ptr<Task::Job>> triggers ABSL_GUARDED_BY(mutex);  // by boot time
  std::shared_ptr<Task::Job> running ABSL_GUARDED_BY(mutex);
  std::thread::id thread_id ABSL_GUARDED_BY(mutex);
  bool stopped ABSL_GUARDED_BY(mutex) = false;
};

TimeTriggeredTaskPool::Task::Task(std::shared_ptr<Timeline> timeline, std::function<void()> callback,
                                  SchedulerPolicy policy)
    : timeline_(std::move(timeline)), job_(std::make_shared<Job>()) {
  if (callback) job_->callback = std::make_shared<const std::function<void()>>(std::move(callback));
  job_->policy = policy;
}

TimeTriggeredTaskPool::Task::~Task() { timeline_->Cancel(job_); }

void TimeTriggeredTaskPool::Task::TriggerAt(int64_t boot_time_ns) {
  MutexLock lock(timeline_->mutex);
  if (timeline_->stopped || job_->callback == nullptr) return;
  timeline_->triggers.emplace(boot_time_ns, job_);
  ++job_->pending_triggers;
  timeline_->SetAlarm();
}

int TimeTriggeredTaskPool::Task::GetNumberOfPendingTriggers() const {
  MutexLock lock(timeline_->mutex);
  return timeline_->stopped ? 0 : job_->pending_triggers;
}

void TimeTriggeredTaskPool::Task::ClearCallback() {
  const auto callback = timeline_->Cancel(job_);
  MutexLock lock(timeline_->mutex);
  if (std::this_thread::get_id() == timeline_->thread_id) return;
  while (timeline_->running == job_) timeline_->run_ended.Wait(timeline_->mutex);
}

TimeTriggeredTaskPool::TimeTriggeredTaskPool()
    : timeline_(std::make_shared<Timeline>()), thread_(&Timeline::Run, timeline_) {}

TimeTriggeredTaskPool::~TimeTriggeredTaskPool() {
  {
    MutexLock lock(timeline_->mutex);
    timeline_->stopped = true;
    timeline_->alarm.Set(0);
  }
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
