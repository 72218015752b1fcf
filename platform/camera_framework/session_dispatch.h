// How a capture session, the framework's or a camera library's, answers through a `ResultDispatcher`.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "platform/camera_framework/process_block.h"
#include "platform/camera_framework/result_dispatcher.h"

namespace android::vorivu_camera_hal {

// In how many parts the camera delivers a result's metadata; 1 when it does not say.
uint32_t GetPartialResultCount(const HalCameraMetadata& characteristics);

// Logs the failing step.
status_t CreateSessionDispatcher(const CameraDeviceSessionHwl& device_session, const StreamConfiguration& stream_config,
                                 ProcessCaptureResultFunc process_capture_result, NotifyFunc notify,
                                 NotifyOverridePendingBufferFunc notify_override_pending_buffer,
                                 std::unique_ptr<ResultDispatcher>* dispatcher);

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

// Passes everything on to the dispatcher, with which the session itself registers the requests.
class DispatchingResultProcessor : public ResultProcessor {
 public:
  explicit DispatchingResultProcessor(ResultDispatcher& dispatcher) : dispatcher_(dispatcher) {}

  status_t AddPendingRequest(const ProcessBlockRequest& block_request, const CaptureRequest& request) override;
  void ProcessResult(ProcessBlockResult result) override;
  void ProcessBatchResult(std::vector<ProcessBlockResult> results) override;
  void Notify(const ProcessBlockNotifyMessage& message) override;
  void NotifyBatch(const std::vector<ProcessBlockNotifyMessage>& messages) override;
  void NotifyOverridePendingBuffer(uint32_t frame_number, const std::vector<StreamGroupState>& stream_groups) override;
  // -ENOSYS.
  status_t FlushPendingRequests() override;

 private:
  ResultDispatcher& dispatcher_;
};

}  // namespace android::vorivu_camera_hal
