/*
 * Runs one open camera for its caller. A request passes through `Prepare`, which checks its
 * metadata, maps its zoom and attaches pool buffers, and goes on to the capture session; answers
 * return through `OnResult`, which maps them back and hands them to the caller. Requests and
 * flushes hold `mutex_` shared and configuring holds it exclusively, so the capture session cannot
 * be replaced under a call. The result path takes only `profile_mutex_`. Teardown keeps one order:
 * the capture session, the library's hold on the buffers, then the buffers.
 */
#include "platform/camera_framework/camera_session.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <utility>

#include "platform/android/log.h"
#include "platform/android/metadata/camera_metadata_tags.h"
#include "platform/camera_framework/hal_utils.h"

namespace android::vorivu_camera_hal {
namespace {

// Given to each `Take` separately, so a request for three streams can wait this long three times
// in a row.
constexpr std::chrono::seconds kBufferTimeout(1);

// An empty list of input metadata passes, as `all_of` is true for no elements.
bool HasSoundMetadata(const CaptureRequest& request) {
  return AreSettingsSound(request.settings.get(), request.physical_camera_settings) &&
         std::ranges::all_of(request.input_buffer_metadata,
                             [](const auto& metadata) { return IsAbsentOrSound(metadata.get()); });
}

}  // namespace

std::unique_ptr<CameraSession> CameraSession::Open(CameraDeviceHwl* device, CaptureSessionFactory* capture_sessions,
                                                   ProcessCaptureResultFunc process_capture_result, NotifyFunc notify) {
  if (device == nullptr || !process_capture_result || !notify) return nullptr;
  LatencyProfile opening(*device, "Open");
  std::unique_ptr<CameraDeviceSessionHwl> hwl;
  std::unique_ptr<HalCameraMetadata> characteristics;
  status_t status = device->CreateCameraDeviceSessionHwlImpl(nullptr, &hwl);
  if (status == OK && hwl != nullptr) status = hwl->GetCameraCharacteristics(&characteristics);
  // A step that reports OK but yields nothing leaves `characteristics` null, so this one check
  // covers both steps.
  if (status != OK || characteristics == nullptr) {
    LOG(ERROR) << "Opening camera " << device->GetCameraId() << " failed: " << statusToString(status);
    return nullptr;
  }
  // The constructor is private, which rules out `make_unique`. The opening profile moves along and
  // runs on until the first picture.
  return std::unique_ptr<CameraSession>(new CameraSession(std::move(hwl), *characteristics, capture_sessions,
                                                          std::move(process_capture_result), std::move(notify),
                                                          std::move(opening)));
}

// Members are initialised in the order of their declaration, so `hwl_` is already set when the
// zoom mapper's initialiser calls through it.
CameraSession::CameraSession(std::unique_ptr<CameraDeviceSessionHwl> hwl, const HalCameraMetadata& characteristics,
                             CaptureSessionFactory* capture_sessions, ProcessCaptureResultFunc process_capture_result,
                             NotifyFunc notify, LatencyProfile opening)
    : capture_sessions_(capture_sessions),
      process_capture_result_(std::move(process_capture_result)),
      notify_(std::move(notify)),
      buffers_on_demand_(characteristics.Contains(ANDROID_INFO_SUPPORTED_BUFFER_MANAGEMENT_VERSION)),
      hwl_(std::move(hwl)),
      zoom_ratio_mapper_(characteristics, hwl_->CreateZoomRatioMapperHwl()),
      until_first_picture_(std::move(opening)) {
  // A physical camera whose characteristics cannot be read is left out of the mapping; it does not
  // make the opening fail.
  for (const uint32_t physical_camera : hwl_->GetPhysicalCameraIds()) {
    std::unique_ptr<HalCameraMetadata> own;
    if (hwl_->GetPhysicalCameraCharacteristics(physical_camera, &own) == OK && own != nullptr)
      zoom_ratio_mapper_.AddPhysicalCamera(physical_camera, *own);
  }
  hwl_->SetSessionCallbacks(MakeSessionCallbacks());
}

// Takes no `mutex_`, so no other call may still be running.
CameraSession::~CameraSession() {
  TakeProfile();  // of pictures that nobody has waited for
  LatencyProfile closing(*hwl_, "Close");
  EndCaptureSession();
  // Destroyed here and not with the members, so that its time counts as closing. `buffers_` is
  // still there for buffers that the library returns on the way.
  hwl_.reset();
  closing.Finish();
}

status_t CameraSession::ConfigureStreams(const StreamConfiguration& config) {
  platform::MutexLock lock(mutex_);
  LatencyProfile profile = TakeProfile();  // so that the last pictures of the streams before do not end it
  // The first configuration after `Open` continues the opening's profile. Once a picture has ended
  // that one, the next configuration starts its own.
  if (!profile.is_running()) profile = LatencyProfile(*hwl_, "Reconfiguration");
  profile.Begin("ConfigureStream");
  const status_t status = Configure(config);
  profile.End("ConfigureStream");

  // Put back after a failure too, so that the next attempt continues the same measurement.
  // `mutex_` is still held, so no request for the new streams can have been answered yet.
  platform::MutexLock profile_lock(profile_mutex_);
  until_first_picture_ = std::move(profile);
  return status;
}

status_t CameraSession::Configure(const StreamConfiguration& config) {
  // The old streams go even if the new ones are then refused, which is why the two early returns
  // below have nothing to undo.
  Unconfigure();
  if (!hwl_->IsStreamConfigurationSupported(config)) return -EINVAL;
  if (const status_t status = hwl_->PrepareConfigureStreams(config); status != OK) return status;

  // Also fills `hal_streams_`, from which `AllocateBuffers` takes the buffer counts, so it has to
  // come first.
  capture_session_ = CreateCaptureSession(config);
  const status_t status = capture_session_ != nullptr ? AllocateBuffers(config) : kUnknownError;
  if (status != OK) {
    Unconfigure();
    return status;
  }
  if (buffers_on_demand_) on_demand_streams_ = hwl_->GetHalManagedStreamIds(config);
  return OK;
}

status_t CameraSession::ProcessRequest(CaptureRequest request) {
  platform::ReaderLock lock(mutex_);
  std::vector<StreamBuffer> taken;
  status_t status = Prepare(request, &taken);
  if (status == OK) status = capture_session_->ProcessRequest(request);
  if (status != OK) {
    // `taken` also lists the buffers of a request that was only partly prepared: if the third of
    // three streams times out, the first two buffers go back here.
    for (const StreamBuffer& buffer : taken) buffers_.Return(buffer);
  }
  return status;
}

status_t CameraSession::ProcessRequests(std::vector<CaptureRequest> requests) {
  platform::ReaderLock lock(mutex_);
  std::vector<StreamBuffer> taken;
  status_t status = OK;
  // The whole batch is prepared before any of it is submitted, so four requests for one pooled
  // stream hold four of its buffers at once. The first failure ends the loop.
  for (size_t i = 0; i < requests.size() && status == OK; ++i) status = Prepare(requests[i], &taken);
  if (status == OK) status = capture_session_->ProcessRequests(requests);
  if (status != OK) {
    for (const StreamBuffer& buffer : taken) buffers_.Return(buffer);
  }
  return status;
}

// Takes no `mutex_`: a request that waits in `Take` holds it shared until a buffer comes back, and
// callbacks must get through even while a configuration holds or awaits it.
void CameraSession::ReturnBuffer(const StreamBuffer& buffer) { buffers_.Return(buffer); }

status_t CameraSession::Flush() {
  platform::ReaderLock lock(mutex_);
  if (capture_session_ == nullptr) return OK;
  LatencyProfile flushing(*hwl_, "Flush");
  const status_t status = capture_session_->Flush();
  flushing.Finish();
  return status;
}

void CameraSession::NotifyRepeatingRequestEnd(uint32_t frame_number) {
  platform::ReaderLock lock(mutex_);
  if (capture_session_ != nullptr) capture_session_->NotifyRepeatingRequestEnd(frame_number);
}

// Both callbacks go straight to the pool without `mutex_`, as the library may call them while a
// session call holds it.
SessionCallbacks CameraSession::MakeSessionCallbacks() {
  SessionCallbacks callbacks;
  callbacks.buffer_request = [this](int32_t stream_id, uint32_t count, std::vector<StreamBuffer>* buffers,
                                    uint32_t /*frame_number*/) {
    return buffers_.Take(stream_id, count, kBufferTimeout, buffers);
  };
  callbacks.buffer_return = [this](const std::vector<StreamBuffer>& buffers) {
    for (const StreamBuffer& buffer : buffers) buffers_.Return(buffer);
  };
  return callbacks;
}

std::unique_ptr<CaptureSession> CameraSession::CreateCaptureSession(const StreamConfiguration& config) {
  const auto on_result = [this](std::unique_ptr<CaptureResult> result) { OnResult(std::move(result)); };
  // Buffers are counted only when they are taken, so an override changes nothing here.
  const auto on_override = [](uint32_t, const std::vector<StreamGroupState>&) {};
  // The library's own kind of session has precedence. If its factory accepts the streams but then
  // returns null, the configuration fails; the standard session is not tried instead.
  if (capture_sessions_ != nullptr && capture_sessions_->IsStreamConfigurationSupported(hwl_.get(), config)) {
    return capture_sessions_->CreateSession(hwl_.get(), config, on_result, notify_, MakeSessionCallbacks(), on_override,
                                            &hal_streams_,
                                            /*allocator_hwl=*/nullptr);
  }
  return StandardCaptureSession::Create(hwl_.get(), config, on_result, notify_, on_override, &hal_streams_);
}

status_t CameraSession::AllocateBuffers(const StreamConfiguration& config) {
  // A stabilised video comes long after the rest of its frame. An application that gathers whole frames keeps the other
  // streams' buffers until then.
  uint32_t num_videos = 0;
  for (const Stream& stream : config.streams) {
    const auto video = std::ranges::find(hal_streams_, stream.id, &HalStream::id);
    if (IsVideoStream(stream) && video != hal_streams_.end()) num_videos = std::max(num_videos, video->max_buffers);
  }
  // With a video stream of 10 buffers, a preview that needs 4 gets 10 as well. Without video
  // `num_videos` is 0 and each stream keeps its own number.
  for (const Stream& stream : config.streams) {
    if (stream.stream_type != StreamType::kOutput) continue;  // inputs bring their own buffers
    const auto hal_stream = std::ranges::find(hal_streams_, stream.id, &HalStream::id);
    // Stands when the capture session reported no HAL stream for this output, and fails the
    // configuration.
    status_t status = -ENOENT;
    if (hal_stream != hal_streams_.end()) {
      // A copy, so that `hal_streams()` still tells the library's own number.
      HalStream enough = *hal_stream;
      enough.max_buffers = std::max(enough.max_buffers, num_videos);
      status = buffers_.AddStream(stream, enough);
    }
    if (status != OK) {
      LOG(ERROR) << "No buffers for stream " << stream.id << ": " << statusToString(status);
      return status;
    }
  }
  return OK;
}

void CameraSession::EndCaptureSession() {
  // Goes first, so that its pipelines are gone before the library is told to forget their buffers.
  capture_session_.reset();
  for (const buffer_handle_t buffer : buffers_.Handles()) hwl_->RemoveBuffer(buffer);
}

void CameraSession::Unconfigure() {
  // Needs the pool's handles, so it must run before `Clear`. With nothing configured, all of this
  // does nothing.
  EndCaptureSession();
  buffers_.Clear();
  hal_streams_.clear();
  on_demand_streams_.clear();
}

status_t CameraSession::Prepare(CaptureRequest& request, std::vector<StreamBuffer>* taken) {
  if (capture_session_ == nullptr) return -ENODEV;
  // The library checks too, but it only sees a mapped copy.
  if (!HasSoundMetadata(request)) {
    LOG(ERROR) << "The metadata of frame " << request.frame_number << " is broken";
    return -EINVAL;
  }
  // Changes the request in place, hence only after the check. Buffers come last, so a broken
  // request never takes any.
  zoom_ratio_mapper_.MapRequest(&request);
  return AttachBuffers(request.output_buffers, taken);
}

status_t CameraSession::AttachBuffers(std::vector<StreamBuffer>& outputs, std::vector<StreamBuffer>* taken) {
  for (StreamBuffer& output : outputs) {
    if (on_demand_streams_.contains(output.stream_id)) {
      // Only the stream id is kept; whatever else the caller filled in is dropped.
      output = {.stream_id = output.stream_id};
      continue;
    }
    const status_t status = buffers_.Take(output.stream_id, 1, kBufferTimeout, taken);
    if (status != OK) return status;
    // `Take` appends to the list, which grows over all outputs and a whole batch, so the last
    // entry is the one just taken.
    output = taken->back();
  }
  return OK;
}

void CameraSession::OnResult(std::unique_ptr<CaptureResult> result) {
  if (result->result_metadata != nullptr) {
    // A failed check is only logged, and the result is still delivered. The check comes before the
    // zoom mapping, so it sees the library's own values.
    if (const status_t status = hwl_->CheckResultMetadata(result->result_metadata.get()); status != OK) {
      LOG(WARNING) << "The metadata of frame " << result->frame_number
                   << " did not pass the camera's check: " << statusToString(status);
    }
    zoom_ratio_mapper_.MapResult(result.get());
  }
  // Metadata alone, or buffers that all failed, do not count as a picture. The profile ends before
  // the caller's callback, whose time is thus left out.
  if (std::ranges::count(result->output_buffers, BufferStatus::kOk, &StreamBuffer::status) > 0) TakeProfile().Finish();
  process_capture_result_(std::move(result));
}

LatencyProfile CameraSession::TakeProfile() {
  // The exchange leaves an empty profile, so only one caller gets the running one, and it finishes
  // it after the lock is released.
  platform::MutexLock lock(profile_mutex_);
  return std::exchange(until_first_picture_, {});
}

}  // namespace android::vorivu_camera_hal
