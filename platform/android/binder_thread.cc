// The thread on which services call their clients back.

#include <pthread.h>

#include <deque>
#include <thread>

#include "platform/android/binder.h"
#include "platform/android/binder_internal.h"
#include "platform/android/log.h"
#include "platform/thread/mutex.h"

namespace platform {
namespace {

thread_local bool on_binder_thread = false;

class BinderThread {
 public:
  static BinderThread& Get() {
    static auto& thread = *new BinderThread;  // its thread runs until the process ends
    return thread;
  }

  void Post(std::function<void()> task) {
    MutexLock lock(mutex_);
    if (posted_++ == 0) std::thread([this] { Run(); }).detach();
    tasks_.push_back(std::move(task));
    changed_.SignalAll();
  }

  void Drain() {
    MutexLock lock(mutex_);
    for (const uint64_t posted = posted_; finished_ < posted;) changed_.Wait(mutex_);
  }

 private:
  void Run() {
    on_binder_thread = true;
    pthread_setname_np(pthread_self(), "binder");
    while (true) {
      TakeTask()();
      MutexLock lock(mutex_);
      ++finished_;
      changed_.SignalAll();
    }
  }

  std::function<void()> TakeTask() {
    MutexLock lock(mutex_);
    while (tasks_.empty()) changed_.Wait(mutex_);
    std::function<void()> task = std::move(tasks_.front());
    tasks_.pop_front();
    return task;
  }

  Mutex mutex_;
  CondVar changed_;
  std::deque<std::function<void()>> tasks_ ABSL_GUARDED_BY(mutex_);
  uint64_t posted_ ABSL_GUARDED_BY(mutex_) = 0;
  uint64_t finished_ ABSL_GUARDED_BY(mutex_) = 0;
};

}  // namespace

bool internal::OnBinderThread() { return on_binder_thread; }

void RunOnBinderThread(std::function<void()> task) { BinderThread::Get().Post(std::move(task)); }

void DrainBinderThread() {
  CHECK(!on_binder_thread) << "The binder thread cannot wait for itself";
  BinderThread::Get().Drain();
}

}  // namespace platform
