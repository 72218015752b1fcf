// What a remote camera calls with its results. It passes them to the session's context, as long as that lives.
#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "platform/android/services/camera_connectivity.h"
#include "rezaz/drivers/proxy_camera/proxy_camera_context.h"

namespace rezaz {

class ProxyCameraDeviceCallback
    : public aidl::com::vorivu::orlex::camera::connectivity::hal::device::BnCameraDeviceCallback {
 public:
  using NotifyMsg = aidl::com::vorivu::orlex::camera::connectivity::hal::device::NotifyMsg;
  using CaptureResult = aidl::com::vorivu::orlex::camera::connectivity::hal::device::CaptureResult;

  explicit ProxyCameraDeviceCallback(std::weak_ptr<ProxyCameraContext> context) : context_(std::move(context)) {}

  // Both always answer OK: the remote side could do nothing about a fault on this one.
  ndk::ScopedAStatus notify(const std::vector<NotifyMsg>& messages) override;
  ndk::ScopedAStatus processCaptureResult(const std::vector<CaptureResult>& results) override;

 private:
  std::shared_ptr<ProxyCameraContext> GetContext() const;

  const std::weak_ptr<ProxyCameraContext> context_;
};

}  // namespace rezaz
