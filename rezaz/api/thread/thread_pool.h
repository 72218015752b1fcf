// Named worker threads that run tasks in the order of their arrival.
//
//   ThreadPool pool(2, "Encoder");
//   std::future<Status> encoded = pool.Schedule([&] { return Encode(image); });
#pragma once

#include <sys/types.h>

#include <atomic>
#include <functional>
#include <future>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <type_traits>
#include <unordered_map>
#include <utility>
#include <vector>

#include "rezaz/api/thread/blocking_queue.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/thread/thread_schedule.h"

namespace rezaz {

class ThreadPool {
 public:
  // The threads are named with the first 15 characters of `name`.
  explicit ThreadPool(int num_threads, std::string_view name = "ThreadPool");

  // Runs what is queued, then joins. A pool that never had a thread drops its tasks.
  ~ThreadPool();

  // From any thread. The task may be movable only, and the future may be dropped.
  template <typename Task>
  std::future<std::invoke_result_t<Task>> Schedule(Task task) {
    return Push(std::move(task), std::nullopt);
  }

  // The worker takes `schedule` for this task, and its own one back for the next that wants another.
  template <typename Task>
  std::future<std::invoke_result_t<Task>> ScheduleWithThreadSchedule(Task task, ThreadSchedule schedule) {
    return Push(std::move(task), std::move(schedule));
  }

  // Surplus threads are parked, not ended, and are used again before new ones are made. One call at a time.
  void Resize(int num_active_threads);
  int GetActiveThreadCount() const { return active_count_; }

  // The kernel's id of a worker; none for a thread that is not of this pool.
  std::optional<pid_t> GetTid(std::thread::id thread) const;

 private:
  struct QueuedTask {
    std::function<void()> run;
    std::optional<ThreadSchedule> schedule;  // none: the worker's own
  };

  template <typename Task>
  std::future<std::invoke_result_t<Task>> Push(Task task, std::optional<ThreadSchedule> schedule) {
    auto packaged = std::make_shared<std::packaged_task<std::invoke_result_t<Task>()>>(
        // A future keeps its task alive; what the task holds is released as soon as it has run.
        [task = std::move(task)]() mutable -> std::invoke_result_t<Task> {
          Task running = std::move(task);
          return running();
        });
    auto future = packaged->get_future();
    tasks_.Push({[packaged = std::move(packaged)] { (*packaged)(); }, std::move(schedule)});
    return future;
  }

  void AddMissingWorkers();
  void RunWorker(int index);
  void ReportSize() const;

  const std::string name_;
  BlockingQueue<QueuedTask> tasks_;
  std::vector<std::thread> workers_;

  mutable Mutex mutex_;  // also held to change active_count_
  CondVar resumed_;
  std::unordered_map<std::thread::id, pid_t> tids_ ABSL_GUARDED_BY(mutex_);
  std::atomic<int> active_count_;  // workers from this index on are parked
  bool stopping_ ABSL_GUARDED_BY(mutex_) = false;
};

}  // namespace rezaz
