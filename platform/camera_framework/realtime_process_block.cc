/*
 * Feeds capture requests into one hardware pipeline and passes what that pipeline reports to the
 * result processor. The stream configuration and the processor have to be set first, in either
 * order. A request is then checked, tagged with an output intent, announced to the processor and
 * only after that submitted; answers come back through the callbacks installed at configuration.
 * Requests and callbacks take no lock: they read an atomic flag and an atomic pointer, each stored
 * after the data it stands for.
 */
#include "platform/camera_framework/realtime_process_block.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "platform/camera_framework/hal_utils.h"
#include "platform/camera_framework/vendor_tag_manager.h"

namespace android::vorivu_camera_hal {
namespace {

// A BLOB output makes the request a snapshot and a video stream makes it a video; both together
// give kVideoSnapshot, neither gives kPreview. A request with a plain preview stream and a BLOB
// stream is thus kSnapshot.
OutputIntent IntentOf(const std::vector<StreamBuffer>& outputs, const std::vector<Stream>& streams) {
  bool snapshot = false;
  bool video = false;
  for (const StreamBuffer& output : outputs) {
    const auto stream = std::ranges::find(streams, output.stream_id, &Stream::id);
    // An output whose stream was not configured has no say, so a request without outputs, or with
    // unknown ones only, ends as kPreview.
    if (stream == streams.end()) continue;
    snapshot |= stream->format == ui::PixelFormat::BLOB;
    video |= IsVideoStream(*stream);
  }
  if (snapshot) return video ? OutputIntent::kVideoSnapshot : OutputIntent::kSnapshot;
  return video ? OutputIntent::kVideo : OutputIntent::kPreview;
}

// A null pipeline result becomes a block result with a null `result` and is still passed on, so a
// batch keeps its length and the positions of its entries.
ProcessBlockResult ToBlockResult(std::unique_ptr<HwlPipelineResult> result) {
  if (result == nullptr) return {};
  return {.result = std::make_unique<CaptureResult>(CaptureResult{
              .frame_number = result->frame_number,
              .result_metadata = std::move(result->result_metadata),
              .output_buffers = std::move(result->output_buffers),
              .input_buffers = std::move(result->input_buffers),
              .partial_result = result->partial_result,
              .physical_metadata = std::move(result->physical_camera_results),
          })};
}

}  // namespace

std::unique_ptr<RealtimeProcessBlock> RealtimeProcessBlock::Create(CameraDeviceSessionHwl* device_session_hwl) {
  if (device_session_hwl == nullptr) return nullptr;
  return std::make_unique<RealtimeProcessBlock>(*device_session_hwl);
}

status_t RealtimeProcessBlock::ConfigureStreams(const StreamConfiguration& block_config,
                                                const StreamConfiguration& overall_config) {
  platform::MutexLock lock(setup_mutex_);
  if (configured_) return -EEXIST;
  const status_t status = session_.ConfigurePipeline(session_.GetCameraId(), MakePipelineCallback(), block_config,
                                                     overall_config, &pipeline_id_);
  // A failed attempt leaves `configured_` false, so the call may be repeated.
  if (status != OK) return status;
  streams_ = block_config.streams;
  // Stored last: the request path reads `streams_` and `pipeline_id_` without the mutex once it
  // sees this flag, so both must be complete by now.
  configured_ = true;
  return OK;
}

status_t RealtimeProcessBlock::SetResultProcessor(std::unique_ptr<ResultProcessor>&& processor) {
  if (processor == nullptr) return -EINVAL;
  platform::MutexLock lock(setup_mutex_);
  // Both refusals come before the move, so the caller's pointer still owns the processor. Once
  // set, the processor is not replaced, which lets callbacks use the raw pointer without the lock.
  if (owned_result_processor_ != nullptr) return -EEXIST;
  owned_result_processor_ = std::move(processor);
  result_processor_ = owned_result_processor_.get();
  return OK;
}

status_t RealtimeProcessBlock::GetConfiguredHalStreams(std::vector<HalStream>* hal_streams) const {
  if (!configured_) return -ENODEV;
  const status_t status = session_.GetConfiguredHalStream(pipeline_id_, hal_streams);
  return status == OK ? session_.PreparePipeline(pipeline_id_) : status;
}

status_t RealtimeProcessBlock::ProcessRequest(ProcessBlockRequest block_request, const CaptureRequest& request) {
  HwlPipelineRequest pipeline_request;
  const status_t status = Admit(block_request, request, &pipeline_request);
  return status == OK ? session_.SubmitRequest(pipeline_request) : status;
}

status_t RealtimeProcessBlock::ProcessRequests(std::vector<ProcessBlockRequest> block_requests,
                                               const std::vector<CaptureRequest>& requests) {
  if (requests.empty() || block_requests.size() != requests.size()) return -EINVAL;
  std::vector<HwlPipelineRequest> pipeline_requests(requests.size());
  for (size_t i = 0; i < requests.size(); ++i) {
    const status_t status = Admit(block_requests[i], requests[i], &pipeline_requests[i]);
    // Submission waits until the whole batch is admitted, so the pipeline sees nothing of a batch
    // in which one request is refused.
    if (status != OK) return status;
  }
  return session_.SubmitRequests(pipeline_requests);
}

status_t RealtimeProcessBlock::Flush() { return session_.Flush(); }

void RealtimeProcessBlock::NotifyRepeatingRequestEnd(uint32_t frame_number) {
  session_.NotifyRepeatingRequestEnd(frame_number);
}

status_t RealtimeProcessBlock::Admit(ProcessBlockRequest& block_request, const CaptureRequest& request,
                                     HwlPipelineRequest* pipeline_request) {
  ResultProcessor* processor = result_processor_;
  // This check has to precede the use of `streams_` below, which is complete only once the flag is
  // set.
  if (!configured_ || processor == nullptr) return -ENODEV;
  CaptureRequest& own = block_request.request;
  // Null settings stay null, as there is nothing to write the intent into.
  if (own.settings != nullptr) {
    const auto intent = static_cast<uint8_t>(IntentOf(own.output_buffers, streams_));
    if (const status_t status = own.settings->Set(kOutputIntent, intent); status != OK) {
      return status;
    }
  }
  // Has to come before submission, because the pipeline may answer on another thread before the
  // submit call returns. It also has to come before the moves below, which empty the request that
  // `block_request` carries.
  if (const status_t status = processor->AddPendingRequest(block_request, request); status != OK) {
    return status;
  }
  *pipeline_request = {.pipeline_id = pipeline_id_,
                       .frame_number = own.frame_number,
                       .settings = std::move(own.settings),
                       .input_buffers = std::move(own.input_buffers),
                       .output_buffers = std::move(own.output_buffers),
                       .physical_camera_settings = std::move(own.physical_camera_settings)};
  return OK;
}

// A pipeline may report a device error before the result processor is set; nobody hears it then.
HwlPipelineCallback RealtimeProcessBlock::MakePipelineCallback() {
  HwlPipelineCallback callback;
  callback.process_pipeline_result = [this](std::unique_ptr<HwlPipelineResult> result) {
    if (ResultProcessor* processor = result_processor_) {
      processor->ProcessResult(ToBlockResult(std::move(result)));
    }
  };
  callback.process_pipeline_batch_result = [this](std::vector<std::unique_ptr<HwlPipelineResult>> results) {
    std::vector<ProcessBlockResult> batch;
    for (auto& result : results) batch.push_back(ToBlockResult(std::move(result)));
    if (ResultProcessor* processor = result_processor_) {
      processor->ProcessBatchResult(std::move(batch));
    }
  };
  // The pipeline identifier can be dropped because the block configures just one pipeline.
  callback.notify = [this](uint32_t /*pipeline_id*/, const NotifyMessage& message) {
    if (ResultProcessor* processor = result_processor_) processor->Notify({.message = message});
  };
  callback.notify_batch = [this](const std::vector<NotifyMessage>& messages) {
    std::vector<ProcessBlockNotifyMessage> batch;
    for (const NotifyMessage& message : messages) batch.push_back({.message = message});
    if (ResultProcessor* processor = result_processor_) processor->NotifyBatch(batch);
  };
  callback.notify_override_pending_buffer = [this](uint32_t frame_number, const std::vector<StreamGroupState>& groups) {
    if (ResultProcessor* processor = result_processor_) {
      processor->NotifyOverridePendingBuffer(frame_number, groups);
    }
  };
  return callback;
}

}  // namespace android::vorivu_camera_hal
