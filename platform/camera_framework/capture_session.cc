#include "platform/camera_framework/capture_session.h"

#include <algorithm>
#include <cerrno>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "platform/android/log.h"
#include "platform/android/metadata/camera_metadata_tags.h"
#include "platform/camera_framework/realtime_process_block.h"
#include "platform/camera_framework/result_dispatcher.h"

namespace android::vorivu_camera_hal {
namespace {

// Passes everything on to the dispatcher, with which the session itself registers the requests.
class DispatchingResultProcessor : public ResultProcessor {
 public:
  explicit DispatchingResultProcessor(ResultDispatcher& dispatcher) : dispatcher_(dispatcher) {}

  status_t AddPendingRequest(const ProcessBlockRequest& /*block_request*/, const CaptureRequest& /*request*/) override {
    return OK;
  }

  void ProcessResult(ProcessBlockResult result) override {
    if (result.result == nullptr) return;
    const uint32_t frame_number = result.result->frame_number;
    WarnIfUnexpected(dispatcher_.AddResult(std::move(result.result)), "result", frame_number);
  }

  void ProcessBatchResult(std::vector<ProcessBlockResult> results) override {
    for (ProcessBlockResult& result : results) ProcessResult(std::move(result));
  }

  void Notify(const ProcessBlockNotifyMessage& message) override {
    if (const auto* shutter = std::get_if<ShutterMessage>(&message.message)) {
      WarnIfUnexpected(dispatcher_.AddShutter(*shutter), "shutter", shutter->frame_number);
      return;
    }
    const auto& error = std::get<ErrorMessage>(message.message);
    WarnIfUnexpected(dispatcher_.AddError(error), "error", error.frame_number);
  }

  void NotifyBatch(const std::vector<ProcessBlockNotifyMessage>& messages) override {
    for (const ProcessBlockNotifyMessage& message : messages) Notify(message);
  }

  void NotifyOverridePendingBuffer(uint32_t frame_number, const std::vector<StreamGroupState>& stream_groups) override {
    dispatcher_.NotifyOverridePendingBuffer(frame_number, stream_groups);
  }

  status_t FlushPendingRequests() override { return -ENOSYS; }

 private:
  static void WarnIfUnexpected(status_t status, std::string_view what, uint32_t frame_number) {
    if (status == OK) return;
    LOG(WARNING) << "Unexpected " << what << " for frame " << frame_number << ": " << statusToString(status);
  }

  ResultDispatcher& dispatcher_;
};

bool Succeeded(status_t status, std::string_view step) {
  if (status != OK) LOG(ERROR) << step << " failed: " << statusToString(status);
  return status == OK;
}

uint32_t PartialResultCount(const HalCameraMetadata& characteristics) {
  const auto count = characteristics.Get<int32_t>(ANDROID_REQUEST_PARTIAL_RESULT_COUNT);
  return count.empty() ? 1 : std::max(count[0], 0);
}

// Keeps the requests pending exactly if `submit` succeeds.
template <typename Submit>
status_t SubmitAsPending(ResultDispatcher& dispatcher, std::span<const CaptureRequest> requests, Submit submit) {
  status_t status = OK;
  size_t added = 0;
  while (added < requests.size() && (status = dispatcher.AddPendingRequest(requests[added])) == OK) {
    ++added;
  }
  if (status == OK) status = submit();
  if (status == OK) return OK;
  for (const CaptureRequest& request : requests.first(added)) {
    dispatcher.RemovePendingRequest(request.frame_number);
  }
  return status;
}

}  // namespace

std::unique_ptr<CaptureSession> StandardCaptureSession::Create(
    CameraDeviceSessionHwl* device_session_hwl, const StreamConfiguration& stream_config,
    ProcessCaptureResultFunc process_capture_result, NotifyFunc notify,
    NotifyOverridePendingBufferFunc notify_override_pending_buffer, std::vector<HalStream>* hal_configured_streams) {
  if (device_session_hwl == nullptr || hal_configured_streams == nullptr) {
    LOG(ERROR) << "A capture session needs a device session and a list for its HAL streams";
    return nullptr;
  }
  std::unique_ptr<HalCameraMetadata> characteristics;
  if (device_session_hwl->GetCameraCharacteristics(&characteristics) != OK || characteristics == nullptr) {
    LOG(ERROR) << "GetCameraCharacteristics failed.";
    return nullptr;
  }
  auto dispatcher =
      ResultDispatcher::Create(PartialResultCount(*characteristics), std::move(process_capture_result), nullptr,
                               std::move(notify), nullptr, std::move(notify_override_pending_buffer), stream_config,
                               "Cam" + std::to_string(device_session_hwl->GetCameraId()) + "_ResultDispatcher");
  if (dispatcher == nullptr) {
    LOG(ERROR) << "Creating ResultDispatcher failed.";
    return nullptr;
  }
  std::unique_ptr<StandardCaptureSession> session(
      new StandardCaptureSession(*device_session_hwl, std::move(dispatcher)));
  if (!session->BuildPipeline(stream_config, hal_configured_streams)) return nullptr;
  return session;
}

StandardCaptureSession::StandardCaptureSession(CameraDeviceSessionHwl& device_session,
                                               std::unique_ptr<ResultDispatcher> dispatcher)
    : device_session_(device_session),
      dispatcher_(std::move(dispatcher)),
      block_(RealtimeProcessBlock::Create(&device_session)) {}

StandardCaptureSession::~StandardCaptureSession() { device_session_.DestroyPipelines(); }

bool StandardCaptureSession::BuildPipeline(const StreamConfiguration& config, std::vector<HalStream>* hal_streams) {
  auto processor = std::make_unique<DispatchingResultProcessor>(*dispatcher_);
  return Succeeded(block_->SetResultProcessor(std::move(processor)), "Connecting the results") &&
         Succeeded(block_->ConfigureStreams(config, config), "Configuring streams") &&
         Succeeded(device_session_.BuildPipelines(), "Building pipelines") &&
         Succeeded(block_->GetConfiguredHalStreams(hal_streams), "Getting HAL streams");
}

status_t StandardCaptureSession::ProcessRequest(const CaptureRequest& request) {
  return SubmitAsPending(*dispatcher_, {&request, 1},
                         [&] { return block_->ProcessRequest({.request = CloneCaptureRequest(request)}, request); });
}

status_t StandardCaptureSession::ProcessRequests(const std::vector<CaptureRequest>& requests) {
  return SubmitAsPending(*dispatcher_, requests, [&] {
    std::vector<ProcessBlockRequest> block_requests;
    for (const CaptureRequest& request : requests) {
      block_requests.push_back({.request = CloneCaptureRequest(request)});
    }
    return block_->ProcessRequests(std::move(block_requests), requests);
  });
}

status_t StandardCaptureSession::Flush() {
  const status_t status = block_->Flush();
  dispatcher_->Drain();
  return status;
}

void StandardCaptureSession::NotifyRepeatingRequestEnd(uint32_t frame_number) {
  block_->NotifyRepeatingRequestEnd(frame_number);
}

}  // namespace android::vorivu_camera_hal
