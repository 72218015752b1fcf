// Hands one client the data that it asked for, as often as it asked.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string_view>
#include <vector>

#include "platform/android/services/intelligent_camera.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/intelligent_camera/intelligent_camera_controller.h"
#include "rezaz/thread/peer.h"

namespace rezaz {

// The data source serves all clients in turn, so it hands a client's records over without waiting for it. What comes
// while the client is busy or its period is not over waits, and is delivered with the next record after that, or with
// an error. A client that does not answer loses its session, as if it had died.
class IntelligentCameraCoordinatorSession : public IntelligentCameraListener {
 public:
  using Callback = aidl::com::vorivu::android::rezaz::intelligentcamerahal::IIntelligentCameraCallback;

  // Internal when the data source refuses.
  static StatusOr<std::shared_ptr<IntelligentCameraCoordinatorSession>> Create(
      const IntelligentCameraSessionParams& params, std::shared_ptr<IntelligentCameraController> controller,
      std::shared_ptr<Callback> callback, std::function<void()> end_callback);
  ~IntelligentCameraCoordinatorSession() override;

  void OnCameraData(const IntelligentCameraData& data) override;
  void OnError(IntelligentCameraError error) override;

 private:
  using CameraData = aidl::com::vorivu::android::rezaz::intelligentcamerahal::CameraData;

  IntelligentCameraCoordinatorSession(const IntelligentCameraSessionParams& params,
                                      std::shared_ptr<IntelligentCameraController> controller,
                                      std::shared_ptr<Callback> callback, std::function<void()> end_callback);
  CameraData Select(const IntelligentCameraData& data) const;
  void End();

  const std::shared_ptr<IntelligentCameraController> controller_;
  const std::shared_ptr<Callback> callback_;
  const bool wants_faces_;
  const bool wants_subjects_;
  const bool wants_auxiliary_;
  const Duration delivery_period_;
  int64_t session_id_ = 0;                                                                    // 0: none
  const std::shared_ptr<std::atomic<bool>> is_busy_ = std::make_shared<std::atomic<bool>>();  // with a batch
  // Shared with the batch that it is handed, so that a session that ends does not wait for it.
  const std::shared_ptr<Peer> client_ = std::make_shared<Peer>("subscriber");

  Mutex mutex_;
  std::function<void()> end_callback_ ABSL_GUARDED_BY(mutex_);  // empty once it has run
  std::vector<CameraData> pending_ ABSL_GUARDED_BY(mutex_);
  int64_t last_delivery_ns_ ABSL_GUARDED_BY(mutex_) = GetCurrentBootTimeNanos();
};

}  // namespace rezaz
