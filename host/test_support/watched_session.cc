/*
 * Sends requests to a camera session and checks its callbacks against a record of what is still
 * open. SubmitAll() enters requests in open_ before the camera sees them; OnMessage() and
 * OnResult() tick off shutter, metadata and buffers there, and EndIfComplete() removes a request
 * that awaits nothing more. These changes wake whoever waits on request_changed_. Locks are taken
 * in the order submit_mutex_, session_mutex_, mutex_; the callbacks take only mutex_, because they
 * may come while another thread holds the other two.
 */
#include "host/test_support/watched_session.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "host/request_settings.h"
#include "platform/android/log.h"
#include "platform/camera_framework/hal_utils.h"

namespace host {

using android::OK;
using android::status_t;

WatchedSession::WatchedSession(const Camera& camera, std::vector<hal::Stream> streams, SessionOptions options)
    : camera_(camera),
      options_(std::move(options)),
      partial_result_count_(camera.Characteristic<int32_t>(ANDROID_REQUEST_PARTIAL_RESULT_COUNT, 1)),
      streams_(std::move(streams)) {
  // No other thread can use the object yet, so the lock that OpenLocked() requires is not taken.
  OpenLocked();
}

status_t WatchedSession::Submit(const std::function<void(hal::CaptureRequest&)>& spoil) {
  const auto has_buffers = [this] {
    // The thread-safety analysis looks at a lambda on its own, so the locks that SubmitAll() and
    // Wait() hold are asserted here.
    session_mutex_.AssertReaderHeld();
    mutex_.AssertHeld();
    return HasFreeBuffers();
  };
  return SubmitAll(has_buffers, 1, spoil, [](hal::CameraSession& session, Requests requests) {
    return session.ProcessRequest(std::move(requests[0]));
  });
}

status_t WatchedSession::SubmitBatch(int size) {
  // SubmitAll() calls this one object for the whole list, so index counts its requests: the first
  // keeps all buffers, the others only the video's. Without a video stream, all keep theirs.
  const auto keep_video = [this, index = 0](hal::CaptureRequest& request) mutable {
    session_mutex_.AssertReaderHeld();
    if (index++ == 0 || !video_stream_) return;
    std::erase_if(request.output_buffers,
                  [video = video_stream_](const auto& buffer) { return buffer.stream_id != video; });
  };
  const auto has_buffers = [&] {
    session_mutex_.AssertReaderHeld();
    mutex_.AssertHeld();
    // With room for 8 videos, a batch of 4 goes out at 4 open frames and waits at 5. A batch
    // larger than the room goes out once nothing is open, instead of waiting forever.
    return open_.empty() || open_.size() + size <= max_open_videos_;
  };
  return SubmitAll(has_buffers, size, keep_video, [](hal::CameraSession& session, Requests requests) {
    return session.ProcessRequests(std::move(requests));
  });
}

status_t WatchedSession::SubmitAll(const std::function<bool()>& has_buffers, int count,
                                   const std::function<void(hal::CaptureRequest&)>& spoil,
                                   const std::function<status_t(hal::CameraSession&, Requests)>& process) {
  platform::MutexLock submitting(submit_mutex_);
  platform::ReaderLock using_session(session_mutex_);
  if (session_ == nullptr) return -ENODEV;
  // submit_mutex_ stays held from here to the end, so no other submission can use up the room that
  // was found.
  Wait(has_buffers);

  Requests requests(count);
  std::vector<uint32_t> frames;  // those that were not open before
  for (hal::CaptureRequest& request : requests) {
    request = {next_frame_++, hal::HalCameraMetadata::Clone(settings_.get())};
    for (const hal::Stream& stream : streams_) request.output_buffers.push_back({.stream_id = stream.id});
    if (options_.on_request) options_.on_request(request);
    if (spoil) spoil(request);
    platform::MutexLock lock(mutex_);
    Request expected;
    for (const hal::StreamBuffer& buffer : request.output_buffers) {
      expected.awaited_streams.insert(KeyOf(buffer.stream_id));
    }
    // The entry must exist before process(), since callbacks may come before that returns. If
    // spoil reused the number of an open frame, emplace() leaves that entry alone and the number
    // stays out of frames, so a refusal below does not erase the earlier request.
    if (open_.emplace(request.frame_number, expected).second) frames.push_back(request.frame_number);
  }
  const status_t status = process(*session_, std::move(requests));

  platform::MutexLock lock(mutex_);
  for (const uint32_t frame : frames) {
    const auto open = open_.find(frame);
    if (status == OK) {
      ++counts_.accepted;
      // The request may have ended before process() returned; then it only counts as accepted.
      if (open != open_.end()) open->second.accepted = true;
      continue;
    }
    EXPECT_TRUE(open != open_.end() && !open->second.notified) << "frame " << frame << " was both refused and answered";
    open_.erase(frame);
    request_changed_.SignalAll();
  }
  return status;
}

void WatchedSession::StopRepeating() {
  platform::MutexLock submitting(submit_mutex_);
  platform::ReaderLock using_session(session_mutex_);
  // Frame numbers start at 0: after three requests next_frame_ is 3, and the last one sent is 2.
  if (session_ != nullptr && next_frame_ > 0) session_->NotifyRepeatingRequestEnd(next_frame_ - 1);
}

void WatchedSession::WaitUntilAllEnded() {
  Wait([this] {
    mutex_.AssertHeld();
    return open_.empty();
  });
}

bool WatchedSession::AllEndWithin(std::chrono::seconds limit) {
  platform::MutexLock lock(mutex_);
  return request_changed_.WaitFor(mutex_, limit, [this] {
    mutex_.AssertHeld();
    return open_.empty();
  });
}

// Ends the process at the 61st second in vain, naming the lowest open frame.
void WatchedSession::Wait(const std::function<bool()>& is_over) {
  platform::MutexLock lock(mutex_);
  // Second by second: a process that was stopped for a while has missed only one of them.
  for (int seconds = 0; !request_changed_.WaitFor(mutex_, std::chrono::seconds(1), is_over); ++seconds)
    CHECK_LT(seconds, 60) << "Frame " << open_.begin()->first << " does not end";
}

int32_t WatchedSession::KeyOf(int32_t stream_id) const {
  const auto group = groups_.find(stream_id);
  // Group 0 becomes -1 and group 3 becomes -4, apart from stream ids as long as those are not
  // negative. A request that lists several streams of one group thus awaits a single buffer for
  // them.
  return group != groups_.end() ? -1 - group->second : stream_id;
}

bool WatchedSession::HasFreeBuffers() const {
  // A frame that lacks nothing but its video does not count against max_open_, only against
  // max_open_videos_. With limits of 4 and 12 and 10 frames open, 7 of them waiting just for
  // video, 3 < 4 and 10 < 12 let another request go.
  const auto awaits_more_than_video = [this](const auto& entry) {
    session_mutex_.AssertReaderHeld();
    const Request& request = entry.second;
    return !request.notified || request.metadata_parts < partial_result_count_ || !video_stream_ ||
           request.awaited_streams != std::set{*video_stream_};
  };
  return std::ranges::count_if(open_, awaits_more_than_video) < max_open_ &&
         (!video_stream_ || open_.size() < max_open_videos_);
}

void WatchedSession::Flush() {
  platform::ReaderLock using_session(session_mutex_);
  if (session_ == nullptr) return;
  const std::vector<uint32_t> frames = AcceptedFrames();
  EXPECT_EQ(session_->Flush(), OK);
  ExpectEnded(frames, "the flush");
}

status_t WatchedSession::Configure(std::vector<hal::Stream> streams) {
  platform::MutexLock changing_session(session_mutex_);
  // Kept even without a session, so that a later Reopen() configures them.
  streams_ = std::move(streams);
  return session_ == nullptr ? -ENODEV : ConfigureLocked();
}

void WatchedSession::Reopen() {
  platform::MutexLock changing_session(session_mutex_);
  // Frame numbers and the last shutter carry on into the new session, so the order is checked
  // across both.
  CloseLocked();
  OpenLocked();
}

void WatchedSession::Close() {
  platform::MutexLock changing_session(session_mutex_);
  CloseLocked();
}

WatchedSession::Counts WatchedSession::counts() const {
  platform::MutexLock lock(mutex_);
  return counts_;
}

void WatchedSession::OpenLocked() {
  session_ = camera_.Open([this](auto result) { OnResult(*result); }, [this](const auto& any) { OnMessage(any); });
  if (session_ == nullptr && options_.may_be_refused) return;
  ASSERT_NE(session_, nullptr);
  ASSERT_EQ(session_->hwl()->ConstructDefaultRequestSettings(options_.request_template, &settings_), OK);
  std::string error;
  const std::unique_ptr<hal::HalCameraMetadata> changes = ParseSettings(options_.settings, &error);
  CHECK(changes != nullptr) << error;
  ASSERT_EQ(settings_->Append(changes->GetRawCameraMetadata()), OK);
  if (options_.spoil_settings) options_.spoil_settings(*settings_);
  {
    platform::MutexLock lock(mutex_);
    // Callbacks reach the session through this pointer under mutex_. They could not wait for
    // session_mutex_, which a reconfiguration or close holds exclusively while results still come
    // in.
    buffer_owner_ = session_.get();
  }
  const status_t status = ConfigureLocked();
  if (!options_.may_be_refused) ASSERT_EQ(status, OK);
}

status_t WatchedSession::ConfigureLocked() {
  const std::vector<uint32_t> frames = AcceptedFrames();
  const status_t status =
      session_->ConfigureStreams({.streams = streams_,
                                  .operation_mode = options_.mode,
                                  .session_params = hal::HalCameraMetadata::Clone(settings_.get())});
  ExpectEnded(frames, "the reconfiguration");
  {
    platform::MutexLock lock(mutex_);
    // Replaced only after the call, because results that arrive during it belong to requests keyed
    // by the old groups.
    groups_.clear();
    for (const hal::Stream& stream : streams_) {
      if (stream.is_physical_camera_stream && stream.group_id >= 0) groups_[stream.id] = stream.group_id;
    }
  }
  // The pipeline depth is the upper limit, and each stream but the video lowers it to its own
  // buffers: depth 8 with streams of 6 and 4 gives 4. A stream that was not asked for counts too.
  max_open_ = camera_.Characteristic<uint8_t>(ANDROID_REQUEST_PIPELINE_MAX_DEPTH, 1);
  video_stream_.reset();
  for (const hal::HalStream& stream : session_->hal_streams()) {
    const auto wanted = std::ranges::find(streams_, stream.id, &hal::Stream::id);
    if (wanted != streams_.end() && hal::IsVideoStream(*wanted)) {
      video_stream_ = stream.id;
      max_open_videos_ = stream.max_buffers;
    } else {
      max_open_ = std::min<size_t>(max_open_, stream.max_buffers);
    }
  }
  return status;
}

void WatchedSession::CloseLocked() {
  const std::vector<uint32_t> frames = AcceptedFrames();
  session_.reset();
  ExpectEnded(frames, "the close");
}

std::vector<uint32_t> WatchedSession::AcceptedFrames() const {
  platform::MutexLock lock(mutex_);
  std::vector<uint32_t> frames;
  for (const auto& [frame, request] : open_) {
    // A request whose submission has not returned is left out, since a flush running beside it
    // need not have ended it.
    if (request.accepted) frames.push_back(frame);
  }
  return frames;
}

void WatchedSession::ExpectEnded(const std::vector<uint32_t>& frames, const char* after) const {
  platform::MutexLock lock(mutex_);
  for (const uint32_t frame : frames) EXPECT_FALSE(open_.contains(frame)) << "frame " << frame << " outlived " << after;
}

void WatchedSession::OnResult(const hal::CaptureResult& result) {
  const uint32_t frame = result.frame_number;
  platform::MutexLock lock(mutex_);
  if (options_.on_result) options_.on_result(result, buffer_owner_->hal_streams());
  // Buffers go back before any check, so that a result for an unknown frame does not keep them.
  for (const hal::StreamBuffer& buffer : result.output_buffers) buffer_owner_->ReturnBuffer(buffer);
  Request* const request = Find(frame, "a result");
  if (request == nullptr) return;
  EXPECT_TRUE(request->notified) << "frame " << frame << " has a result before its shutter";

  for (const hal::StreamBuffer& buffer : result.output_buffers) {
    // erase() gives 0 for a stream that was not asked for or has already delivered.
    EXPECT_EQ(request->awaited_streams.erase(KeyOf(buffer.stream_id)), 1)
        << "frame " << frame << ", stream " << buffer.stream_id;
    request->failed |= buffer.status != hal::BufferStatus::kOk;
    EXPECT_FALSE(request->lost && buffer.status == hal::BufferStatus::kOk)
        << "frame " << frame << " was reported as lost, but stream " << buffer.stream_id << " got its picture";
  }
  if (result.result_metadata != nullptr) {
    // The number must rise but may skip: of 3 parts, 1 and then 3 passes, while a second 2 fails.
    EXPECT_GT(result.partial_result, request->metadata_parts) << "frame " << frame;
    EXPECT_LE(result.partial_result, partial_result_count_) << "frame " << frame;
    request->metadata_parts = result.partial_result;
    if (result.partial_result == partial_result_count_) EXPECT_GT(frame, std::exchange(last_final_metadata_, frame));
  }
  EndIfComplete(frame);
}

void WatchedSession::OnMessage(const hal::NotifyMessage& message) {
  const uint32_t frame = std::visit([](const auto& any) { return any.frame_number; }, message);
  const auto* const error = std::get_if<hal::ErrorMessage>(&message);
  ASSERT_TRUE(error == nullptr || error->error_code != hal::ErrorCode::kErrorDevice);
  platform::MutexLock lock(mutex_);
  if (options_.on_message) options_.on_message(message);
  Request* const request = Find(frame, "a message");
  if (request == nullptr) return;

  // The loss of a whole request stands in for its shutter and is held to the same order. Its
  // buffers are still awaited, and each must come back with an error.
  if (error == nullptr || error->error_code == hal::ErrorCode::kErrorRequest) {
    EXPECT_FALSE(std::exchange(request->notified, true)) << "frame " << frame << " has a second shutter";
    EXPECT_GT(frame, std::exchange(last_shutter_, frame));
    request->lost = error != nullptr;
  }
  if (error != nullptr && error->error_code != hal::ErrorCode::kErrorBuffer) {
    EXPECT_LT(request->metadata_parts, partial_result_count_) << "frame " << frame << " lost metadata that it had";
    // Lost metadata counts as complete, or the request could never end. Any part that comes later
    // then fails the checks in OnResult().
    request->metadata_parts = partial_result_count_;
  }
  request->failed |= error != nullptr;
  EndIfComplete(frame);
}

WatchedSession::Request* WatchedSession::Find(uint32_t frame, const char* what) {
  const auto found = open_.find(frame);
  if (found != open_.end()) return &found->second;
  ADD_FAILURE() << what << " came for frame " << frame << ", which is not open";
  return nullptr;
}

void WatchedSession::EndIfComplete(uint32_t frame) {
  // Signalled even if the request stays open, since a shutter or the last metadata alone can make
  // HasFreeBuffers() true. Waiters look again only once the caller releases mutex_.
  request_changed_.SignalAll();
  const Request& request = open_.at(frame);
  if (!request.notified || request.metadata_parts < partial_result_count_ || !request.awaited_streams.empty()) return;
  ++counts_.ended;
  // Read before erase(), which ends the life of what request refers to.
  counts_.good += !request.failed;
  open_.erase(frame);
}

}  // namespace host
