#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "platform/camera_framework/capture_session.h"
#include "platform/camera_framework/result_dispatcher.h"
#include "rezaz_hwl/capture_session/rezaz_basic_request_processor.h"
#include "rezaz_hwl/zch.h"

namespace rezaz {

// Serves a logical camera at normal frame rates; the framework gets it through GetCaptureSessionFactory(). Requests go
// through a request processor and a realtime process block to the device session, and the answers come back through a
// result dispatcher. Requests and flushes may come from different threads.
class RezazBasicCaptureSession : public zch::CaptureSession {
 public:
  static bool IsStreamConfigurationSupported(zch::CameraDeviceSessionHwl* device_session_hwl,
                                             const zch::StreamConfiguration& stream_config);

  // For a supported configuration. Logs the failing step and returns null, with the pipelines destroyed. The device
  // session outlives this one; `allocator_hwl` may be null.
  static std::unique_ptr<RezazBasicCaptureSession> Create(
      zch::CameraDeviceSessionHwl& device_session_hwl, const zch::StreamConfiguration& stream_config,
      zch::ProcessCaptureResultFunc process_capture_result, zch::NotifyFunc notify,
      zch::NotifyOverridePendingBufferFunc notify_override_pending_buffer,
      std::vector<zch::HalStream>* hal_configured_streams, zch::CameraBufferAllocatorHwl* allocator_hwl);

  // For Create().
  RezazBasicCaptureSession(zch::CameraDeviceSessionHwl& device_session_hwl,
                           zch::CameraBufferAllocatorHwl* allocator_hwl);
  ~RezazBasicCaptureSession() override;

  status_t ProcessRequest(const zch::CaptureRequest& request) override;
  // -ENOSYS: batches belong to the high frame rates.
  status_t ProcessRequests(const std::vector<zch::CaptureRequest>& requests) override;
  status_t Flush() override;
  void NotifyRepeatingRequestEnd(uint32_t frame_number) override {}

 private:
  status_t Initialize(const zch::StreamConfiguration& stream_config,
                      std::vector<zch::HalStream>* hal_configured_streams);
  status_t ConfigureStreams(const zch::StreamConfiguration& stream_config, zch::ProcessBlock& process_block);
  status_t BuildPipelines(zch::ProcessBlock& process_block, std::vector<zch::HalStream>* hal_configured_streams);

  zch::CameraDeviceSessionHwl& device_session_hwl_;
  std::unique_ptr<zch::ResultDispatcher> result_dispatcher_;
  RezazBasicRequestProcessor request_processor_;  // owns the chain that reports to the dispatcher, so it goes first
  const std::unique_ptr<zch::HwlBufferAllocator> hwl_buffer_allocator_;  // may be null
  const std::unique_ptr<zch::InternalStreamManager> internal_stream_manager_;
};

}  // namespace rezaz
