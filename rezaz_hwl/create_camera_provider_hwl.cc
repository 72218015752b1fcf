// The function with which the framework starts the camera library.
#include <memory>
#include <string>

#include "platform/camera_framework/hwl_library.h"
#include "rezaz/core/provider_manager/camera_provider_manager_impl.h"
#include "rezaz_hwl/camera_provider_hwl_impl.h"

namespace rezaz {
namespace {

std::unique_ptr<CameraProviderManager> MakeProviderManager(const std::string& hardware_name) {
  return CameraProviderManagerImpl::Create(hardware_name, std::make_unique<SystemPropertyProxy>(),
                                           /*image_processing_hal_manager=*/nullptr,
                                           /*intelligent_camera_hal_manager=*/nullptr, /*device_context=*/nullptr);
}

}  // namespace
}  // namespace rezaz

rezaz::zch::CameraProviderHwl* CreateCameraProviderHwl() {
  return rezaz::CameraProviderHwlImpl::Create(rezaz::MakeProviderManager).release();
}
