// A fence with an earlier stage, "ready to start", for consumers that can be set up before the producer
// has finished. The stages are independent: signalling one says nothing about the other.
#pragma once

#include "rezaz/api/thread/fence.h"

namespace rezaz {

class TwoStageSoftwareFence;

// The earlier stage, seen as a fence of its own.
class ReadyToStartFence : public Fence {
 public:
  explicit ReadyToStartFence(TwoStageSoftwareFence& parent) : parent_(parent) {}

  FenceState WaitForDone(Duration timeout) const override;
  bool IsSignalable() const override { return true; }
  void Signal(const Status& status) override;
  // Fatal: only the parent resets.
  void ResetFence() override;
  Status AddListenerImpl(FenceListener listener, SourceLocation location) override;

 private:
  TwoStageSoftwareFence& parent_;
};

// Its own state is the later stage, "done".
class TwoStageSoftwareFence : public SoftwareFence {
 public:
  using SoftwareFence::SoftwareFence;

  FenceState WaitForReadyToStart(Duration timeout) const { return ready_to_start_.WaitForDone(timeout); }
  void SignalReadyToStart(const Status& status) { ready_to_start_.Signal(status); }

  // Resets both stages.
  void ResetFence() override;
  Fence* GetReadyToStartFence() const override { return &view_; }

 private:
  friend class ReadyToStartFence;

  SoftwareFence ready_to_start_;
  mutable ReadyToStartFence view_{*this};
};

}  // namespace rezaz
