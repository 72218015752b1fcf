// Checks what a client of the intelligent-camera service asks for, and makes its session with the data source.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "platform/android/services/intelligent_camera.h"
#include "rezaz/api/status/status.h"
#include "rezaz/controllers/intelligent_camera/intelligent_camera_controller.h"

namespace rezaz {

class DeviceContext;
class IntelligentCameraCoordinatorSession;

// Thread-safe.
class IntelligentCameraCoordinator {
 public:
  // NotFound on a device without a data source.
  static StatusOr<std::shared_ptr<IntelligentCameraCoordinator>> Create(const DeviceContext& device_context);
  explicit IntelligentCameraCoordinator(std::shared_ptr<IntelligentCameraController> controller);

  // InvalidArgument for what no session offers. The end callback runs once, after the client has been told of an error,
  // on a thread of the data source.
  StatusOr<std::shared_ptr<IntelligentCameraCoordinatorSession>> CreateSession(
      const IntelligentCameraSessionParams& params,
      std::shared_ptr<aidl::com::vorivu::android::rezaz::intelligentcamerahal::IIntelligentCameraCallback> callback,
      std::function<void()> end_callback);

  int32_t GetActiveCameraSessionCount() { return controller_->GetActiveCameraSessionCount(); }

 private:
  const std::shared_ptr<IntelligentCameraController> controller_;
};

}  // namespace rezaz
