/*
 * Joins the two stages: the view passes waiting, signalling and listeners on to the parent's
 * ready_to_start_, while the parent's own base class holds the done state.
 */
#include "rezaz/api/thread/two_stage_software_fence.h"

#include <utility>

#include "rezaz/api/log/log.h"

namespace rezaz {

FenceState ReadyToStartFence::WaitForDone(Duration timeout) const { return parent_.WaitForReadyToStart(timeout); }

void ReadyToStartFence::Signal(const Status& status) { parent_.SignalReadyToStart(status); }

void ReadyToStartFence::ResetFence() { LOG(FATAL) << "Reset the parent fence, not this one"; }

Status ReadyToStartFence::AddListenerImpl(FenceListener listener, SourceLocation location) {
  return parent_.ready_to_start_.AddListenerImpl(std::move(listener), location);
}

void TwoStageSoftwareFence::ResetFence() {
  // Both stages go back together, as the view refuses to be reset alone.
  ready_to_start_.ResetFence();
  SoftwareFence::ResetFence();
}

}  // namespace rezaz
