// A thread of the spectral driver, with the lock under which it learns what is asked of it. Calls of the library can
// take long, so nobody else makes them, and they are made without the lock.
#pragma once

#include <pthread.h>

#include <functional>
#include <thread>
#include <utility>

#include "rezaz/api/thread/mutex.h"

namespace rezaz {

// Its owner keeps it as the last member, so that the thread has ended before the others go.
class SpectralWorker {
 public:
  ~SpectralWorker() { Stop(); }

  void Start(const char* name, std::function<void()> body) {
    thread_ = std::thread([name, body = std::move(body)] {
      pthread_setname_np(pthread_self(), name);
      body();
    });
  }

  // Ends every wait, and waits for the body to return.
  void Stop() {
    Change([this] { stop_ = true; });
    if (thread_.joinable()) thread_.join();
  }

  // Runs `change` under the lock and wakes the thread.
  void Change(const auto& change) {
    const MutexLock lock(mutex_);
    change();
    changed_.SignalAll();
  }

  // For the body; false when it is to return. `ready` runs under the lock.
  bool Await(const auto& ready, Duration limit = InfiniteDuration()) {
    const MutexLock lock(mutex_);
    changed_.WaitFor(mutex_, limit, [&] { return stop_ || ready(); });
    return !stop_;
  }
  bool Pause(Duration duration) {
    return Await([] { return false; }, duration);
  }
  bool PauseAfterFailure() { return Pause(Seconds(1)); }

 private:
  Mutex mutex_;  // guards stop_, and what the owner changes and awaits
  CondVar changed_;
  bool stop_ = false;
  std::thread thread_;
};

}  // namespace rezaz
