/*
 * Builds a `ResultDispatcher` from the camera's characteristics and then feeds it what the process
 * blocks produce. Results, shutters and errors each go to their own method of the dispatcher, and
 * batches are unrolled in order through the single-item methods. Those callbacks return nothing,
 * so a status that the dispatcher answers with ends as a warning here.
 */
#include "platform/camera_framework/session_dispatch.h"

#include <algorithm>
#include <cerrno>
#include <string>
#include <string_view>
#include <utility>

#include "platform/android/log.h"
#include "platform/android/metadata/camera_metadata_tags.h"

namespace android::vorivu_camera_hal {
namespace {

// Logging is all that happens to a refused item: the callers carry on with the next one.
void WarnIfUnexpected(status_t status, std::string_view what, uint32_t frame_number) {
  if (status == OK) return;
  LOG(WARNING) << "Unexpected " << what << " for frame " << frame_number << ": " << statusToString(status);
}

}  // namespace

uint32_t GetPartialResultCount(const HalCameraMetadata& characteristics) {
  const auto count = characteristics.Get<int32_t>(ANDROID_REQUEST_PARTIAL_RESULT_COUNT);
  // A negative count becomes 0 before the conversion to unsigned, where -1 would otherwise turn
  // into 4294967295.
  return count.empty() ? 1 : std::max(count[0], 0);
}

status_t CreateSessionDispatcher(const CameraDeviceSessionHwl& device_session, const StreamConfiguration& stream_config,
                                 ProcessCaptureResultFunc process_capture_result, NotifyFunc notify,
                                 NotifyOverridePendingBufferFunc notify_override_pending_buffer,
                                 std::unique_ptr<ResultDispatcher>* dispatcher) {
  std::unique_ptr<HalCameraMetadata> characteristics;
  // Success without characteristics counts as failure too, since they are dereferenced below.
  // Either way the caller gets -EINVAL, not the camera's own status, and `*dispatcher` is
  // untouched.
  if (device_session.GetCameraCharacteristics(&characteristics) != OK || characteristics == nullptr) {
    LOG(ERROR) << "GetCameraCharacteristics failed.";
    return -EINVAL;
  }
  *dispatcher =
      ResultDispatcher::Create(GetPartialResultCount(*characteristics), std::move(process_capture_result), nullptr,
                               std::move(notify), nullptr, std::move(notify_override_pending_buffer), stream_config,
                               "Cam" + std::to_string(device_session.GetCameraId()) + "_ResultDispatcher");
  // `Create` reports failure by a null pointer, which has replaced whatever `*dispatcher` held
  // before.
  if (*dispatcher != nullptr) return OK;
  LOG(ERROR) << "Creating ResultDispatcher failed.";
  return kUnknownError;
}

// Answers OK without telling the dispatcher, because registering here as well would add the same
// frame twice.
status_t DispatchingResultProcessor::AddPendingRequest(const ProcessBlockRequest&, const CaptureRequest&) { return OK; }

void DispatchingResultProcessor::ProcessResult(ProcessBlockResult result) {
  if (result.result == nullptr) {
    LOG(WARNING) << "Received a nullptr result.";
    return;
  }
  // Read before the move, because the warning needs the number after `AddResult` has taken the
  // result over.
  const uint32_t frame_number = result.result->frame_number;
  WarnIfUnexpected(dispatcher_.AddResult(std::move(result.result)), "result", frame_number);
}

void DispatchingResultProcessor::ProcessBatchResult(std::vector<ProcessBlockResult> results) {
  // A null result in the batch is skipped with a warning, and those after it still go on.
  for (ProcessBlockResult& result : results) ProcessResult(std::move(result));
}

void DispatchingResultProcessor::Notify(const ProcessBlockNotifyMessage& message) {
  if (const auto* shutter = std::get_if<ShutterMessage>(&message.message)) {
    WarnIfUnexpected(dispatcher_.AddShutter(*shutter), "shutter", shutter->frame_number);
    return;
  }
  // `std::get` tolerates no other alternative, so a further kind of message would need its own
  // branch above.
  const auto& error = std::get<ErrorMessage>(message.message);
  WarnIfUnexpected(dispatcher_.AddError(error), "error", error.frame_number);
}

void DispatchingResultProcessor::NotifyBatch(const std::vector<ProcessBlockNotifyMessage>& messages) {
  for (const ProcessBlockNotifyMessage& message : messages) Notify(message);
}

void DispatchingResultProcessor::NotifyOverridePendingBuffer(uint32_t frame_number,
                                                             const std::vector<StreamGroupState>& stream_groups) {
  dispatcher_.NotifyOverridePendingBuffer(frame_number, stream_groups);
}

status_t DispatchingResultProcessor::FlushPendingRequests() { return -ENOSYS; }

}  // namespace android::vorivu_camera_hal
