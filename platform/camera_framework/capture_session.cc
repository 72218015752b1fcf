/*
 * Puts the framework's own capture session together and passes calls through it. Requests go to
 * one process block, whose answers reach the caller through the dispatcher, so each submission
 * involves both. `Create` makes the dispatcher first, then the session around it, then the
 * pipelines; the destructor takes the pipelines down before either part goes.
 */
#include "platform/camera_framework/capture_session.h"

#include <string_view>
#include <utility>

#include "platform/android/log.h"
#include "platform/camera_framework/realtime_process_block.h"
#include "platform/camera_framework/result_dispatcher.h"
#include "platform/camera_framework/session_dispatch.h"

namespace android::vorivu_camera_hal {
namespace {

// Lets the steps of `BuildPipeline` be chained with `&&`, with the failing one logged by name.
bool Succeeded(status_t status, std::string_view step) {
  if (status != OK) LOG(ERROR) << step << " failed: " << statusToString(status);
  return status == OK;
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
  std::unique_ptr<ResultDispatcher> dispatcher;
  if (CreateSessionDispatcher(*device_session_hwl, stream_config, std::move(process_capture_result), std::move(notify),
                              std::move(notify_override_pending_buffer), &dispatcher) != OK) {
    return nullptr;
  }
  std::unique_ptr<StandardCaptureSession> session(
      new StandardCaptureSession(*device_session_hwl, std::move(dispatcher)));
  // On failure the session is destroyed on return, and its destructor also removes pipelines that
  // were only partly set up.
  if (!session->BuildPipeline(stream_config, hal_configured_streams)) return nullptr;
  return session;
}

StandardCaptureSession::StandardCaptureSession(CameraDeviceSessionHwl& device_session,
                                               std::unique_ptr<ResultDispatcher> dispatcher)
    : device_session_(device_session),
      dispatcher_(std::move(dispatcher)),
      block_(RealtimeProcessBlock::Create(&device_session)) {}

// Runs before the members are destroyed, so the block and the dispatcher still exist while the
// pipelines end.
StandardCaptureSession::~StandardCaptureSession() { device_session_.DestroyPipelines(); }

bool StandardCaptureSession::BuildPipeline(const StreamConfiguration& config, std::vector<HalStream>* hal_streams) {
  auto processor = std::make_unique<DispatchingResultProcessor>(*dispatcher_);
  // The chain stops at the first failure, and its order matters: results are connected before
  // there are pipelines, and HAL streams are read only after the build. `config` is passed twice
  // because this one block serves the whole configuration.
  return Succeeded(block_->SetResultProcessor(std::move(processor)), "Connecting the results") &&
         Succeeded(block_->ConfigureStreams(config, config), "Configuring streams") &&
         Succeeded(device_session_.BuildPipelines(), "Building pipelines") &&
         Succeeded(block_->GetConfiguredHalStreams(hal_streams), "Getting HAL streams");
}

status_t StandardCaptureSession::ProcessRequest(const CaptureRequest& request) {
  // The block gets a clone to own, while the caller's request stays intact beside it. The braces
  // make a view of one element, so single requests and batches share one path.
  return SubmitAsPending(*dispatcher_, {&request, 1},
                         [&] { return block_->ProcessRequest({.request = CloneCaptureRequest(request)}, request); });
}

status_t StandardCaptureSession::ProcessRequests(const std::vector<CaptureRequest>& requests) {
  return SubmitAsPending(*dispatcher_, requests, [&] {
    std::vector<ProcessBlockRequest> block_requests;
    for (const CaptureRequest& request : requests) {
      block_requests.push_back({.request = CloneCaptureRequest(request)});
    }
    // One call for all clones, in the order of `requests`, keeps the batch together.
    return block_->ProcessRequests(std::move(block_requests), requests);
  });
}

status_t StandardCaptureSession::Flush() {
  const status_t status = block_->Flush();
  // Comes after the block's flush, so that the answers which that brings in are drained too, and
  // runs even if the flush failed.
  dispatcher_->Drain();
  return status;
}

void StandardCaptureSession::NotifyRepeatingRequestEnd(uint32_t frame_number) {
  block_->NotifyRepeatingRequestEnd(frame_number);
}

}  // namespace android::vorivu_camera_hal
