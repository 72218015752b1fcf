/*
 * Stops the heap from giving pages back to the system while at least one pause handle is
 * registered. Enqueue puts each pause or resume in a queue; whoever finds the queue without a
 * worker starts one, on the shared thread pool or on a thread of its own, and that worker applies
 * changes in order of arrival until none is left. The heap calls run outside the lock, so callers
 * can add changes during a slow one. The queue lives in a shared Work object, which a scheduled
 * task keeps alive even after the controller is gone.
 */
#include "rezaz/controllers/page_release/page_release_controller.h"

#include <pthread.h>

#include <deque>
#include <string_view>

#include "absl/container/flat_hash_set.h"
#include "platform/android/malloc.h"
#include "rezaz/api/controllers/external_task_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/qmis/stretched_timeout.h"

namespace rezaz {
namespace {

constexpr Duration kSlowCall = Milliseconds(10);

// The setting counts for the whole process. The call is timed because it may have to walk the
// heap; a slow one is only logged.
void SetHeapOption(std::string_view purpose, int option, int value) {
  const PerfTrace trace(0, purpose);
  const int64_t start_ns = GetCurrentBootTimeNanos();
  android::mallopt(option, value);
  const Duration duration = Nanoseconds(GetCurrentBootTimeNanos() - start_ns);
  if (duration > Stretched(kSlowCall)) {
    LOG(WARNING) << purpose << " took " << ToInt64Milliseconds(duration) << " ms";
  }
}

void DisablePageReleasing() { SetHeapOption("Disabling scudo page releasing", M_DECAY_TIME, -1); }
void EnablePageReleasing() { SetHeapOption("Re-enabling scudo page releasing", M_DECAY_TIME, 1); }

void ReleasePages() {
  LOG(INFO) << "PageReleaseController releasing pages.";
  // M_PURGE is an action, not a setting, and ignores the value.
  SetHeapOption("Releasing scudo pages", M_PURGE, 0);
}

}  // namespace

// The pauses and resumes that wait, and those that have taken effect.
class PageReleaseController::Work {
 public:
  // Runs when the last owner lets go, controller or task, so nobody else can touch handles_ now.
  // Without this the process would keep its pages for good.
  ~Work() {
    if (handles_.empty()) return;
    LOG(WARNING) << "PageReleaseController destroyed while page releasing paused! Reenabling page releasing.";
    EnablePageReleasing();
    ReleasePages();
  }

  // True when nobody is at work, so that the caller must have `Run` called.
  bool Add(const PauseHandle* handle, bool pause) {
    const MutexLock lock(mutex_);
    waiting_.push_back({handle, pause});
    // Of three quick calls the first gets true and must start a worker; the other two get false,
    // and that same worker takes their changes.
    return !std::exchange(is_running_, true);
  }

  void Run() {
    while (const std::optional<Change> change = TakeNext()) {
      if (change->pause) {
        Register(change->handle);
      } else {
        Unregister(change->handle);
      }
    }
  }

  void WaitUntilIdle() {
    // Waits for the whole queue, including changes that others add meanwhile, not just for the
    // caller's own.
    const MutexLock lock(mutex_);
    while (is_running_) idle_.Wait(mutex_);
  }

 private:
  struct Change {
    const PauseHandle* handle;
    bool pause;
  };

  std::optional<Change> TakeNext() {
    const MutexLock lock(mutex_);
    if (waiting_.empty()) {
      // Cleared under the same lock that saw the empty queue. Otherwise an Add in between would
      // count on a worker that is about to leave, and its change would lie there.
      is_running_ = false;
      idle_.SignalAll();
      return std::nullopt;
    }
    const Change next = waiting_.front();
    waiting_.pop_front();
    return next;
  }

  // Only the first handle switches releasing off; later ones just join the set. Handles are
  // compared by address and never dereferenced.
  void Register(const PauseHandle* handle) {
    if (!handles_.insert(handle).second) {
      LOG(ERROR) << "Attempt to register PauseHandle that is already registered with PageReleaseController.";
    } else if (handles_.size() == 1) {
      LOG(INFO) << "Disabling page releasing.";
      DisablePageReleasing();
    }
  }

  // With A and B paused, A's resume purges once what can go now but leaves releasing off; B's
  // resume, the last, switches it on again.
  void Unregister(const PauseHandle* handle) {
    if (handles_.erase(handle) == 0) {
      LOG(ERROR) << "Attempt to unregister PauseHandle that is not registered with PageReleaseController.";
    } else if (handles_.empty()) {
      LOG(INFO) << "Reenabling page releasing.";
      EnablePageReleasing();
    } else {
      ReleasePages();
    }
  }

  absl::flat_hash_set<const PauseHandle*> handles_;  // only touched by whoever runs

  Mutex mutex_;
  CondVar idle_;
  std::deque<Change> waiting_ ABSL_GUARDED_BY(mutex_);
  bool is_running_ ABSL_GUARDED_BY(mutex_) = false;
};

PageReleaseController::PageReleaseController(std::shared_ptr<ExternalTaskController> task_controller,
                                             bool pausing_enabled, bool wait_for_completion)
    : task_controller_(std::move(task_controller)),
      pausing_enabled_(pausing_enabled),
      wait_for_completion_(wait_for_completion),
      work_(std::make_shared<Work>()) {
  if (!pausing_enabled_) {
    LOG(WARNING) << "Pause page releasing not enabled.";
    return;
  }
  LOG(INFO) << "Pause page releasing enabled.";
  LOG(INFO) << "PageReleaseController " << (task_controller_ ? "" : "not ") << "using ExternalTaskController.";
}

PageReleaseController::~PageReleaseController() {
  const MutexLock lock(thread_mutex_);
  // Waits for the controller's own thread only. A task on the pool is not awaited and holds Work
  // by itself.
  if (thread_.joinable()) thread_.join();
}

void PageReleaseController::Enqueue(const PauseHandle* handle, bool pause) {
  if (!pausing_enabled_) return;
  if (work_->Add(handle, pause)) {
    if (task_controller_ != nullptr) {
      // Captures work_ and not `this`, because the task may run after the controller's end.
      task_controller_->GetThreadPool()->ScheduleWithThreadSchedule([work = work_] { work->Run(); },
                                                                    kSchedNormalPriority);
    } else {
      const MutexLock lock(thread_mutex_);
      // The earlier worker has already found the queue empty, or Add would have given false, so
      // this wait is short. It is needed, as assigning to a joinable std::thread ends the process.
      if (thread_.joinable()) thread_.join();
      thread_ = std::thread([work = work_] {
        pthread_setname_np(pthread_self(), "PageRelease");
        work->Run();
      });
    }
  }
  // Also waits when another caller's worker has taken the change.
  if (wait_for_completion_) work_->WaitUntilIdle();
}

}  // namespace rezaz
