// The process block that drives one pipeline of an open camera.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include "platform/camera_framework/process_block.h"
#include "platform/thread/mutex.h"

namespace android::vorivu_camera_hal {

// Results and messages reach the result processor with request identifier 0, on the thread they
// come on and without a lock. The session's pipelines must be destroyed before the block is.
class RealtimeProcessBlock : public ProcessBlock {
 public:
  // Null for a null session.
  static std::unique_ptr<RealtimeProcessBlock> Create(CameraDeviceSessionHwl* device_session_hwl);

  explicit RealtimeProcessBlock(CameraDeviceSessionHwl& session) : session_(session) {}

  // -EEXIST the second time.
  status_t ConfigureStreams(const StreamConfiguration& block_config,
                            const StreamConfiguration& overall_config) override;
  // -EINVAL for null, -EEXIST the second time.
  status_t SetResultProcessor(std::unique_ptr<ResultProcessor>&& processor) override;
  // Also prepares the pipeline. -ENODEV before a configuration.
  status_t GetConfiguredHalStreams(std::vector<HalStream>* hal_streams) const override;

  // Settings get `kOutputIntent` from the request's outputs. -ENODEV without a pipeline or a result
  // processor.
  status_t ProcessRequest(ProcessBlockRequest block_request, const CaptureRequest& request) override;
  status_t ProcessRequests(std::vector<ProcessBlockRequest> block_requests,
                           const std::vector<CaptureRequest>& requests) override;
  status_t Flush() override;
  void NotifyRepeatingRequestEnd(uint32_t frame_number) override;

 private:
  HwlPipelineCallback MakePipelineCallback();
  // Announces the request to the result processor and moves it into `*pipeline_request`.
  status_t Admit(ProcessBlockRequest& block_request, const CaptureRequest& request,
                 HwlPipelineRequest* pipeline_request);

  CameraDeviceSessionHwl& session_;

  // The pipeline and the processor are each set once, under the mutex, and published by an atomic.
  platform::Mutex setup_mutex_;
  std::vector<Stream> streams_;
  uint32_t pipeline_id_ = 0;
  std::atomic<bool> configured_ = false;
  std::unique_ptr<ResultProcessor> owned_result_processor_ ABSL_GUARDED_BY(setup_mutex_);
  std::atomic<ResultProcessor*> result_processor_ = nullptr;
};

}  // namespace android::vorivu_camera_hal
