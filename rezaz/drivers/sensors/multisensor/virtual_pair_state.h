// What the contexts of a virtual camera and of the physical camera that serves it must agree on: whose turn it is, and
// whether the sensor has its mode. Thread-safe.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "absl/container/flat_hash_map.h"
#include "absl/container/flat_hash_set.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/thread/fence.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/core/data_types/power_mode.h"

namespace rezaz {

class VirtualPairState {
 public:
  static constexpr Duration kTransitionTimeout = Seconds(120);

  // Until the sensor is powered down. The virtual camera, which is opened at the same time, fails as the sensor did.
  void SignalSetModeDone(const Status& outcome) { set_mode_done_fence_.Signal(outcome); }
  Status WaitForSetModeDone(Duration timeout) const { return Fence::WaitWithTimeout(&set_mode_done_fence_, timeout); }
  void ResetSetModeDone(const CameraId& camera);

  // A hand-over: the camera that leaves signals the fence of its own stream-on, and the one that comes waits for that
  // before its first frame. Either may be first. For later frames of the same stream-on the wait returns at once.
  void SignalTransitionFence(const CameraId& camera, const PowerModeUpdateInfo& transition_info);
  Status WaitForTransitionFence(const CameraId& camera, const PowerModeUpdateInfo& transition_info, Duration timeout);

  // The sensor switches at a frame start that it reports through the front end of the camera that leaves. What keeps
  // that up is passed on to the camera that comes, which gives it back if it does not take over. False: that camera
  // has lost this request already.
  bool LeaveFrontEnd(const CameraId& camera, uint32_t request_id, std::shared_ptr<void> kept);
  std::shared_ptr<void> TakeFrontEnd();

  // The camera that comes has lost the request with which it woke. If its sibling is to leave for that one and has not
  // yet, it stops the sensor instead.
  void NoteLostWake(uint32_t request_id);

  // Who has left the running sensor, until it is taken over or stopped.
  std::optional<CameraId> GetLeavingCamera();
  void EndHandOver();

  // Both let a waiting camera go on and forget all hand-overs. After the first the next one is not waited for either.
  void AbandonTransitions() { Reset(/*skip_next_transition_wait=*/true); }
  void ResetTransitions() { Reset(/*skip_next_transition_wait=*/false); }

 private:
  static constexpr int32_t kNoStreamOn = -1;

  std::shared_ptr<SoftwareFence> GetTransitionFence(const CameraId& camera, int32_t stream_on_id)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void Reset(bool skip_next_transition_wait);

  SoftwareFence set_mode_done_fence_{"PhysicalSetModeDoneFence"};

  Mutex mutex_;
  absl::flat_hash_map<int32_t, std::shared_ptr<SoftwareFence>> transition_fences_ ABSL_GUARDED_BY(mutex_);
  int32_t last_stream_on_id_ ABSL_GUARDED_BY(mutex_) = kNoStreamOn;
  bool skip_next_transition_wait_ ABSL_GUARDED_BY(mutex_) = false;
  std::shared_ptr<void> left_front_end_ ABSL_GUARDED_BY(mutex_);
  std::optional<CameraId> leaving_camera_ ABSL_GUARDED_BY(mutex_);
  absl::flat_hash_set<uint32_t> lost_wakes_ ABSL_GUARDED_BY(mutex_);  // they wait for a sibling that leaves
};

}  // namespace rezaz
