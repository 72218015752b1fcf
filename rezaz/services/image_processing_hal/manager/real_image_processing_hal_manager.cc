/*
 * Starts the image-processing service where the device declares it: makes a coordinator from the
 * device context, wraps it in the service and registers that under the default instance name.
 */
#include "rezaz/services/image_processing_hal/manager/real_image_processing_hal_manager.h"

#include <string>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/services/image_processing_hal/image_processing_hal.h"

namespace rezaz {

Status RealImageProcessingHalManager::Start(std::shared_ptr<DeviceContext> device_context) {
  const std::string instance = std::string(ImageProcessingHal::descriptor) + "/default";
  // Not an error, so start-up goes on; the device context stays untouched.
  if (!AServiceManager_isDeclared(instance.c_str())) {
    LOG(INFO) << instance << " VINTF is not declared; no need to start.";
    return OkStatus();
  }
  LOG(INFO) << "Starting " << instance;
  ASSIGN_OR_RETURN(auto coordinator, ImageProcessingCoordinator::Create(*device_context));
  const auto service = ndk::SharedRefBase::make<ImageProcessingHal>(std::move(coordinator));
  // Registration takes its own reference, so the local pointer may end with this method.
  if (AServiceManager_addService(service->asBinder().get(), instance.c_str()) != EX_NONE) {
    return FailedPreconditionError("failed to add " + instance);
  }
  return OkStatus();
}

}  // namespace rezaz
