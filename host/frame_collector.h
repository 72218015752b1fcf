// Gathers what the camera sends in bits into whole frames, and holds the submitter back while enough are open.
// Thread-safe: one thread opens frames, the camera's threads fill them, and one takes them.
#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "platform/camera_framework/hal_types.h"
#include "platform/thread/mutex.h"

namespace host {

namespace hal = android::vorivu_camera_hal;

struct Frame {
  uint32_t number = 0;
  bool lost = false;                                                              // as a whole
  std::unique_ptr<hal::HalCameraMetadata> metadata;                               // all parts that came; never null
  std::map<int32_t, hal::StreamBuffer> buffers;                                   // by stream, failed ones too
  std::map<uint32_t, std::unique_ptr<hal::HalCameraMetadata>> physical_metadata;  // by camera; never null
};

class FrameCollector {
 public:
  explicit FrameCollector(uint32_t partial_result_count) : partial_result_count_(partial_result_count) {}

  // Waits until fewer than `limit` frames are open. False once stopped.
  bool Open(uint32_t number, size_t num_buffers, size_t limit);

  void AddResult(std::unique_ptr<hal::CaptureResult> result);
  void AddMessage(const hal::NotifyMessage& message);

  // The frame once its shutter, metadata and buffers have come or failed. It stays open. Nothing when stopped, or when
  // the camera has been silent for `patience`.
  std::optional<Frame> Take(uint32_t number, std::chrono::milliseconds patience);
  void Close(uint32_t number);

  // Ends all waiting. The first reason is kept.
  void Stop(std::string reason);
  std::optional<std::string> stop_reason() const;

 private:
  struct OpenFrame {
    Frame frame;
    size_t num_buffers = 0;
    bool has_shutter = false;
    bool has_metadata = false;
  };

  // Null for a frame that is not open or was taken. Notes that the camera is alive.
  OpenFrame* HearOf(uint32_t number) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  const uint32_t partial_result_count_;
  mutable platform::Mutex mutex_;
  platform::CondVar changed_;
  std::map<uint32_t, OpenFrame> open_ ABSL_GUARDED_BY(mutex_);
  std::chrono::seconds silence_ ABSL_GUARDED_BY(mutex_){};
  std::optional<std::string> stop_reason_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace host
