// The function with which the framework starts the camera library.
#include <memory>
#include <string>

#include "platform/camera_framework/hwl_library.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/core/provider_manager/camera_provider_manager_impl.h"
#include "rezaz/services/image_processing_hal/manager/real_image_processing_hal_manager.h"
#include "rezaz/services/intelligent_camera_hal/intelligent_camera_hal_manager_impl.h"
#include "rezaz_hwl/camera_provider_hwl_impl.h"

namespace rezaz {
namespace {

constexpr Property<bool> kIntelligentCamera{"vendor.camera.debug.enable_intelligent_camera_hal", false,
                                            "offers other processes what the running camera sees"};

// Handed to CameraProviderHwlImpl::Create as a factory, which is why the hardware name is a
// parameter. With the property at its default of false the intelligent camera manager is null and
// the rest is made as usual.
std::unique_ptr<CameraProviderManager> MakeProviderManager(const std::string& hardware_name) {
  return CameraProviderManagerImpl::Create(
      hardware_name, std::make_unique<SystemPropertyProxy>(), std::make_unique<RealImageProcessingHalManager>(),
      kIntelligentCamera.Get() ? std::make_unique<IntelligentCameraHalManagerImpl>() : nullptr,
      /*device_context=*/nullptr);
}

}  // namespace
}  // namespace rezaz

// release() passes ownership to the caller, who has to delete the provider. An empty pointer from
// Create comes out as nullptr.
rezaz::zch::CameraProviderHwl* CreateCameraProviderHwl() {
  return rezaz::CameraProviderHwlImpl::Create(rezaz::MakeProviderManager).release();
}
