#include "host/zsl_snapshot.h"

namespace host {
namespace {

using aidl::android::hardware::graphics::common::BufferUsage;
using android::OK;
using android::status_t;

class CollectingProcessor : public hal::ResultProcessor {
 public:
  CollectingProcessor(FrameCollector& collector, hal::StreamBuffer output) : collector_(collector), output_(output) {}

  status_t AddPendingRequest(const hal::ProcessBlockRequest&, const hal::CaptureRequest&) override { return OK; }
  status_t FlushPendingRequests() override { return OK; }
  void NotifyOverridePendingBuffer(uint32_t, const std::vector<hal::StreamGroupState>&) override {}

  void ProcessResult(hal::ProcessBlockResult result) override { collector_.AddResult(std::move(result.result)); }

  void ProcessBatchResult(std::vector<hal::ProcessBlockResult> results) override {
    for (hal::ProcessBlockResult& result : results) ProcessResult(std::move(result));
  }

  void Notify(const hal::ProcessBlockNotifyMessage& notification) override {
    const auto* const error = std::get_if<hal::ErrorMessage>(&notification.message);
    if (error == nullptr || error->error_code != hal::ErrorCode::kErrorResult) {
      return collector_.AddMessage(notification.message);
    }
    // The block sends nothing else for a snapshot that failed, not even its buffer.
    output_.status = hal::BufferStatus::kError;
    collector_.AddMessage(hal::ErrorMessage{error->frame_number, -1, hal::ErrorCode::kErrorRequest});
    collector_.AddResult(std::make_unique<hal::CaptureResult>(
        hal::CaptureResult{.frame_number = error->frame_number, .output_buffers = {output_}}));
  }

  void NotifyBatch(const std::vector<hal::ProcessBlockNotifyMessage>& notifications) override {
    for (const hal::ProcessBlockNotifyMessage& notification : notifications) Notify(notification);
  }

 private:
  FrameCollector& collector_;
  hal::StreamBuffer output_;
};

}  // namespace

ZslSnapshot::ZslSnapshot(const hal::Stream& yuv, const hal::Stream& jpeg, FrameCollector& collector)
    : yuv_(yuv),
      jpeg_(jpeg),
      hal_stream_{.id = jpeg.id,
                  .override_format = jpeg.format,
                  .producer_usage = static_cast<uint64_t>(BufferUsage::CPU_WRITE_OFTEN),
                  .max_buffers = 1,
                  .override_data_space = jpeg.data_space},
      collector_(collector) {}

status_t ZslSnapshot::Start(std::unique_ptr<hal::ProcessBlock> block, const hal::StreamConfiguration& session,
                            hal::CaptureRequest request, std::span<const Frame> frames) {
  block_ = std::move(block);
  for (const Frame& frame : frames) {
    const hal::StreamBuffer& buffer = frame.buffers.at(yuv_.id);
    if (buffer.status != hal::BufferStatus::kOk) continue;
    request.input_buffers.push_back(buffer);
    request.input_buffer_metadata.push_back(hal::HalCameraMetadata::Clone(frame.metadata.get()));
  }

  const hal::StreamConfiguration config = {.streams = {yuv_, jpeg_}};
  status_t status = output_.AddStream(jpeg_, hal_stream_);
  if (status == OK) status = output_.Take(jpeg_.id, 1, {}, &request.output_buffers);
  if (status == OK) status = block_->ConfigureStreams(config, session);
  if (status == OK) {
    status = block_->SetResultProcessor(std::make_unique<CollectingProcessor>(collector_, request.output_buffers[0]));
  }
  return status == OK ? block_->ProcessRequest({.request = hal::CloneCaptureRequest(request)}, request) : status;
}

}  // namespace host
