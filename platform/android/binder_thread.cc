// The thread on which services call their clients back.

#include <pthread.h>

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

#include "platform/android/binder.h"
#include "platform/android/binder_internal.h"
#include "platform/android/log.h"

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
    std::lock_guard lock(mutex_);
    if (posted_++ == 0) std::thread([this] { Run(); }).detach();
    tasks_.push_back(std::move(task));
    changed_.notify_all();
  }

  void Drain() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this, posted = posted_] { return finished_ >= posted; });
  }

 private:
  void Run() {
    on_binder_thread = true;
    pthread_setname_np(pthread_self(), "binder");
    while (true) {
      TakeTask()();
      std::lock_guard lock(mutex_);
      ++finished_;
      changed_.notify_all();
    }
  }

  std::function<void()> TakeTask() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return !tasks_.empty(); });
    std::function<void()> task = std::move(tasks_.front());
    tasks_.pop_front();
    return task;
  }

  std::mutex mutex_;  // guards everything below
  std::condition_variable changed_;
  std::deque<std::function<void()>> tasks_;
  uint64_t posted_ = 0;
  uint64_t finished_ = 0;
};

}  // namespace

bool internal::OnBinderThread() { return on_binder_thread; }

void RunOnBinderThread(std::function<void()> task) { BinderThread::Get().Post(std::move(task)); }

void DrainBinderThread() {
  CHECK(!on_binder_thread) << "The binder thread cannot wait for itself";
  BinderThread::Get().Drain();
}

}  // namespace platform
