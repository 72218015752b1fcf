// The three links of a capture session's chain: a request processor hands requests to a process
// block, which does the work and hands the outcome to a result processor. Each owns the next.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "platform/camera_framework/buffer_allocator.h"
#include "platform/camera_framework/camera_device_session_hwl.h"
#include "platform/camera_framework/hal_types.h"

namespace android::vorivu_camera_hal {

struct ProcessBlockRequest {
  uint32_t request_id = 0;
  CaptureRequest request;
};

struct ProcessBlockResult {
  uint32_t request_id = 0;
  std::unique_ptr<CaptureResult> result;
};

struct ProcessBlockNotifyMessage {
  uint32_t request_id = 0;
  NotifyMessage message;
};

// Called on whichever threads the process block reports on, possibly at the same time.
class ResultProcessor {
 public:
  virtual ~ResultProcessor() = default;

  // For processors that do not get their callbacks when they are made.
  virtual void SetResultCallback(ProcessCaptureResultFunc /*process_capture_result*/, NotifyFunc /*notify*/) {}

  // Announces a request before any of its results.
  virtual status_t AddPendingRequest(const ProcessBlockRequest& block_request, const CaptureRequest& request) = 0;
  virtual void ProcessResult(ProcessBlockResult result) = 0;
  virtual void ProcessBatchResult(std::vector<ProcessBlockResult> results) = 0;
  virtual void Notify(const ProcessBlockNotifyMessage& message) = 0;
  virtual void NotifyBatch(const std::vector<ProcessBlockNotifyMessage>& messages) = 0;
  virtual void NotifyOverridePendingBuffer(uint32_t frame_number,
                                           const std::vector<StreamGroupState>& stream_groups) = 0;
  virtual status_t FlushPendingRequests() = 0;
};

class ProcessBlock {
 public:
  virtual ~ProcessBlock() = default;

  virtual status_t ConfigureStreams(const StreamConfiguration& block_config,
                                    const StreamConfiguration& overall_config) = 0;
  // A refused processor stays with the caller.
  virtual status_t SetResultProcessor(std::unique_ptr<ResultProcessor>&& processor) = 0;
  // Appends to `*hal_streams`.
  virtual status_t GetConfiguredHalStreams(std::vector<HalStream>* hal_streams) const = 0;

  // `block_request` is the block's own copy; `request` is the framework's and lives only for the
  // call. A snapshot request that ends with kErrorResult returns no buffers: whoever made it takes
  // them back on that message.
  virtual status_t ProcessRequest(ProcessBlockRequest block_request, const CaptureRequest& request) = 0;
  // One batch.
  virtual status_t ProcessRequests(std::vector<ProcessBlockRequest> block_requests,
                                   const std::vector<CaptureRequest>& requests) = 0;
  virtual status_t Flush() = 0;
  virtual void NotifyRepeatingRequestEnd(uint32_t frame_number) = 0;
};

class ProcessBlockFactory {
 public:
  virtual ~ProcessBlockFactory() = default;

  virtual std::unique_ptr<ProcessBlock> Create(CameraDeviceSessionHwl* session) = 0;
  virtual std::string GetName() const = 0;
};

class RequestProcessor {
 public:
  virtual ~RequestProcessor() = default;

  // Derives the process block's configuration from the framework's.
  virtual status_t ConfigureStreams(InternalStreamManager* internal_stream_manager,
                                    const StreamConfiguration& stream_config,
                                    StreamConfiguration* process_block_stream_config) = 0;
  // A refused block stays with the caller.
  virtual status_t SetProcessBlock(std::unique_ptr<ProcessBlock>&& process_block) = 0;

  virtual status_t ProcessRequest(const CaptureRequest& request) = 0;
  // One batch.
  virtual status_t ProcessRequests(const std::vector<CaptureRequest>& requests) = 0;
  virtual status_t Flush() = 0;
  virtual void NotifyRepeatingRequestEnd(uint32_t frame_number) = 0;
};

}  // namespace android::vorivu_camera_hal
