// Starts the cameras of the device and keeps what they share. Made by the library's entry point.
#pragma once

#include <memory>
#include <string>

#include "rezaz/api/properties/system_properties.h"
#include "rezaz/core/camera_provider_manager.h"
#include "rezaz/services/image_processing_hal/manager/image_processing_hal_manager.h"
#include "rezaz/services/intelligent_camera_hal/intelligent_camera_hal_manager.h"

namespace rezaz {

class DeviceContext;

class CameraProviderManagerImpl : public CameraProviderManager {
 public:
  // Starts every camera once. The two service managers may be null; without a device context one is built for the
  // device name. Null, with the reason logged, when start-up fails.
  static std::unique_ptr<CameraProviderManager> Create(
      const std::string& device_name, std::unique_ptr<SystemPropertyProxy> property_proxy,
      std::unique_ptr<ImageProcessingHalManager> image_processing_hal_manager,
      std::unique_ptr<IntelligentCameraHalManager> intelligent_camera_hal_manager,
      std::shared_ptr<DeviceContext> device_context);
};

}  // namespace rezaz
