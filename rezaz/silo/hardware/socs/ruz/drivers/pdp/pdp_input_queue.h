// The frames from memory that one core of the phase-detection processor has been given and has not finished.
// Thread-safe; images are signalled with no lock held.
#pragma once

#include <deque>

#include "rezaz/silo/hardware/socs/ruz/drivers/common/processing_barrier.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/pdp/pdp_requirements.h"

namespace rezaz {

class PdpInputQueue {
 public:
  void Push(const PdpFrameImages& images);  // before the frame is submitted
  void TakeBackNewest();                    // when that has failed

  void CompleteOldest();  // at a frame's end
  void CancelAll();

  [[nodiscard]] bool WaitUntilEmpty(Duration limit) { return barrier_.Wait(limit); }
  size_t size() const;

 private:
  mutable Mutex mutex_;
  std::deque<PdpFrameImages> frames_ ABSL_GUARDED_BY(mutex_);
  ProcessingBarrier barrier_{"PdpProcessingBarrier", [this] { return size() == 0; }};
};

}  // namespace rezaz
