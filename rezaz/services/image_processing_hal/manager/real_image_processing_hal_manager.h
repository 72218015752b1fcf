#pragma once

#include "rezaz/services/image_processing_hal/manager/image_processing_hal_manager.h"

namespace rezaz {

class RealImageProcessingHalManager : public ImageProcessingHalManager {
 public:
  // Registers the service for as long as the process lives, if the device declares it.
  Status Start(std::shared_ptr<DeviceContext> device_context) override;
};

}  // namespace rezaz
