/*
 * Drives the cameras of a remote service without letting a slow one hold up its callers. Open
 * registers a RemoteSession under mutex_, and the lambdas that call the remote side for it run
 * through provider_->process() and share it. Opening and configuring both go through Prepare,
 * which does the steps still outstanding, while requests and flushes first pass CheckReady and are
 * turned away if a preparation is under way or was refused. A camera has to be opened and then
 * configured before it takes a request. mutex_ guards the two maps and is released before a remote
 * call is made.
 */
#include "rezaz/drivers/proxy_camera/proxy_camera_driver_impl.h"

#include <utility>

#include "platform/android/graphics.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/thread/common_lock_scope.h"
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

// The caller may hold a lock that other cameras need, and a remote camera may have to be started first.
constexpr Duration kPatience = Milliseconds(500);
// Longer than kPatience, since opening, configuring and closing may go on after the caller has
// stopped waiting for them.
constexpr Duration kSlowestStep = Seconds(5);
constexpr Duration kRetryPeriod = Seconds(1);

Status NotOpenError(ProxyCameraId camera) {
  return InvalidArgumentErrorBuilder() << "proxy camera " << camera << " is not opened";
}

Status CheckRemote(ProxyCameraId camera, std::string_view failure, const ndk::ScopedAStatus& status) {
  if (status.isOk()) return OkStatus();
  return InternalErrorBuilder() << "camera " << camera << ": " << failure << ", "
                                << (status.get() != nullptr ? status.getDescription() : "ScopedAStatus is null");
}

// The values become one entry of the tag: a frame rate range of {15, 30} is a single entry with
// two numbers, so room for one entry is enough.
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
  // Close takes mutex_ itself and removes the camera from the map, so it can't be called from the
  // loop above.
  for (const ProxyCameraId camera : cameras) Close(camera).IgnoreError();
}

StatusOr<std::shared_ptr<const CameraMetadata>> ProxyCameraDriverImpl::GetCameraCharacteristics(ProxyCameraId camera) {
  ASSIGN_OR_RETURN(KnownCamera known, GetCamera(camera));
  return std::move(known.characteristics);
}

StatusOr<ProxyCameraDriverImpl::KnownCamera> ProxyCameraDriverImpl::AskAboutCamera(ProxyCameraId camera) {
  ASSIGN_OR_RETURN(const auto device, provider_->GetCameraDevice(camera));
  // The lambda has its own copies of the id and the device and returns the bytes instead of
  // writing to a local variable here, so nothing dangles if it runs on after Ask has returned.
  ASSIGN_OR_RETURN(const std::vector<uint8_t> bytes,
                   provider_->process().Ask([camera, device]() -> StatusOr<std::vector<uint8_t>> {
                     hal::CameraMetadata characteristics;
                     RETURN_IF_ERROR(CheckRemote(camera, "unable to get camera characteristics",
                                                 device->getCameraCharacteristics(&characteristics)));
                     return std::move(characteristics.metadata);
                   }));
  ASSIGN_OR_RETURN(auto characteristics, DeserializeMetadata(bytes));
  return KnownCamera{device, std::move(characteristics)};
}

StatusOr<ProxyCameraDriverImpl::KnownCamera> ProxyCameraDriverImpl::GetCamera(ProxyCameraId camera) {
  if (CommonLockScope::IsMarked()) {
    const MutexLock lock(mutex_);
    if (const auto known = known_cameras_.find(camera); known != known_cameras_.end()) return known->second;
    return UnavailableErrorBuilder() << "proxy camera " << camera << " has not told what it is";
  }
  StatusOr<KnownCamera> answer = AskAboutCamera(camera);
  const MutexLock lock(mutex_);
  if (answer.ok()) {
    known_cameras_.insert_or_assign(camera, *answer);
  } else {
    // A camera that no longer answers must not be opened by what it said before: under the common
    // lock, GetCamera now reports it as unavailable.
    known_cameras_.erase(camera);
  }
  return answer;
}

Status ProxyCameraDriverImpl::SetOnDeviceStatusChangeCallback(DeviceStatusCallback callback) {
  if (!callback) return provider_->SetCallback(nullptr);
  // provider_ belongs to the driver and is given this callback, so a strong pointer in it could
  // keep the driver alive through its own member. Once the driver has gone, the flush is left out
  // but the caller's callback is still called.
  return provider_->SetCallback(
      [weak_self = weak_from_this(), callback = std::move(callback)](ProxyCameraId camera, CameraDeviceStatus status) {
        if (const auto self = weak_self.lock(); self && status != CameraDeviceStatus::kPresent) {
          self->OnCameraGone(camera);
        }
        callback(camera, status);
      });
}

// Whoever waits for a picture learns at once that none will come.
void ProxyCameraDriverImpl::OnCameraGone(ProxyCameraId camera) {
  // Made a strong pointer under mutex_ but used after its release, because Flush looks the camera
  // up under the same mutex.
  std::shared_ptr<ProxyCameraContext> context;
  {
    const MutexLock lock(mutex_);
    const auto found = open_cameras_.find(camera);
    if (found != open_cameras_.end()) context = found->second.context.lock();
  }
  (context != nullptr ? context->Flush() : Flush(camera)).IgnoreError();
}

Status ProxyCameraDriverImpl::Open(ProxyCameraId camera, std::weak_ptr<ProxyCameraContext> context) {
  std::shared_ptr<ICameraDevice> device;
  if (CommonLockScope::IsMarked()) {
    ASSIGN_OR_RETURN(const KnownCamera known, GetCamera(camera));
    device = known.device;
  } else {
    ASSIGN_OR_RETURN(device, provider_->GetCameraDevice(camera));
  }
  const std::shared_ptr<RemoteSession> remote(
      new RemoteSession{.camera = camera, .device = std::move(device), .context = context});
  {
    // Registered before the remote side is asked to open, so a second Open fails here without
    // disturbing the first session.
    const MutexLock lock(mutex_);
    if (!open_cameras_.try_emplace(camera, OpenCamera{remote, std::move(context)}).second) {
      return FailedPreconditionErrorBuilder() << "proxy camera " << camera << " is already opened";
    }
  }
  const Status status = Prepare(remote, std::nullopt, kPatience);
  if (!status.ok()) Close(camera).IgnoreError();  // also what it may still open
  return status;
}

Status ProxyCameraDriverImpl::Prepare(const std::shared_ptr<RemoteSession>& remote, std::optional<Streams> streams,
                                      Duration patience) const {
  // Raised before the call is handed over, so that requests are turned away from here on. It is a
  // count because preparations can overlap: Open followed by ConfigureStreams on a slow camera
  // makes it 2, and the camera is not ready until both have run.
  ++remote->steps_left;
  remote->asked_at_ns = GetCurrentBootTimeNanos();
  const auto prepare = [remote, streams = std::move(streams)] {
    // Without new streams, those that an earlier preparation failed to configure stay in place and
    // are tried again below.
    if (streams) remote->missing_streams = streams;
    Status status = OpenRemote(*remote);
    if (status.ok()) status = ConfigureRemote(*remote);
    remote->outcome = status;
    // Stored before steps_left drops. CheckReady reads the two in the opposite order, so once it
    // sees zero it also sees this result.
    remote->has_refused = !status.ok();
    --remote->steps_left;
    return status;
  };
  const Status status = provider_->process().Tell(prepare, patience, kSlowestStep);
  // Where other cameras wait, one that hangs must not fail them: it prepares when it comes to, and AwaitReady reports
  // it.
  return CommonLockScope::IsMarked() ? OkStatus() : status;
}

// Does nothing if an earlier preparation has opened the camera, so Prepare can be repeated.
Status ProxyCameraDriverImpl::OpenRemote(RemoteSession& remote) {
  if (remote.session != nullptr) return OkStatus();
  const auto callback = ndk::SharedRefBase::make<ProxyCameraDeviceCallback>(remote.context);
  RETURN_IF_ERROR(CheckRemote(remote.camera, "unable to open camera", remote.device->open(callback, &remote.session)));
  if (remote.session != nullptr) return OkStatus();
  return InternalErrorBuilder() << "camera " << remote.camera << ": opened without a session";
}

Status ProxyCameraDriverImpl::ConfigureRemote(RemoteSession& remote) {
  if (!remote.missing_streams) return OkStatus();
  std::vector<hal::HalStream> configured;
  // failure is a view that may be read after the method that passed it has returned, so it has to
  // name a string literal.
  const auto& [configuration, failure] = *remote.missing_streams;
  RETURN_IF_ERROR(CheckRemote(remote.camera, failure, remote.session->configureStreams(configuration, &configured)));
  // Dropped once the remote side has accepted them; after an error they stay for the next
  // preparation.
  remote.missing_streams.reset();
  return OkStatus();
}

// Returns a copy that can be used without mutex_. Its stream_id is a snapshot, while the
// RemoteSession is shared with the map and with calls under way.
StatusOr<ProxyCameraDriverImpl::OpenCamera> ProxyCameraDriverImpl::Find(ProxyCameraId camera) {
  const MutexLock lock(mutex_);
  const auto found = open_cameras_.find(camera);
  if (found == open_cameras_.end()) return NotOpenError(camera);
  return found->second;
}

// Nobody waits for one that is slow.
Status ProxyCameraDriverImpl::CheckReady(const RemoteSession& remote) const {
  if (remote.steps_left == 0 && !remote.has_refused) return OkStatus();
  RETURN_IF_ERROR(provider_->process().Check());
  return UnavailableErrorBuilder() << "proxy camera " << remote.camera << " is not ready yet";
}

Status ProxyCameraDriverImpl::ConfigureStreams(ProxyCameraId camera, const ProxyStreamConfig& config) {
  ASSIGN_OR_RETURN(const OpenCamera opened, Find(camera));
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
  RETURN_IF_ERROR(Prepare(opened.remote, Streams{std::move(remote), "unable to configure streams"}, kPatience));
  // opened is a copy, so the id has to be stored in the map itself, from which the camera may have
  // been closed meanwhile.
  const MutexLock lock(mutex_);
  const auto found = open_cameras_.find(camera);
  if (found != open_cameras_.end()) found->second.stream_id = config.stream_id;
  return OkStatus();
}

Status ProxyCameraDriverImpl::AwaitReady(ProxyCameraId camera) {
  Peer& process = provider_->process();
  const StatusOr<OpenCamera> opened = Find(camera);
  if (!opened.ok()) {  // the session does without it, and has at most told it why
    // The empty call waits its turn behind earlier ones, such as the Close that ends
    // NotifyFailureReason.
    process.Ask([] { return OkStatus(); }, kPatience).IgnoreError();
    return OkStatus();
  }
  // Reads outcome on the thread that writes it, after the preparations asked for earlier, so this
  // is the result of the latest.
  const Status outcome = process.Ask([remote = opened->remote] { return remote->outcome; }, kPatience);
  return outcome.code() == StatusCode::kUnavailable ? process.Check() : outcome;  // a slow one may still open
}

Status ProxyCameraDriverImpl::ProcessCaptureRequest(ProxyCameraId camera, uint32_t frame_number, const Image& image,
                                                    const CameraMetadata& settings) {
  ASSIGN_OR_RETURN(const OpenCamera opened, Find(camera));
  if (!opened.stream_id) {
    return InvalidArgumentErrorBuilder() << "proxy camera " << camera << " does not have streams configured";
  }
  if (const Status ready = CheckReady(*opened.remote); !ready.ok()) {
    const Duration waited = Nanoseconds(GetCurrentBootTimeNanos() - opened.remote->asked_at_ns);
    // Requests are what triggers another attempt. If the latest one began at 0 s and was refused,
    // a request at 0.4 s is just turned away, and one at 1.2 s starts the next, which raises
    // steps_left and so keeps later requests from starting more. The request itself fails either
    // way.
    if (opened.remote->steps_left == 0 && waited >= kRetryPeriod) {
      Prepare(opened.remote, std::nullopt, /*patience=*/ZeroDuration()).IgnoreError();
    }
    return ready;
  }
  hal::StreamBuffer output = {.streamId = static_cast<int32_t>(*opened.stream_id), .bufferId = ++last_buffer_id_};
  ASSIGN_OR_RETURN(output.buffer, WrapImageInHardwareBuffer(image));

  // Shared with the lambda, which may run after this method has stopped waiting. Copying the
  // lambda copies neither the request nor its buffer.
  const auto requests = std::make_shared<std::vector<hal::CaptureRequest>>(1);
  hal::CaptureRequest& request = requests->front();
  request.frameNumber = static_cast<int32_t>(frame_number);
  ASSIGN_OR_RETURN(request.settings.metadata, SerializeMetadata(settings));
  request.outputBuffers.push_back(std::move(output));
  return provider_->process().Ask([remote = opened.remote, requests] {
    // Close may have taken the session away since CheckReady.
    if (remote->session == nullptr) return NotOpenError(remote->camera);
    int32_t processed = 0;
    return CheckRemote(remote->camera, "unable to process capture requests",
                       remote->session->processCaptureRequest(*requests, &processed));
  });
}

Status ProxyCameraDriverImpl::Flush(ProxyCameraId camera) {
  ASSIGN_OR_RETURN(const OpenCamera opened, Find(camera));
  RETURN_IF_ERROR(CheckReady(*opened.remote));
  return provider_->process().Ask([remote = opened.remote] {
    if (remote->session == nullptr) return NotOpenError(remote->camera);
    return CheckRemote(remote->camera, "unable to flush", remote->session->flush());
  });
}

Status ProxyCameraDriverImpl::Close(ProxyCameraId camera) {
  std::shared_ptr<RemoteSession> remote;
  {
    const MutexLock lock(mutex_);
    // Taken out of the map first, so the camera can be opened again at once, with a RemoteSession
    // of its own, while this one is still closing.
    if (auto closed = open_cameras_.extract(camera)) remote = std::move(closed.mapped().remote);
  }
  if (remote == nullptr) return NotOpenError(camera);
  const auto close = [remote] {
    // Cleared before closing and even if that fails, so calls that come after this one find no
    // session.
    const auto session = std::exchange(remote->session, nullptr);
    if (session == nullptr) return OkStatus();  // it did not open
    return CheckRemote(remote->camera, "unable to close camera", session->close());
  };
  return provider_->process().Tell(close, kPatience, kSlowestStep);
}

// The remote side learns it from a session without streams.
Status ProxyCameraDriverImpl::NotifyFailureReason(ProxyCameraId camera, ProxyFailureReason reason) {
  // Fails if the camera is already open, so a running session is neither reconfigured nor closed
  // by what follows.
  RETURN_IF_ERROR(Open(camera, {})) << "Failed to open proxy camera to notify failure reason";
  const Status sent = SendFailureReason(camera, reason);
  if (const Status closed = Close(camera); !closed.ok()) LOG(ERROR) << closed;
  return sent;
}

Status ProxyCameraDriverImpl::SendFailureReason(ProxyCameraId camera, ProxyFailureReason reason) {
  ASSIGN_OR_RETURN(const OpenCamera opened, Find(camera));
  hal::StreamConfiguration remote;
  ASSIGN_OR_RETURN(remote.sessionParams,
                   MakeSessionParameter(rezaz_vendor_tags::kProxyFailureReason, {EnumToValue(reason)}));
  return Prepare(opened.remote, Streams{std::move(remote), "unable to notify status via configure streams"}, kPatience);
}

}  // namespace rezaz
