// Sends each session of the intelligent-camera service a numbered record 30 times a second, for as long as one camera
// is open. When the last one closes, or a second one opens, the sessions end with the error that says so.
#pragma once

#include <memory>
#include <string>
#include <thread>

#include "rezaz/api/controllers/capture_session_observer.h"
#include "rezaz/controllers/intelligent_camera/intelligent_camera_controller.h"

namespace rezaz::bench {

class BenchIntelligentCamera : public IntelligentCameraController, public CaptureSessionObserver {
 public:
  BenchIntelligentCamera();
  ~BenchIntelligentCamera() override;

  std::string GetName() const override { return "BenchIntelligentCamera"; }

  int32_t GetActiveCameraSessionCount() override;
  int64_t CreateSession(const IntelligentCameraSessionParams& params,
                        std::weak_ptr<IntelligentCameraListener> listener) override;
  Status EndSession(int64_t session_id) override;

  void NotifyCaptureSessionOpen(const CameraId& camera, uint64_t device_state) override;
  void NotifyCaptureSessionClose(const CameraId& camera) override;

 private:
  class Feed;

  const std::shared_ptr<Feed> feed_;  // shared with the thread, which may drop the last session and with it this object
  std::thread thread_;
};

}  // namespace rezaz::bench
