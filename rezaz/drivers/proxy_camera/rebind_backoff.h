// Spaces the attempts to reach a service that may be away for long.
#pragma once

#include <optional>

#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/time/time.h"

namespace rezaz {

struct RebindDelays {
  Duration initial = Seconds(5);
  Duration maximum = Seconds(60);
  float multiplier = 2;  // from one failure to the next
};

// Thread-safe.
class RebindBackoff {
 public:
  explicit RebindBackoff(const RebindDelays& delays) : delays_(delays), delay_(delays.initial) {}

  // Waits for the outcome of an attempt. A failure, or no outcome in time, takes the whole delay, and the next one is
  // longer; a success is passed on at once. FailedPrecondition while another thread waits.
  Status Wait();

  // The outcome. Of several between two waits the first counts.
  void Signal(const Status& outcome);

  // Ends the wait, and all later ones, at once with Aborted.
  void Stop();
  bool IsStopped();

 private:
  const RebindDelays delays_;
  Mutex mutex_;
  CondVar changed_;
  Duration delay_ ABSL_GUARDED_BY(mutex_);
  bool waiting_ ABSL_GUARDED_BY(mutex_) = false;
  std::optional<Status> outcome_ ABSL_GUARDED_BY(mutex_);
  bool stopped_ ABSL_GUARDED_BY(mutex_) = false;
};

}  // namespace rezaz
