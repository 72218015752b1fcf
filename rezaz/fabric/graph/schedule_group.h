// The workers of one thread configuration and the work that waits for them; a part of GraphRunnerDeferringWorkQueue.
#pragma once

#include <semaphore.h>
#include <sys/types.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <ostream>
#include <string>
#include <thread>
#include <vector>

#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/thread/thread_pool.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/fabric/graph/queued_work.h"

namespace rezaz {

// When a push wakes a sleeping worker. Otherwise the work is deferred until an active one has finished.
struct WakeRules {
  int32_t soft_maximum = 0;            // active workers from which only urgent work wakes another
  int32_t wake_threshold = 0;          // backlog beyond one item for each active worker
  int32_t minimum_active_threads = 0;  // woken whatever the backlog
  int32_t node_group_count = 0;
  int32_t initial_eager_wakeup_frames = 0;  // first frames, whose work always wakes a worker
};

// Waking a thread takes longer than most input groups run, so:
//  - a push wakes one worker at most, by the rules above;
//  - a worker that runs out of work takes back what was handed to one that is not up yet;
//  - when that happens again soon, the worker that was woken in vain stands by while the others keep up. It still
//    counts as active, so a run of short groups wakes nobody, and it steps in when one of them turns out to be long.
// Thread-safe.
class ScheduleGroup {
 public:
  ScheduleGroup(std::string name, WakeRules rules, bool ranked, ThreadPool* thread_pool, CpaHandle analyzer);

  // Each worker once, before it pops and before work is meant for it.
  void RegisterThread(std::thread::id thread);

  void Push(QueuedWork work, bool push_front);

  // For the calling worker: what is meant for it first. Pop waits, and gives nothing only after Stop.
  std::optional<QueuedWork> TryPop();
  std::optional<QueuedWork> Pop();
  bool IsEmptyForCaller();

  // For any thread, and also what is meant for another.
  std::optional<QueuedWork> TryPopAny();
  bool IsEmpty();

  void Stop();
  void Reset();  // forgets work and workers
  void Dump(std::ostream& out);

  void SetPerformanceAnalyzer(CpaHandle analyzer);
  void SetThreadPool(ThreadPool* thread_pool);

 private:
  // After a wait on a condition variable, unlocking the mutex is always a system call, too.
  class Semaphore {
   public:
    Semaphore() { sem_init(&semaphore_, /*pshared=*/0, /*value=*/0); }
    ~Semaphore() { sem_destroy(&semaphore_); }
    void Post() { sem_post(&semaphore_); }
    void Wait() {
      while (sem_wait(&semaphore_) != 0) continue;  // interrupted
    }

   private:
    sem_t semaphore_;
  };

  struct ThreadContext {
    std::thread::id thread;
    std::optional<pid_t> tid;
    std::vector<QueuedWork> queue;  // serialized to this worker, or handed over when it was woken
    bool waiting = false;
    Semaphore wake_up;  // posted once for each time that it waits
  };
  struct PushOutcome {
    QueuePushKind kind;
    QueuePushRecord record;
    ThreadContext* woken = nullptr;
    bool ends_standby = false;
  };

  PushOutcome Place(QueuedWork& work, bool push_front) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  bool ShouldWake(const QueuedWork& work) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void StandBy(ThreadContext& context) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  ThreadContext& GetContext(std::thread::id thread) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  std::optional<QueuedWork> TakeOwnOrDeferred(ThreadContext& context) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  std::optional<QueuedWork> TakeBackHandedOver() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  QueuedWork TakeFrom(ThreadContext& context) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  QueuedWork TakeDeferred() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void EndDelayTrace(const QueuedWork& work);

  const std::string name_;
  const WakeRules rules_;
  const bool verbose_logs_;
  std::optional<AsyncTraceFilter> scheduling_delay_trace_;

  Mutex mutex_;  // guards the contexts, too
  const std::unique_ptr<UnderlyingQueue> deferred_ ABSL_PT_GUARDED_BY(mutex_);
  std::vector<std::unique_ptr<ThreadContext>> contexts_ ABSL_GUARDED_BY(mutex_);
  // The last has slept least, so its caches are the warmest.
  std::vector<ThreadContext*> waiting_threads_ ABSL_GUARDED_BY(mutex_);
  ThreadContext* standing_by_ ABSL_GUARDED_BY(mutex_) = nullptr;
  CondVar standby_ends_cv_;
  int64_t last_vain_wake_ns_ ABSL_GUARDED_BY(mutex_) = 0;  // boot clock
  uint64_t insertion_count_ ABSL_GUARDED_BY(mutex_) = 0;
  bool stopped_ ABSL_GUARDED_BY(mutex_) = false;
  ThreadPool* thread_pool_ ABSL_GUARDED_BY(mutex_);
  CpaHandle performance_analyzer_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
