#include "host/frame_collector.h"

namespace host {

using namespace std::chrono_literals;

bool FrameCollector::Open(uint32_t number, size_t num_buffers, size_t limit) {
  platform::MutexLock lock(mutex_);
  while (!stop_reason_ && open_.size() >= limit) changed_.Wait(mutex_);
  if (stop_reason_) return false;
  open_[number] = {.frame = {.number = number, .metadata = hal::HalCameraMetadata::Create(0, 0)},
                   .num_buffers = num_buffers};
  return true;
}

FrameCollector::OpenFrame* FrameCollector::HearOf(uint32_t number) {
  silence_ = 0s;
  changed_.SignalAll();
  const auto found = open_.find(number);
  return found == open_.end() || found->second.frame.metadata == nullptr ? nullptr : &found->second;
}

void FrameCollector::AddResult(std::unique_ptr<hal::CaptureResult> result) {
  platform::MutexLock lock(mutex_);
  OpenFrame* const open = HearOf(result->frame_number);
  if (open == nullptr) return;
  for (const hal::StreamBuffer& buffer : result->output_buffers) open->frame.buffers[buffer.stream_id] = buffer;
  for (auto& [camera, metadata] : result->physical_metadata) {
    if (metadata != nullptr) open->frame.physical_metadata[camera] = std::move(metadata);
  }
  if (result->result_metadata == nullptr) return;
  open->frame.metadata->Append(result->result_metadata->GetRawCameraMetadata());
  open->has_metadata |= result->partial_result >= partial_result_count_;
}

void FrameCollector::AddMessage(const hal::NotifyMessage& message) {
  const auto* const error = std::get_if<hal::ErrorMessage>(&message);
  if (error != nullptr && error->error_code == hal::ErrorCode::kErrorDevice) {
    return Stop("the camera failed; the log above says why");
  }
  platform::MutexLock lock(mutex_);
  OpenFrame* const open = HearOf(std::visit([](const auto& any) { return any.frame_number; }, message));
  if (open == nullptr) return;
  if (error == nullptr) {
    open->has_shutter = true;
  } else if (error->error_code == hal::ErrorCode::kErrorRequest) {
    open->frame.lost = open->has_shutter = open->has_metadata = true;
  } else if (error->error_code == hal::ErrorCode::kErrorResult) {
    open->has_metadata = true;
  }
}

std::optional<Frame> FrameCollector::Take(uint32_t number, std::chrono::milliseconds patience) {
  platform::MutexLock lock(mutex_);
  silence_ = 0s;  // the taker may have kept the camera waiting
  while (!stop_reason_) {
    if (const auto found = open_.find(number); found != open_.end()) {
      OpenFrame& open = found->second;
      if (open.has_shutter && open.has_metadata && open.frame.buffers.size() >= open.num_buffers) {
        return std::move(open.frame);
      }
    }
    if (silence_ >= patience) break;
    // Second by second: a process that was stopped for a while has missed only one of them.
    if (!changed_.WaitUntil(mutex_, std::chrono::steady_clock::now() + 1s)) silence_ += 1s;
  }
  return std::nullopt;
}

void FrameCollector::Close(uint32_t number) {
  platform::MutexLock lock(mutex_);
  open_.erase(number);
  changed_.SignalAll();
}

void FrameCollector::Stop(std::string reason) {
  platform::MutexLock lock(mutex_);
  if (!stop_reason_) stop_reason_ = std::move(reason);
  changed_.SignalAll();
}

std::optional<std::string> FrameCollector::stop_reason() const {
  platform::MutexLock lock(mutex_);
  return stop_reason_;
}

}  // namespace host
