/*
 * Sends requests to a camera session and gathers what comes back, by frame number. Submit enters
 * each request in awaited_, the callbacks OnResult and OnMessage fill in its Photo, and Finish
 * waits for all frames and takes the photos out, so that the next call starts with an empty map.
 * The callbacks share awaited_, last_with_result_ and may_lose_pictures_ with the caller's thread,
 * under mutex_.
 */
#include "host/test_support/photo_session.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <utility>

#include "host/image_file.h"
#include "host/request_settings.h"

namespace host {

PhotoSession::PhotoSession(const Camera& camera, std::vector<hal::Stream> streams, SessionOptions options,
                           WarningWatch& warnings)
    : warnings_(warnings),
      streams_(std::move(streams)),
      white_level_(camera.Characteristic<int32_t>(ANDROID_SENSOR_INFO_WHITE_LEVEL, 0xFFFF)),
      partial_result_count_(camera.Characteristic<int32_t>(ANDROID_REQUEST_PARTIAL_RESULT_COUNT, 1)) {
  // The caller's own handler runs after OnResult has returned, when mutex_ is free again.
  options.on_result = [this, next = options.on_result](const auto& result, auto hal_streams) {
    OnResult(result, hal_streams);
    if (next) next(result, hal_streams);
  };
  options.on_message = [this, next = options.on_message](const auto& message) {
    OnMessage(message);
    if (next) next(message);
  };
  // Comes last, since the callbacks use the members above.
  session_.emplace(camera, streams_, std::move(options));
}

void PhotoSession::Set(const std::vector<std::string>& settings) {
  std::string error;
  const std::unique_ptr<hal::HalCameraMetadata> parsed = ParseSettings(settings, &error);
  CHECK(parsed != nullptr) << error;
  changes_->Append(parsed->GetRawCameraMetadata());
}

void PhotoSession::SetExposure(int64_t nanoseconds, int32_t iso) {
  constexpr int64_t kFrameDuration = 33'333'333;
  changes_->Set<uint8_t>(ANDROID_CONTROL_AE_MODE, ANDROID_CONTROL_AE_MODE_OFF);
  changes_->Set<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME, nanoseconds);
  changes_->Set<int32_t>(ANDROID_SENSOR_SENSITIVITY, iso);
  // A frame lasts at least as long as its exposure: 10 ms keeps the 33.3 ms, 200 ms makes it 200
  // ms.
  changes_->Set<int64_t>(ANDROID_SENSOR_FRAME_DURATION, std::max(nanoseconds, kFrameDuration));
}

std::vector<Photo> PhotoSession::TakeSeries(int count, const EditRequest& edit) {
  for (int i = 0; i < count; ++i) CHECK(Submit(i, /*wants_files=*/true, edit)) << "The camera refused a request";
  return Finish();
}

std::vector<Photo> PhotoSession::Skip(int count, const EditRequest& edit) {
  for (int i = 0; i < count; ++i) CHECK(Submit(i, /*wants_files=*/false, edit)) << "The camera refused a request";
  return Finish();
}

bool PhotoSession::SkipUntil(const std::function<bool(const Photo&)>& is_awaited, int limit) {
  bool found = false;
  int64_t last_judged = -1;
  const auto judge = [&](const Photo& photo) {
    // awaited_ keeps its photos until Finish, so each round meets the earlier ones again; this
    // judges each only once.
    if (found || photo.number <= last_judged) return;
    last_judged = photo.number;
    found = is_awaited(photo);
  };
  for (int i = 0; i < limit && !found && Submit(i, /*wants_files=*/false, nullptr); ++i) {
    // is_awaited runs with mutex_ held here, so it must not use this session.
    platform::MutexLock lock(mutex_);
    for (const auto& [number, awaited] : awaited_) {
      if (number <= last_with_result_) judge(awaited.photo);
    }
  }
  // Frames that were still under way are judged too, so one of them can make this true after the
  // last submission. A copy of judge still changes the same found and last_judged, which it holds
  // by reference.
  std::ranges::for_each(Finish(), judge);
  return found;
}

bool PhotoSession::Settle(int limit) {
  return SkipUntil(
      [](const Photo& photo) {
        // FLASH_REQUIRED also means that exposure has finished its search, in a scene that is
        // dark.
        const auto exposure = photo.Get<uint8_t>(ANDROID_CONTROL_AE_STATE);
        return (exposure == ANDROID_CONTROL_AE_STATE_CONVERGED ||
                exposure == ANDROID_CONTROL_AE_STATE_FLASH_REQUIRED) &&
               photo.Get<uint8_t>(ANDROID_CONTROL_AWB_STATE) == ANDROID_CONTROL_AWB_STATE_CONVERGED;
      },
      limit);
}

void PhotoSession::LeaveOutLostPictures() {
  warnings_.TolerateLostFrames();
  warnings_.Tolerate("reported to upper layer as dropped, reason: IMAGE");
  platform::MutexLock lock(mutex_);
  may_lose_pictures_ = true;
}

bool PhotoSession::Submit(int index, bool wants_files, const EditRequest& edit) {
  const auto is_jpeg = [&](const hal::StreamBuffer& buffer) {
    return streams_.at(buffer.stream_id).format == android::ui::PixelFormat::BLOB;
  };
  const android::status_t status = session_->Submit([&](hal::CaptureRequest& request) {
    request.settings->Append(changes_->GetRawCameraMetadata());
    // When all outputs are JPEGs they stay, as a request needs an output.
    if (!wants_files && !std::ranges::all_of(request.output_buffers, is_jpeg)) {
      std::erase_if(request.output_buffers, is_jpeg);
    }
    // Runs after the session's own settings are in, and what it changes holds for this request
    // only.
    if (edit) edit(index, request);
    platform::MutexLock lock(mutex_);
    // Entered while the request is being made up, so that its results find it however soon they
    // come.
    awaited_[request.frame_number] = {{.number = request.frame_number}, wants_files};
  });
  EXPECT_EQ(status, android::OK) << "request " << index;
  return status == android::OK;
}

std::vector<Photo> PhotoSession::Finish() {
  // Before the lock: the callbacks need mutex_ for the frames to end.
  session_->WaitUntilAllEnded();
  std::vector<Photo> photos;
  platform::MutexLock lock(mutex_);
  for (auto& [number, awaited] : std::exchange(awaited_, {})) {
    if (!awaited.lost) photos.push_back(std::move(awaited.photo));
  }
  return photos;
}

void PhotoSession::OnResult(const hal::CaptureResult& result, std::span<const hal::HalStream> hal_streams) {
  platform::MutexLock lock(mutex_);
  const auto found = awaited_.find(result.frame_number);
  // Frames submitted through watched() have no entry.
  if (found == awaited_.end()) return;
  auto& [photo, wants_files, lost] = found->second;
  if (result.result_metadata != nullptr) photo.result->Append(result.result_metadata->GetRawCameraMetadata());
  // Metadata may come in parts; the one numbered partial_result_count_ completes it, and only then
  // may SkipUntil judge the frame.
  if (result.partial_result == partial_result_count_) last_with_result_ = result.frame_number;
  for (const auto& [camera, metadata] : result.physical_metadata) {
    photo.physical_results[camera] = hal::HalCameraMetadata::Clone(metadata.get());
  }
  for (const hal::StreamBuffer& buffer : result.output_buffers) {
    if (buffer.status != hal::BufferStatus::kOk) {
      EXPECT_TRUE(may_lose_pictures_) << "frame " << photo.number << " lost its picture of stream " << buffer.stream_id;
      // One lost stream leaves out the whole photo, with the pictures of its other streams.
      lost = may_lose_pictures_;
      continue;
    }
    if (!wants_files) continue;
    const hal::HalStream& hal_stream = *std::ranges::find(hal_streams, buffer.stream_id, &hal::HalStream::id);
    photo.files[buffer.stream_id] =
        EncodeImageFile(streams_.at(buffer.stream_id), hal_stream, buffer.buffer, white_level_);
  }
}

void PhotoSession::OnMessage(const hal::NotifyMessage& message) {
  platform::MutexLock lock(mutex_);
  const auto found = awaited_.find(std::visit([](const auto& any) { return any.frame_number; }, message));
  if (found == awaited_.end()) return;
  if (const auto* const error = std::get_if<hal::ErrorMessage>(&message)) {
    // Other errors fail the test even after LeaveOutLostPictures.
    EXPECT_TRUE(may_lose_pictures_ && error->error_code == hal::ErrorCode::kErrorBuffer)
        << "Frame " << found->first << " got error " << static_cast<int>(error->error_code);
  } else {
    found->second.photo.shutter_ns = std::get<hal::ShutterMessage>(message).soe_timestamp;
  }
}

}  // namespace host
