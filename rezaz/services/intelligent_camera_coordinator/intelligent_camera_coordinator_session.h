// Hands one client the data that it asked for, as often as it asked.
#pragma once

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

// The client is called without a lock while the data source waits, but not for long: one that does not answer loses its
// session, as if it had died. What waits is delivered with the next record that comes after the period, or with an
// error.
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
  // False for a client that does not answer; any other failure is logged as `failure`.
  bool Call(std::function<ndk::ScopedAStatus(Callback&)> call, std::string_view failure);
  void End();

  const std::shared_ptr<IntelligentCameraController> controller_;
  const std::shared_ptr<Callback> callback_;
  const bool wants_faces_;
  const bool wants_subjects_;
  const bool wants_auxiliary_;
  const Duration delivery_period_;
  int64_t session_id_ = 0;  // 0: none
  Peer client_{"subscriber"};

  Mutex mutex_;
  std::function<void()> end_callback_ ABSL_GUARDED_BY(mutex_);  // empty once it has run
  std::vector<CameraData> pending_ ABSL_GUARDED_BY(mutex_);
  int64_t last_delivery_ns_ ABSL_GUARDED_BY(mutex_) = GetCurrentBootTimeNanos();
};

}  // namespace rezaz
