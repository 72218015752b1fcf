// Lets the provider manager offer the intelligent-camera service to other processes.
#pragma once

#include <memory>

#include "rezaz/api/status/status.h"

namespace rezaz {

class DeviceContext;

class IntelligentCameraHalManager {
 public:
  virtual ~IntelligentCameraHalManager() = default;

  // Once, at start-up.
  virtual Status Start(std::shared_ptr<DeviceContext> device_context) = 0;
  // Whether the device's manifest names the service.
  virtual bool IsDeclared() const = 0;
};

}  // namespace rezaz
