/*
 * Keeps a core's memory frames in the order of their submission and signals the fences of their
 * input images when a frame ends or is cancelled. Frames leave the deque under the lock and are
 * signalled after it, before the barrier may release its waiters.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/pdp/pdp_input_queue.h"

#include <utility>

namespace rezaz {
namespace {

void SignalInputs(const PdpFrameImages& images, const Status& status) {
  images.bayer->SignalFences(status);
  if (images.pd != nullptr) images.pd->SignalFences(status);
}

}  // namespace

void PdpInputQueue::Push(const PdpFrameImages& images) {
  const MutexLock lock(mutex_);
  frames_.push_back(images);
}

void PdpInputQueue::TakeBackNewest() {
  {
    const MutexLock lock(mutex_);
    if (!frames_.empty()) frames_.pop_back();
  }
  // Outside the lock's scope, because the barrier's predicate calls size(), which takes mutex_
  // itself.
  barrier_.OpenIfIdle();
}

void PdpInputQueue::CompleteOldest() {
  PdpFrameImages oldest;
  {
    const MutexLock lock(mutex_);
    if (frames_.empty()) return;
    oldest = std::move(frames_.front());
    frames_.pop_front();
  }
  SignalInputs(oldest, OkStatus());
  barrier_.OpenIfIdle();
}

void PdpInputQueue::CancelAll() {
  std::deque<PdpFrameImages> cancelled;
  {
    const MutexLock lock(mutex_);
    cancelled.swap(frames_);
  }
  for (const PdpFrameImages& images : cancelled) SignalInputs(images, CancelledError("PDP: the core was stopped"));
  barrier_.OpenIfIdle();
}

size_t PdpInputQueue::size() const {
  const MutexLock lock(mutex_);
  return frames_.size();
}

}  // namespace rezaz
