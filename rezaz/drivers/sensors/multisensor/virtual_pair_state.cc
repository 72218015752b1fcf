#include "rezaz/drivers/sensors/multisensor/virtual_pair_state.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {

void VirtualPairState::ResetSetModeDone(const CameraId& camera) {
  LOG(INFO) << CameraIdToString(camera) << " signal and reset set mode fence";
  set_mode_done_fence_.Signal(OkStatus());
  set_mode_done_fence_.ResetFence();
}

std::shared_ptr<SoftwareFence> VirtualPairState::GetTransitionFence(const CameraId& camera, int32_t stream_on_id) {
  std::shared_ptr<SoftwareFence>& fence = transition_fences_[stream_on_id];
  if (fence == nullptr) {
    LOG(INFO) << CameraIdToString(camera) << " created transition fence, stream-on ID: " << stream_on_id;
    fence = std::make_shared<SoftwareFence>();
  }
  return fence;
}

void VirtualPairState::SignalTransitionFence(const CameraId& camera, const PowerModeUpdateInfo& transition_info) {
  MutexLock lock(mutex_);
  const std::shared_ptr<SoftwareFence> fence = GetTransitionFence(camera, transition_info.update_ref);
  if (fence->IsSignaled()) return;
  fence->Signal(OkStatus());
  LOG(INFO) << CameraIdToString(camera)
            << " signalled transition fence with stream-on ID: " << transition_info.update_ref;
}

Status VirtualPairState::WaitForTransitionFence(const CameraId& camera, const PowerModeUpdateInfo& transition_info,
                                                Duration timeout) {
  const int32_t awaited = transition_info.previous_update_ref;
  std::shared_ptr<SoftwareFence> transition_fence;
  {
    MutexLock lock(mutex_);
    if (transition_info.update_ref == last_stream_on_id_) return OkStatus();
    if (std::exchange(skip_next_transition_wait_, false) || awaited == kNoStreamOn) {
      last_stream_on_id_ = transition_info.update_ref;
      return OkStatus();
    }
    transition_fence = GetTransitionFence(camera, awaited);
  }
  LOG(INFO) << CameraIdToString(camera) << " is waiting for the transition fence with stream-on ID: " << awaited;
  RETURN_IF_ERROR(Fence::WaitWithTimeout(transition_fence.get(), timeout))
      << CameraIdToString(camera) << " timed out waiting for sensor transition fence, stream-on ID: " << awaited;
  MutexLock lock(mutex_);
  transition_fences_.erase(awaited);
  last_stream_on_id_ = transition_info.update_ref;
  return OkStatus();
}

bool VirtualPairState::LeaveFrontEnd(const CameraId& camera, uint32_t request_id, std::shared_ptr<void> kept) {
  MutexLock lock(mutex_);
  if (lost_wakes_.erase(request_id) > 0) return false;
  leaving_camera_ = camera;
  left_front_end_ = std::move(kept);
  return true;
}

std::shared_ptr<void> VirtualPairState::TakeFrontEnd() {
  MutexLock lock(mutex_);
  return std::exchange(left_front_end_, nullptr);
}

void VirtualPairState::NoteLostWake(uint32_t request_id) {
  MutexLock lock(mutex_);
  if (!leaving_camera_.has_value()) lost_wakes_.insert(request_id);
}

std::optional<CameraId> VirtualPairState::GetLeavingCamera() {
  MutexLock lock(mutex_);
  return leaving_camera_;
}

void VirtualPairState::EndHandOver() {
  MutexLock lock(mutex_);
  leaving_camera_.reset();
}

void VirtualPairState::Reset(bool skip_next_transition_wait) {
  MutexLock lock(mutex_);
  left_front_end_ = nullptr;
  leaving_camera_.reset();
  lost_wakes_.clear();
  for (const auto& [stream_on_id, fence] : transition_fences_) fence->Signal(OkStatus());
  transition_fences_.clear();
  last_stream_on_id_ = kNoStreamOn;
  skip_next_transition_wait_ = skip_next_transition_wait;
}

}  // namespace rezaz
