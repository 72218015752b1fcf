#include "rezaz/drivers/proxy_camera/proxy_camera_driver_impl.h"

#include <utility>

#include "platform/android/graphics.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/drivers/proxy_camera/proxy_camera_metadata_utils.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/utils/hardware_buffer_utils.h"

namespace rezaz {
namespace {

namespace hal = aidl::com::vorivu::orlex::camera::connectivity::hal::device;
using rezaz_api::CameraDeviceStatus;

constexpr auto kCameraOutput =
    static_cast<int64_t>(aidl::android::hardware::graphics::common::BufferUsage::CAMERA_OUTPUT);

Status CheckRemote(ProxyCameraId camera, std::string_view failure, const ndk::ScopedAStatus& status) {
  if (status.isOk()) return OkStatus();
  return InternalErrorBuilder() << "camera " << camera << ": " << failure << ", "
                                << (status.get() != nullptr ? status.getDescription() : "ScopedAStatus is null");
}

StatusOr<hal::CameraMetadata> MakeSessionParameter(Tag<int32_t> tag, const std::vector<int32_t>& values) {
  CameraMetadataImplementation metadata(1);
  RETURN_IF_ERROR(UpdateMetadata(tag, values, &metadata));
  ASSIGN_OR_RETURN(std::vector<uint8_t> bytes, SerializeMetadata(metadata));
  return hal::CameraMetadata{std::move(bytes)};
}

}  // namespace

ProxyCameraDriverImpl::~ProxyCameraDriverImpl() {
  std::vector<ProxyCameraId> cameras;
  {
    const MutexLock lock(mutex_);
    for (const auto& [id, camera] : open_cameras_) cameras.push_back(id);
  }
  for (const ProxyCameraId camera : cameras) Close(camera).IgnoreError();
}

StatusOr<std::shared_ptr<const CameraMetadata>> ProxyCameraDriverImpl::GetCameraCharacteristics(ProxyCameraId camera) {
  ASSIGN_OR_RETURN(const auto device, provider_->GetCameraDevice(camera));
  hal::CameraMetadata characteristics;
  RETURN_IF_ERROR(
      CheckRemote(camera, "unable to get camera characteristics", device->getCameraCharacteristics(&characteristics)));
  return DeserializeMetadata(characteristics.metadata);
}

Status ProxyCameraDriverImpl::SetOnDeviceStatusChangeCallback(DeviceStatusCallback callback) {
  if (!callback) return provider_->SetCallback(nullptr);
  return provider_->SetCallback(
      [weak_self = weak_from_this(), callback = std::move(callback)](ProxyCameraId camera, CameraDeviceStatus status) {
        if (const auto self = weak_self.lock(); self && status != CameraDeviceStatus::kPresent) {
          self->Flush(camera).IgnoreError();
        }
        callback(camera, status);
      });
}

Status ProxyCameraDriverImpl::Open(ProxyCameraId camera, std::weak_ptr<ProxyCameraContext> context) {
  ASSIGN_OR_RETURN(const auto device, provider_->GetCameraDevice(camera));
  const MutexLock lock(mutex_);
  if (open_cameras_.contains(camera)) {
    return FailedPreconditionErrorBuilder() << "proxy camera " << camera << " is already opened";
  }
  OpenCamera opened = {.session = nullptr,
                       .callback = ndk::SharedRefBase::make<ProxyCameraDeviceCallback>(std::move(context))};
  RETURN_IF_ERROR(CheckRemote(camera, "unable to open camera", device->open(opened.callback, &opened.session)));
  if (opened.session == nullptr) return InternalErrorBuilder() << "camera " << camera << ": opened without a session";
  open_cameras_.emplace(camera, std::move(opened));
  return OkStatus();
}

StatusOr<ProxyCameraDriverImpl::OpenCamera*> ProxyCameraDriverImpl::Find(ProxyCameraId camera) {
  const auto found = open_cameras_.find(camera);
  if (found != open_cameras_.end()) return &found->second;
  return InvalidArgumentErrorBuilder() << "proxy camera " << camera << " is not opened";
}

Status ProxyCameraDriverImpl::ConfigureStreams(ProxyCameraId camera, const ProxyStreamConfig& config) {
  const MutexLock lock(mutex_);
  ASSIGN_OR_RETURN(OpenCamera* const opened, Find(camera));
  const auto [width, height] = config.image_format.GetSize();
  hal::StreamConfiguration remote = {
      .streams = {{.id = static_cast<int32_t>(config.stream_id),
                   .width = width,
                   .height = height,
                   .format = static_cast<int32_t>(config.image_format.GetHalPixelFormat()),
                   .usage = kCameraOutput}}};
  ASSIGN_OR_RETURN(remote.sessionParams,
                   MakeSessionParameter(ANDROID_CONTROL_AE_TARGET_FPS_RANGE,
                                        {config.target_fps_range.min, config.target_fps_range.max}));
  std::vector<hal::HalStream> configured;
  RETURN_IF_ERROR(
      CheckRemote(camera, "unable to configure streams", opened->session->configureStreams(remote, &configured)));
  opened->stream_id = config.stream_id;
  return OkStatus();
}

Status ProxyCameraDriverImpl::ProcessCaptureRequest(ProxyCameraId camera, uint32_t frame_number, const Image& image,
                                                    const CameraMetadata& settings) {
  const MutexLock lock(mutex_);
  ASSIGN_OR_RETURN(const OpenCamera* const opened, Find(camera));
  if (!opened->stream_id) {
    return InvalidArgumentErrorBuilder() << "proxy camera " << camera << " does not have streams configured";
  }
  hal::StreamBuffer output = {.streamId = static_cast<int32_t>(*opened->stream_id)};
  ASSIGN_OR_RETURN(output.buffer, WrapImageInHardwareBuffer(image));
  output.bufferId = ++last_buffer_id_;

  std::vector<hal::CaptureRequest> requests(1);
  requests[0].frameNumber = static_cast<int32_t>(frame_number);
  ASSIGN_OR_RETURN(requests[0].settings.metadata, SerializeMetadata(settings));
  requests[0].outputBuffers.push_back(std::move(output));
  int32_t processed = 0;
  return CheckRemote(camera, "unable to process capture requests",
                     opened->session->processCaptureRequest(requests, &processed));
}

Status ProxyCameraDriverImpl::Flush(ProxyCameraId camera) {
  const MutexLock lock(mutex_);
  ASSIGN_OR_RETURN(const OpenCamera* const opened, Find(camera));
  return CheckRemote(camera, "unable to flush", opened->session->flush());
}

Status ProxyCameraDriverImpl::Close(ProxyCameraId camera) {
  const MutexLock lock(mutex_);
  ASSIGN_OR_RETURN(const OpenCamera* const opened, Find(camera));
  const Status status = CheckRemote(camera, "unable to close camera", opened->session->close());
  open_cameras_.erase(camera);
  return status;
}

// The remote side learns it from a session without streams.
Status ProxyCameraDriverImpl::NotifyFailureReason(ProxyCameraId camera, ProxyFailureReason reason) {
  RETURN_IF_ERROR(Open(camera, {})) << "Failed to open proxy camera to notify failure reason";
  const Status sent = SendFailureReason(camera, reason);
  if (const Status closed = Close(camera); !closed.ok()) LOG(ERROR) << closed;
  return sent;
}

Status ProxyCameraDriverImpl::SendFailureReason(ProxyCameraId camera, ProxyFailureReason reason) {
  const MutexLock lock(mutex_);
  ASSIGN_OR_RETURN(const OpenCamera* const opened, Find(camera));
  hal::StreamConfiguration remote;
  ASSIGN_OR_RETURN(remote.sessionParams,
                   MakeSessionParameter(rezaz_vendor_tags::kProxyFailureReason, {EnumToValue(reason)}));
  std::vector<hal::HalStream> configured;
  return CheckRemote(camera, "unable to notify status via configure streams",
                     opened->session->configureStreams(remote, &configured));
}

}  // namespace rezaz
