// What the framework does for one open camera, in a phone's order: it configures streams, owns their
// buffers, passes requests in and results out. For host programs and tests.
#pragma once

#include <cstdint>
#include <memory>
#include <set>
#include <vector>

#include "platform/camera_framework/camera_device_hwl.h"
#include "platform/camera_framework/capture_session.h"
#include "platform/camera_framework/latency_profile.h"
#include "platform/camera_framework/stream_buffer_pool.h"
#include "platform/thread/mutex.h"

namespace android::vorivu_camera_hal {

// All methods are thread-safe. Results and messages arrive on one thread, in frame order; the
// callbacks may call `ReturnBuffer` and nothing else of the session.
class CameraSession {
 public:
  // `capture_sessions` may be null. It and `device` must outlive the session. Null when the camera
  // library refuses.
  static std::unique_ptr<CameraSession> Open(CameraDeviceHwl* device, CaptureSessionFactory* capture_sessions,
                                             ProcessCaptureResultFunc process_capture_result, NotifyFunc notify);
  ~CameraSession();

  CameraDeviceSessionHwl* hwl() const { return hwl_.get(); }

  // Ends the configuration before, whose buffers are freed, returned or not. -EINVAL when the
  // camera does not support the streams; after any failure none are configured.
  status_t ConfigureStreams(const StreamConfiguration& config);
  // Valid until the next `ConfigureStreams`.
  const std::vector<HalStream>& hal_streams() const { return hal_streams_; }

  // `request.output_buffers` name the streams; their buffers are filled in here, or when the
  // library asks for them. -ETIMEDOUT when none becomes free within a second; -ENODEV without a
  // configuration. -EINVAL for broken metadata. A failed request takes its buffers back.
  status_t ProcessRequest(CaptureRequest request);
  // One batch of a high-speed session, which is taken or refused as a whole.
  status_t ProcessRequests(std::vector<CaptureRequest> requests);
  // The caller has read a delivered buffer, or seen that it failed.
  void ReturnBuffer(const StreamBuffer& buffer);
  // Blocks until every open request is answered. Never from a callback, which it would wait for.
  status_t Flush();
  // The application has stopped a repeating request, whose last frame this was.
  void NotifyRepeatingRequestEnd(uint32_t frame_number);

 private:
  CameraSession(std::unique_ptr<CameraDeviceSessionHwl> hwl, const HalCameraMetadata& characteristics,
                CaptureSessionFactory* capture_sessions, ProcessCaptureResultFunc process_capture_result,
                NotifyFunc notify, LatencyProfile opening);

  SessionCallbacks MakeSessionCallbacks();
  std::unique_ptr<CaptureSession> CreateCaptureSession(const StreamConfiguration& config);
  status_t Configure(const StreamConfiguration& config) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  status_t AllocateBuffers(const StreamConfiguration& config);
  // Ends the capture session and makes the library forget its buffers, which stay allocated.
  void EndCaptureSession() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void Unconfigure() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  status_t Prepare(CaptureRequest& request, std::vector<StreamBuffer>* taken) ABSL_SHARED_LOCKS_REQUIRED(mutex_);
  status_t AttachBuffers(std::vector<StreamBuffer>& outputs, std::vector<StreamBuffer>* taken)
      ABSL_SHARED_LOCKS_REQUIRED(mutex_);
  void OnResult(std::unique_ptr<CaptureResult> result);
  LatencyProfile TakeProfile();

  CaptureSessionFactory* const capture_sessions_;
  const ProcessCaptureResultFunc process_capture_result_;
  const NotifyFunc notify_;
  const bool buffers_on_demand_;

  StreamBufferPool buffers_;                     // outlives the library's session
  std::unique_ptr<CameraDeviceSessionHwl> hwl_;  // never null until the end
  ZoomRatioMapper zoom_ratio_mapper_;            // unchanged once the session is open

  platform::SharedMutex mutex_;  // shared by requests and flushes, exclusive while configuring
  std::unique_ptr<CaptureSession> capture_session_ ABSL_GUARDED_BY(mutex_);
  std::vector<HalStream> hal_streams_;  // also read without it, between configurations
  std::set<int32_t> on_demand_streams_ ABSL_GUARDED_BY(mutex_);

  platform::Mutex profile_mutex_;  // taken last
  // Of the opening or the latest configuration, while no picture has come since.
  LatencyProfile until_first_picture_ ABSL_GUARDED_BY(profile_mutex_);
};

}  // namespace android::vorivu_camera_hal
