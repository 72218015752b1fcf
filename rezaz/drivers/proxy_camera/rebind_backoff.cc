#include "rezaz/drivers/proxy_camera/rebind_backoff.h"

#include <algorithm>

#include "rezaz/api/status/status_builder.h"

namespace rezaz {

Status RebindBackoff::Wait() {
  const MutexLock lock(mutex_);
  if (waiting_) return FailedPreconditionError("Wait operation is already in progress");
  waiting_ = true;
  if (outcome_ && !outcome_->ok()) outcome_.reset();  // of an earlier attempt
  const int64_t start = GetCurrentBootTimeNanos();
  changed_.WaitFor(mutex_, delay_, [this] {
    mutex_.AssertHeld();
    return stopped_ || outcome_.has_value();
  });
  Status outcome = outcome_ ? *outcome_ : DeadlineExceededErrorBuilder() << "No connection within " << delay_;
  if (outcome.ok()) {
    outcome_.reset();
    delay_ = delays_.initial;
  } else {
    changed_.WaitFor(mutex_, delay_ - Nanoseconds(GetCurrentBootTimeNanos() - start), [this] {
      mutex_.AssertHeld();
      return stopped_;
    });
    delay_ = std::min(delay_ * delays_.multiplier, delays_.maximum);
  }
  waiting_ = false;
  return stopped_ ? AbortedError("destructing RebindingProxyCameraProvider") : outcome;
}

void RebindBackoff::Signal(const Status& outcome) {
  const MutexLock lock(mutex_);
  if (!outcome_) outcome_ = outcome;
  changed_.SignalAll();
}

void RebindBackoff::Stop() {
  const MutexLock lock(mutex_);
  stopped_ = true;
  changed_.SignalAll();
}

bool RebindBackoff::IsStopped() {
  const MutexLock lock(mutex_);
  return stopped_;
}

}  // namespace rezaz
