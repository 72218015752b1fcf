// A capture session serves one stream configuration of an open camera. It configures and builds the
// pipelines when it is made and destroys them first thing when it goes; there is no reconfiguration.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "platform/camera_framework/buffer_allocator.h"
#include "platform/camera_framework/camera_device_session_hwl.h"

namespace android::vorivu_camera_hal {

class ProcessBlock;
class ResultDispatcher;

class CaptureSession {
 public:
  virtual ~CaptureSession() = default;

  virtual status_t ProcessRequest(const CaptureRequest& request) = 0;
  // One batch.
  virtual status_t ProcessRequests(const std::vector<CaptureRequest>& requests) = 0;
  virtual status_t Flush() = 0;
  virtual void NotifyRepeatingRequestEnd(uint32_t frame_number) = 0;
};

// How a camera library offers a kind of capture session of its own.
class CaptureSessionFactory {
 public:
  virtual ~CaptureSessionFactory() = default;

  virtual bool IsStreamConfigurationSupported(CameraDeviceSessionHwl* device_session_hwl,
                                              const StreamConfiguration& stream_config) = 0;

  // Null on failure. `allocator_hwl` may be null.
  virtual std::unique_ptr<CaptureSession> CreateSession(CameraDeviceSessionHwl* device_session_hwl,
                                                        const StreamConfiguration& stream_config,
                                                        ProcessCaptureResultFunc process_capture_result,
                                                        NotifyFunc notify, SessionCallbacks session_callbacks,
                                                        NotifyOverridePendingBufferFunc notify_override_pending_buffer,
                                                        std::vector<HalStream>* hal_configured_streams,
                                                        CameraBufferAllocatorHwl* allocator_hwl) = 0;
};

// The framework's own session, for every configuration that the library's factory declines: a
// `RealtimeProcessBlock` whose answers go through a `ResultDispatcher`.
class StandardCaptureSession : public CaptureSession {
 public:
  // Logs the failing step and returns null.
  static std::unique_ptr<CaptureSession> Create(CameraDeviceSessionHwl* device_session_hwl,
                                                const StreamConfiguration& stream_config,
                                                ProcessCaptureResultFunc process_capture_result, NotifyFunc notify,
                                                NotifyOverridePendingBufferFunc notify_override_pending_buffer,
                                                std::vector<HalStream>* hal_configured_streams);

  ~StandardCaptureSession() override;

  status_t ProcessRequest(const CaptureRequest& request) override;
  status_t ProcessRequests(const std::vector<CaptureRequest>& requests) override;
  status_t Flush() override;
  void NotifyRepeatingRequestEnd(uint32_t frame_number) override;

 private:
  StandardCaptureSession(CameraDeviceSessionHwl& device_session, std::unique_ptr<ResultDispatcher> dispatcher);

  bool BuildPipeline(const StreamConfiguration& config, std::vector<HalStream>* hal_streams);

  CameraDeviceSessionHwl& device_session_;
  std::unique_ptr<ResultDispatcher> dispatcher_;
  std::unique_ptr<ProcessBlock> block_;  // reports to the dispatcher, so it goes first
};

}  // namespace android::vorivu_camera_hal
