#include "rezaz/drivers/proxy_camera/proxy_camera_provider.h"

#include <optional>
#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {
namespace {

using rezaz_api::CameraDeviceStatus;

constexpr int32_t kRemoteStatusPresent = 1;  // all others: absent

std::optional<ProxyCameraId> ParseId(const std::string& text) {
  ProxyCameraId id = 0;
  return SimpleAtoi(text, &id) ? std::optional(id) : std::nullopt;
}

class StatusListener : public ProxyCameraProvider::ICameraProviderCallback {
 public:
  explicit StatusListener(DeviceStatusCallback callback) : callback_(std::move(callback)) {}

  ndk::ScopedAStatus cameraDeviceStatusChange(const std::string& camera, int32_t status) override {
    const std::optional<ProxyCameraId> id = ParseId(camera);
    if (!id) {
      return ndk::ScopedAStatus::fromExceptionCodeWithMessage(EX_ILLEGAL_ARGUMENT,
                                                              "Unable to convert camera ID to ProxyCameraId");
    }
    callback_(*id, status == kRemoteStatusPresent ? CameraDeviceStatus::kPresent : CameraDeviceStatus::kNotPresent);
    return ndk::ScopedAStatus::ok();
  }

 private:
  const DeviceStatusCallback callback_;
};

}  // namespace

ProxyCameraProvider::ProxyCameraProvider(std::shared_ptr<ICameraProvider> provider, Peer& process)
    : provider_(std::move(provider)), process_(process) {
  CHECK(provider_ != nullptr);
}

ProxyCameraProvider::~ProxyCameraProvider() {
  if (!callback_) return;
  absl::flat_hash_set<ProxyCameraId> ids;
  {
    const MutexLock lock(known_cameras_->mutex);
    ids.swap(known_cameras_->ids);
  }
  for (const ProxyCameraId id : ids) callback_(id, CameraDeviceStatus::kNotPresent);
}

StatusOr<std::vector<ProxyCameraId>> ProxyCameraProvider::GetProxyCameraIds() {
  ASSIGN_OR_RETURN(const std::vector<std::string> texts,
                   process_.Ask([provider = provider_]() -> StatusOr<std::vector<std::string>> {
                     std::vector<std::string> texts;
                     if (const ndk::ScopedAStatus status = provider->getCameraIdList(&texts); !status.isOk()) {
                       return InternalError(status.getDescription());
                     }
                     return texts;
                   }));
  std::vector<ProxyCameraId> ids;
  for (const std::string& text : texts) {
    const std::optional<ProxyCameraId> id = ParseId(text);
    if (!id) return InternalErrorBuilder() << "Unable to convert camera ID " << text << " to ProxyCameraId";
    ids.push_back(*id);
  }
  const MutexLock lock(known_cameras_->mutex);
  known_cameras_->ids = {ids.begin(), ids.end()};
  return ids;
}

StatusOr<std::shared_ptr<ProxyCameraProvider::ICameraDevice>> ProxyCameraProvider::GetCameraDevice(
    ProxyCameraId camera) {
  return process_.Ask([provider = provider_, camera]() -> StatusOr<std::shared_ptr<ICameraDevice>> {
    std::shared_ptr<ICameraDevice> device;
    const ndk::ScopedAStatus status = provider->getCameraDevice(std::to_string(camera), &device);
    if (status.isOk() && device != nullptr) return device;
    return InternalErrorBuilder() << "Unable to get ICameraDevice for proxy camera " << camera << " : "
                                  << status.getDescription();
  });
}

Status ProxyCameraProvider::SetCallback(DeviceStatusCallback callback) {
  if (!callback) return OkStatus();
  auto listener = ndk::SharedRefBase::make<StatusListener>(
      [weak_known = std::weak_ptr(known_cameras_), callback](ProxyCameraId id, CameraDeviceStatus status) {
        const auto known = weak_known.lock();
        if (known == nullptr) return;  // its cameras were reported as gone
        {
          const MutexLock lock(known->mutex);
          known->ids.insert(id);
        }
        callback(id, status);
      });
  RETURN_IF_ERROR(process_.Ask([provider = provider_, listener]() -> Status {
    const ndk::ScopedAStatus status = provider->setCallback(listener);
    if (status.isOk()) return OkStatus();
    return InternalErrorBuilder() << "Unable to set ICameraProvider callback: " << status.getDescription();
  }));
  provider_callback_ = std::move(listener);
  callback_ = std::move(callback);
  return OkStatus();
}

}  // namespace rezaz
