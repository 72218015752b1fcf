#include "rezaz/services/intelligent_camera_hal/intelligent_camera_hal_manager_impl.h"

#include <string>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/services/intelligent_camera_hal/intelligent_camera_hal.h"

namespace rezaz {
namespace {

std::string InstanceName() { return std::string(IntelligentCameraHal::descriptor) + "/default"; }

}  // namespace

bool IntelligentCameraHalManagerImpl::IsDeclared() const { return AServiceManager_isDeclared(InstanceName().c_str()); }

Status IntelligentCameraHalManagerImpl::Start(std::shared_ptr<DeviceContext> device_context) {
  if (device_context == nullptr) return InvalidArgumentError("device_context cannot be null");
  const std::string instance = InstanceName();
  if (!IsDeclared()) {
    LOG(INFO) << instance << " is not declared; no need to start.";
    return OkStatus();
  }
  ASSIGN_OR_RETURN(auto coordinator, IntelligentCameraCoordinator::Create(*device_context));
  const auto service = ndk::SharedRefBase::make<IntelligentCameraHal>(std::move(coordinator));
  if (AServiceManager_addService(service->asBinder().get(), instance.c_str()) != EX_NONE) {
    return UnknownError("Failed to register IntelligentCameraHal");
  }
  LOG(INFO) << "Registered " << instance;
  return OkStatus();
}

}  // namespace rezaz
