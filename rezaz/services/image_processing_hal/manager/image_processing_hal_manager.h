// Lets the provider manager offer the image-processing service to other processes.
#pragma once

#include <memory>

#include "rezaz/api/status/status.h"

namespace rezaz {

class DeviceContext;

class ImageProcessingHalManager {
 public:
  virtual ~ImageProcessingHalManager() = default;

  // Once, at start-up.
  virtual Status Start(std::shared_ptr<DeviceContext> device_context) = 0;
};

}  // namespace rezaz
