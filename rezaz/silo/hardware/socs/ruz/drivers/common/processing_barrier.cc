/*
 * Makes a caller wait on a fence until the idle check holds, a reset opens the barrier or the
 * limit runs out. Waiters that overlap share one fence, and whoever opens it also clears it, so
 * that the next wait starts with a new one.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/common/processing_barrier.h"

#include <utility>

namespace rezaz {

ProcessingBarrier::ProcessingBarrier(std::string name, std::function<bool()> is_idle)
    : name_(std::move(name)), is_idle_(std::move(is_idle)) {}

bool ProcessingBarrier::Wait(Duration limit) {
  std::shared_ptr<SoftwareFence> fence;
  {
    const MutexLock lock(mutex_);
    // Checked under the same lock that publishes the fence; otherwise the last work could complete
    // in between and OpenIfIdle would find no one to wake.
    if (is_idle_()) return true;
    if (fence_ == nullptr) fence_ = std::make_shared<SoftwareFence>(name_);
    fence = fence_;
  }
  fence->WaitForDone(limit);

  const MutexLock lock(mutex_);
  fence->Signal(DeadlineExceededError(name_));  // counts only when it has not been opened
  // Another thread may have opened this fence and a new wait may have put its own in place, which
  // must stay.
  if (fence_ == fence) fence_ = nullptr;
  return Fence::GetStatus(*fence).ok();
}

bool ProcessingBarrier::OpenIfIdle() {
  const MutexLock lock(mutex_);
  if (fence_ == nullptr || !is_idle_()) return false;
  std::exchange(fence_, nullptr)->Signal(OkStatus());
  return true;
}

void ProcessingBarrier::Open() {
  const MutexLock lock(mutex_);
  if (fence_ != nullptr) std::exchange(fence_, nullptr)->Signal(OkStatus());
}

bool ProcessingBarrier::HasWaiter() const { return GetFence() != nullptr; }

void ProcessingBarrier::WaitForWaiter() const {
  if (const std::shared_ptr<SoftwareFence> fence = GetFence()) fence->WaitForDone(InfiniteDuration());
}

std::shared_ptr<SoftwareFence> ProcessingBarrier::GetFence() const {
  const MutexLock lock(mutex_);
  return fence_;
}

}  // namespace rezaz
