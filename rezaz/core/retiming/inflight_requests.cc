#include "rezaz/core/retiming/inflight_requests.h"

#include <algorithm>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/time/time.h"

namespace rezaz {
namespace {

// Ns; nothing under automatic exposure. A frame may last far longer than its exposure.
std::optional<int64_t> GetManualFrameTime(const InflightRequest& request) {
  const CameraMetadata* const settings = request.request().request_metadata().get();
  if (settings == nullptr || settings->GetFirst<uint8_t>(ANDROID_CONTROL_AE_MODE) != ANDROID_CONTROL_AE_MODE_OFF)
    return std::nullopt;
  return std::max(settings->GetFirst<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME),
                  settings->GetFirst<int64_t>(ANDROID_SENSOR_FRAME_DURATION));
}

}  // namespace

size_t InflightRequests::Add(InflightRequest request) {
  MutexLock lock(mutex_);
  ++frame_count_;
  // Streams whose images come through another node are counted too. Theirs only grow, and nobody asks for them.
  for (const int32_t stream_id : request.request().requested_output_streams()) ++image_count_by_stream_[stream_id];
  requests_.push_back(std::move(request));
  return requests_.size() - std::ranges::count_if(requests_, &InflightRequest::IsAnswered);
}

InflightRequest* InflightRequests::Find(int64_t frame_number) {
  const auto it = std::ranges::lower_bound(requests_, frame_number, {}, &InflightRequest::frame_number);
  return it != requests_.end() && it->frame_number() == frame_number ? &*it : nullptr;
}

StatusOr<bool> InflightRequests::AcceptShutter(int64_t frame_number,
                                               absl::FunctionRef<StatusOr<std::optional<ShutterInfo>>()> read) {
  MutexLock lock(mutex_);
  InflightRequest* const request = Find(frame_number);
  if (request == nullptr) return false;
  std::optional<ShutterInfo> shutter;
  if (!request->flushed()) {
    ASSIGN_OR_RETURN(shutter, read());
  }
  request->AcceptShutter(std::move(shutter), std::get<std::deque<ShutterResponse>>(responses_),
                         std::get<std::deque<ImageResponse>>(responses_));
  --frame_count_;
  return true;
}

void InflightRequests::AcceptMetadata(int64_t frame_number, bool early,
                                      std::shared_ptr<const CameraMetadata> metadata) {
  MutexLock lock(mutex_);
  InflightRequest* const request = Find(frame_number);
  if (request == nullptr) return;
  auto& responses = std::get<std::deque<MetadataResponse>>(responses_);
  if (early) {
    request->AcceptEarlyMetadata(std::move(metadata), responses);
  } else {
    request->AcceptFinalMetadata(std::move(metadata), responses);
  }
}

void InflightRequests::AcceptImage(int64_t frame_number, int32_t stream_id, std::optional<FilledImage> image) {
  MutexLock lock(mutex_);
  InflightRequest* const request = Find(frame_number);
  if (request == nullptr) return;
  request->AcceptImage(stream_id, std::move(image), std::get<std::deque<ImageResponse>>(responses_));
}

void InflightRequests::MarkSent(ResponseState* state) {
  MutexLock lock(mutex_);
  state->stage = ResponseState::Stage::kSent;
}

void InflightRequests::OnSent(const ImageResponse& response) {
  MutexLock lock(mutex_);
  response.state->stage = ResponseState::Stage::kSent;
  --image_count_by_stream_[response.stream_id];
}

std::optional<InflightRequests::Retired> InflightRequests::RetireOldest() {
  const auto asks_for_normal = [](const InflightRequest& request) {
    return request.requested_power_mode == PowerMode::kNormal;
  };
  MutexLock lock(mutex_);
  if (requests_.empty() || !requests_.front().IsComplete()) return std::nullopt;
  Retired retired = {.request = std::move(requests_.front()), .was_counted = response_rate_.is_open()};
  requests_.pop_front();
  last_manual_frame_time_ = GetManualFrameTime(retired.request);
  retired.rate_report = response_rate_.Count(retired.request.HadError(), GetCurrentBootTimeNanos());
  retired.stays_in_standby =
      retired.request.requested_power_mode == PowerMode::kStandby && std::ranges::none_of(requests_, asks_for_normal);
  if (requests_.empty()) retired_.SignalAll();
  return retired;
}

std::deque<InflightRequest> InflightRequests::AbandonAll() {
  MutexLock lock(mutex_);
  responses_ = {};
  frame_count_ = 0;
  image_count_by_stream_.clear();
  response_rate_ = {};
  last_manual_frame_time_.reset();
  retired_.SignalAll();
  return std::exchange(requests_, {});
}

std::optional<std::pair<int64_t, uint32_t>> InflightRequests::MarkFlushed() {
  MutexLock lock(mutex_);
  for (InflightRequest& request : requests_) request.MarkFlushed();
  if (requests_.empty()) return std::nullopt;
  return std::pair(requests_.front().frame_number(), requests_.front().request().request_id());
}

void InflightRequests::WaitUntilEmpty() {
  MutexLock lock(mutex_);
  while (!requests_.empty()) retired_.Wait(mutex_);
}

std::optional<ResponseRateWindow::Report> InflightRequests::CloseResponseRate() {
  MutexLock lock(mutex_);
  return response_rate_.Close(GetCurrentBootTimeNanos());
}

size_t InflightRequests::size() const {
  MutexLock lock(mutex_);
  return requests_.size();
}

uint32_t InflightRequests::GetFrameCount() const {
  MutexLock lock(mutex_);
  return frame_count_;
}

uint32_t InflightRequests::GetImageCount(int32_t stream_id) const {
  MutexLock lock(mutex_);
  const auto count = image_count_by_stream_.find(stream_id);
  return count != image_count_by_stream_.end() ? count->second : 0;
}

std::optional<uint32_t> InflightRequests::GetOldestRequestId() const {
  MutexLock lock(mutex_);
  if (requests_.empty()) return std::nullopt;
  return requests_.front().request().request_id();
}

std::optional<int64_t> InflightRequests::GetLongestManualExposure() const {
  MutexLock lock(mutex_);
  std::optional<int64_t> longest = last_manual_frame_time_;
  for (const InflightRequest& request : requests_) longest = std::max(longest, GetManualFrameTime(request));
  return longest;
}

bool InflightRequests::HasResponsesBeingSent() const {
  MutexLock lock(mutex_);
  return std::ranges::any_of(requests_, &InflightRequest::HasResponsesBeingSent);
}

void InflightRequests::Dump(std::ostream& out) const {
  // A copy: the stream may be a pipe that nobody reads.
  const std::deque<InflightRequest> requests = [&] {
    MutexLock lock(mutex_);
    return requests_;
  }();
  if (requests.empty()) {
    out << "-- No pending requests --\n";
    return;
  }
  const auto dump_all = [&](void (InflightRequest::*dump)(std::ostream&) const) {
    for (const InflightRequest& request : requests) {
      out << " Request frame absolute frame number: " << request.frame_number() << "\n";
      (request.*dump)(out);
      out << "\n";
    }
  };
  out << "-- Metadata Response states for current requests --\n";
  dump_all(&InflightRequest::DumpMetadataStates);
  out << "-- Image Response states for current requests --\n";
  dump_all(&InflightRequest::DumpImageStates);
  out << "-- Current request framework request ids --\n";
  for (const InflightRequest& request : requests) out << " - " << request.request().request_id() << "\n";
}

}  // namespace rezaz
