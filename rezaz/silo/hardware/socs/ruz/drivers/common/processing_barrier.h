// Lets the release or the standby of a driver's context wait for its work in flight, which the event thread completes.
// Thread-safe.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "rezaz/api/thread/fence.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/time/time.h"

namespace rezaz {

class ProcessingBarrier {
 public:
  // `is_idle` says whether nothing is in flight. It is called under the barrier's lock, so the lock that it takes is
  // never held around a call of this class.
  ProcessingBarrier(std::string name, std::function<bool()> is_idle);

  // True at once when idle, or when the barrier is opened in time. The limit is taken as it is.
  [[nodiscard]] bool Wait(Duration limit);

  // After work has completed: ends a wait if nothing is in flight any more. Whether it did.
  bool OpenIfIdle();

  // Ends a wait whatever is in flight, as a reset does.
  void Open();

  bool HasWaiter() const;

  // Returns when the wait that runs now, if any, has ended.
  void WaitForWaiter() const;

 private:
  std::shared_ptr<SoftwareFence> GetFence() const;

  const std::string name_;
  const std::function<bool()> is_idle_;
  mutable Mutex mutex_;
  std::shared_ptr<SoftwareFence> fence_ ABSL_GUARDED_BY(mutex_);  // while someone waits
};

}  // namespace rezaz
