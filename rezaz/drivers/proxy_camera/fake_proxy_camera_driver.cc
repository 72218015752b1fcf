#include "rezaz/drivers/proxy_camera/fake_proxy_camera_driver.h"

#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/memory/fill_image_with_black.h"
#include "rezaz/metadata/camera_characteristics_utils.h"

namespace rezaz {
namespace {

constexpr Duration kCaptureTime = Milliseconds(30);

Status CheckCameraId(ProxyCameraId camera) {
  if (camera == FakeProxyCameraDriver::kCameraId) return OkStatus();
  return InvalidArgumentErrorBuilder() << "Invalid CameraId provided(" << camera << ")!";
}

}  // namespace

StatusOr<std::shared_ptr<FakeProxyCameraDriver>> FakeProxyCameraDriver::Make(
    const CameraCharacteristics& characteristics) {
  ASSIGN_OR_RETURN(auto metadata, BuildStaticCameraMetadata(characteristics));
  return std::make_shared<FakeProxyCameraDriver>(std::move(metadata));
}

FakeProxyCameraDriver::FakeProxyCameraDriver(std::shared_ptr<const CameraMetadata> characteristics)
    : characteristics_(std::move(characteristics)) {}

StatusOr<std::shared_ptr<const CameraMetadata>> FakeProxyCameraDriver::GetCameraCharacteristics(ProxyCameraId camera) {
  if (camera == kCameraId) return characteristics_;
  return InvalidArgumentErrorBuilder() << "Couldn't find CameraCharacteristics for camera id(" << camera << ")!";
}

Status FakeProxyCameraDriver::SetOnDeviceStatusChangeCallback(DeviceStatusCallback callback) {
  if (callback) callback(kCameraId, rezaz_api::CameraDeviceStatus::kPresent);
  return OkStatus();
}

Status FakeProxyCameraDriver::Open(ProxyCameraId camera, std::weak_ptr<ProxyCameraContext> context) {
  RETURN_IF_ERROR(CheckCameraId(camera));
  const MutexLock lock(mutex_);
  contexts_.try_emplace(camera, std::move(context));
  return OkStatus();
}

Status FakeProxyCameraDriver::ConfigureStreams(ProxyCameraId camera, const ProxyStreamConfig& config) {
  const MutexLock lock(mutex_);
  stream_configs_.insert_or_assign(camera, config);
  return OkStatus();
}

Status FakeProxyCameraDriver::ProcessCaptureRequest(ProxyCameraId camera, uint32_t frame_number, const Image& image,
                                                    const CameraMetadata&) {
  std::weak_ptr<ProxyCameraContext> receiver;
  {
    const MutexLock lock(mutex_);
    if (!stream_configs_.contains(camera)) {
      return FailedPreconditionErrorBuilder() << "No streams configured for camera " << camera;
    }
    if (const auto found = contexts_.find(camera); found != contexts_.end()) receiver = found->second;
  }
  if (image.GetHalPixelFormat() != HalPixelFormat::BLOB) RETURN_IF_ERROR(FillImageWithBlack(image));
  SleepFor(kCaptureTime);
  const auto context = receiver.lock();
  return context != nullptr ? context->HandleCaptureResult(frame_number, nullptr, image.GetNumBuffers()) : OkStatus();
}

Status FakeProxyCameraDriver::Close(ProxyCameraId camera) {
  RETURN_IF_ERROR(CheckCameraId(camera));
  const MutexLock lock(mutex_);
  stream_configs_.erase(camera);
  contexts_.erase(camera);
  return OkStatus();
}

}  // namespace rezaz
