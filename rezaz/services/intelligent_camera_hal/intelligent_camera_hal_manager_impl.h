#pragma once

#include "rezaz/services/intelligent_camera_hal/intelligent_camera_hal_manager.h"

namespace rezaz {

class IntelligentCameraHalManagerImpl : public IntelligentCameraHalManager {
 public:
  // Registers the service for as long as the process lives. NotFound on a device without a data source.
  Status Start(std::shared_ptr<DeviceContext> device_context) override;
  bool IsDeclared() const override;
};

}  // namespace rezaz
