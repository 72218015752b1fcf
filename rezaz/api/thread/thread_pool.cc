/*
 * Runs queued tasks on workers that are told apart by their index. A worker waits for an item,
 * parks if its index is not below the active count, and otherwise pops a task and runs it under
 * the schedule that the task wants. Resizing moves that count and wakes the parked workers to look
 * again. The count and the stop flag change under the mutex, so a worker about to park cannot miss
 * the wake-up that follows.
 */
#include "rezaz/api/thread/thread_pool.h"

#include <pthread.h>
#include <unistd.h>

#include "rezaz/api/log/log.h"

namespace rezaz {
namespace {

// Linux allows a thread name 16 bytes with its final zero, and pthread_setname_np refuses longer
// ones.
constexpr size_t kMaxNameLength = 15;
constexpr int kMaxReasonableThreadCount = 50;

// A task's schedule is kept until another is wanted, since changing it can take longer than waking a thread.
class WorkerSchedule {
 public:
  void Take(const std::optional<ThreadSchedule>& wanted) {  // none: the worker's own
    if (wanted == taken_) return;
    if (taken_) {
      // Goes back even if another schedule follows: an empty name or CPU set in `wanted` keeps
      // what the thread has, which would otherwise be the last task's.
      ApplyThreadSchedule(own_);
    } else {
      own_ = GetCurrentThreadSchedule();
    }
    if (wanted) ApplyThreadSchedule(*wanted);
    taken_ = wanted;
  }

 private:
  ThreadSchedule own_;  // while another is taken
  std::optional<ThreadSchedule> taken_;
};

}  // namespace

ThreadPool::ThreadPool(int num_threads, std::string_view name)
    : name_(name.empty() ? "ThreadPool" : name.substr(0, kMaxNameLength)), active_count_(num_threads) {
  CHECK_GE(num_threads, 0);
  LOG(INFO) << "Creating ThreadPool " << name_ << " with number of threads: " << num_threads;
  // Starts threads that use the members at once, so it must come after all of them are built.
  AddMissingWorkers();
  ReportSize();
}

ThreadPool::~ThreadPool() {
  tasks_.Stop();
  {
    MutexLock lock(mutex_);
    stopping_ = true;
  }
  resumed_.SignalAll();
  for (std::thread& worker : workers_) worker.join();
}

void ThreadPool::Resize(int num_active_threads) {
  CHECK_GE(num_active_threads, 0);
  {
    MutexLock lock(mutex_);
    if (active_count_.exchange(num_active_threads) == num_active_threads) return;
  }
  resumed_.SignalAll();
  AddMissingWorkers();
  ReportSize();
}

std::optional<pid_t> ThreadPool::GetTid(std::thread::id thread) const {
  MutexLock lock(mutex_);
  const auto it = tids_.find(thread);
  if (it == tids_.end()) return std::nullopt;
  return it->second;
}

void ThreadPool::AddMissingWorkers() {
  // Counts from the threads that exist, parked ones included: after 4, 1 and then 6, only indexes
  // 4 and 5 are new.
  for (auto index = static_cast<int>(workers_.size()); index < active_count_; ++index) {
    workers_.emplace_back(&ThreadPool::RunWorker, this, index);
  }
}

void ThreadPool::RunWorker(int index) {
  {
    MutexLock lock(mutex_);
    // Done before the first task, so a task can already look up its own thread.
    tids_.emplace(std::this_thread::get_id(), gettid());
  }
  pthread_setname_np(pthread_self(), name_.c_str());

  WorkerSchedule schedule;
  while (tasks_.WaitForItem()) {
    if (index >= active_count_) {
      // This worker may have used up the wake-up for an item that it will not run, so it passes it
      // on.
      tasks_.WakeAnother();
      MutexLock lock(mutex_);
      // When the pool ends, parked workers help to drain the queue.
      while (index >= active_count_ && !stopping_) resumed_.Wait(mutex_);
    }
    // Another worker may have taken the item since the wait; then this one just waits again.
    if (QueuedTask task; tasks_.TryPop(&task)) {
      schedule.Take(task.schedule);
      task.run();
    }
  }
}

void ThreadPool::ReportSize() const {
  // Read once, so that the numbers in the log fit together.
  const int active = active_count_;
  LOG(INFO) << "ThreadPool: " << name_ << " resized to " << active << " active threads, and "
            << std::ssize(workers_) - active << " inactive ones.";
  if (active > kMaxReasonableThreadCount) {
    LOG(WARNING) << "ThreadPool " << name_ << " has too many active threads! (Number of active threads = " << active
                 << " )";
  }
}

}  // namespace rezaz
