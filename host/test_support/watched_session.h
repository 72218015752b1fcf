// An open camera whose callbacks are held to the framework's rules; a breach fails the running test.
//
// - A request gets one shutter, or the error that stands for it, before anything else.
// - Shutters and final metadata come in the order of the requests.
// - Each of its buffers comes back exactly once.
// - No picture comes for a request that was reported as lost.
// - Nothing comes for a request that has ended or was refused.
// - When a flush, a reconfiguration or the close returns, every request accepted before it has ended.
//
// Thread-safe.
#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "host/camera_service.h"
#include "platform/thread/mutex.h"

namespace host {

struct SessionOptions {
  hal::RequestTemplate request_template = hal::RequestTemplate::kPreview;
  std::vector<std::string> settings = {};  // as for --set: the session's parameters, and every request's
  hal::StreamConfigurationMode mode = hal::StreamConfigurationMode::kNormal;
  std::function<void(hal::HalCameraMetadata&)> spoil_settings = nullptr;  // the same, in ways that have no text
  bool may_be_refused = false;                                            // then all requests are refused too
  // Changes each request before it is sent, one at a time.
  std::function<void(hal::CaptureRequest&)> on_request = nullptr;
  // They see what comes while the buffers are still the test's, and must not call the session.
  std::function<void(const hal::CaptureResult&, std::span<const hal::HalStream>)> on_result = nullptr;
  std::function<void(const hal::NotifyMessage&)> on_message = nullptr;
};

class WatchedSession {
 public:
  struct Counts {
    int accepted = 0;
    int ended = 0;
    int good = 0;  // ended without any error
  };

  // Opens the camera and configures the streams.
  WatchedSession(const Camera& camera, std::vector<hal::Stream> streams, SessionOptions options = {});
  ~WatchedSession() { Close(); }

  // Waits, as the framework does, while all buffers are in use. `spoil` may change the request first.
  android::status_t Submit(const std::function<void(hal::CaptureRequest&)>& spoil = nullptr);
  // One list of requests, as a high-speed session gets them; only the first asks for more than the video.
  android::status_t SubmitBatch(int size);
  // Tells the camera that the requests so far were a repeating one, which the application has stopped.
  void StopRepeating();
  void WaitUntilAllEnded();
  bool AllEndWithin(std::chrono::seconds limit);
  void Flush();
  android::status_t Configure(std::vector<hal::Stream> streams);
  void Reopen();
  void Close();

  Counts counts() const;

 private:
  struct Request {
    std::set<int32_t> awaited_streams;  // by their keys
    bool accepted = false;
    bool notified = false;
    bool lost = false;  // as a whole, so that no picture may come
    uint32_t metadata_parts = 0;
    bool failed = false;
  };

  using Requests = std::vector<hal::CaptureRequest>;

  android::status_t SubmitAll(const std::function<bool()>& has_buffers, int count,
                              const std::function<void(hal::CaptureRequest&)>& spoil,
                              const std::function<android::status_t(hal::CameraSession&, Requests)>& process);
  void OpenLocked() ABSL_EXCLUSIVE_LOCKS_REQUIRED(session_mutex_);
  android::status_t ConfigureLocked() ABSL_EXCLUSIVE_LOCKS_REQUIRED(session_mutex_);
  void CloseLocked() ABSL_EXCLUSIVE_LOCKS_REQUIRED(session_mutex_);
  std::vector<uint32_t> AcceptedFrames() const;
  void ExpectEnded(const std::vector<uint32_t>& frames, const char* after) const;
  void Wait(const std::function<bool()>& is_over);
  // Of a group, any stream may deliver in the place of the one that was asked for.
  int32_t KeyOf(int32_t stream_id) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  bool HasFreeBuffers() const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) ABSL_SHARED_LOCKS_REQUIRED(session_mutex_);

  void OnResult(const hal::CaptureResult& result);
  void OnMessage(const hal::NotifyMessage& message);
  Request* Find(uint32_t frame, const char* what) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void EndIfComplete(uint32_t frame) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  const Camera& camera_;
  const SessionOptions options_;
  const uint32_t partial_result_count_;

  platform::Mutex submit_mutex_;  // keeps frame numbers in order; taken first
  uint32_t next_frame_ ABSL_GUARDED_BY(submit_mutex_) = 0;

  platform::SharedMutex session_mutex_;  // taken before mutex_
  std::unique_ptr<hal::CameraSession> session_ ABSL_GUARDED_BY(session_mutex_);
  std::vector<hal::Stream> streams_ ABSL_GUARDED_BY(session_mutex_);
  std::unique_ptr<hal::HalCameraMetadata> settings_ ABSL_GUARDED_BY(session_mutex_);
  // A stabilised video comes long after the rest of its frame, and has buffers for that.
  std::optional<int32_t> video_stream_ ABSL_GUARDED_BY(session_mutex_);
  size_t max_open_ ABSL_GUARDED_BY(session_mutex_) = 1;  // frames that await more than their video
  size_t max_open_videos_ ABSL_GUARDED_BY(session_mutex_) = 1;

  mutable platform::Mutex mutex_;
  platform::CondVar request_changed_;
  hal::CameraSession* buffer_owner_ ABSL_GUARDED_BY(mutex_) = nullptr;
  std::map<uint32_t, Request> open_ ABSL_GUARDED_BY(mutex_);
  std::map<int32_t, int32_t> groups_ ABSL_GUARDED_BY(mutex_);  // by stream
  int64_t last_shutter_ ABSL_GUARDED_BY(mutex_) = -1;
  int64_t last_final_metadata_ ABSL_GUARDED_BY(mutex_) = -1;
  Counts counts_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace host
