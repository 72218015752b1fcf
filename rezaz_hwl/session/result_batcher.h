// Holds back what the frames of a high-speed batch report until the batch is complete, since the framework takes it
// together. Each pipeline has one.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "platform/camera_framework/camera_device_session_hwl.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz_hwl/session/intermediate_result.h"
#include "rezaz_hwl/zch.h"

namespace rezaz {

// Thread-safe. The framework is called without a lock.
class ResultBatcher {
 public:
  enum ResultKind { kPartialMetadata, kFinalMetadata, kImages, kResultKinds };

  // With a size of 1 everything goes on at once. The callback outlives the batcher.
  ResultBatcher(const zch::HwlPipelineCallback& callback, size_t batch_size)
      : callback_(callback), batch_size_(batch_size) {}

  // The frames are announced when they are submitted, in ascending order. TakeFrame tells a frame's position once and
  // forgets those before it; none for a frame of no batch.
  void AddFrame(uint32_t frame_number, BatchPosition position);
  std::optional<BatchPosition> TakeFrame(uint32_t frame_number);

  void Add(zch::ShutterMessage message, BatchPosition position);
  void Add(ResultKind kind, std::unique_ptr<zch::HwlPipelineResult> result, BatchPosition position);

  // These deliver a batch that will never be complete.
  void ReleaseMessages();
  void Release(ResultKind kind);
  void ReleaseAll();

 private:
  using ResultList = std::vector<std::unique_ptr<zch::HwlPipelineResult>>;

  // What is to be delivered now.
  template <typename Item>
  std::vector<Item> TakeIfDue(std::vector<Item>& held, bool ends_batch) const {
    if (!ends_batch && held.size() < batch_size_) return {};
    return std::exchange(held, {});
  }

  const zch::HwlPipelineCallback& callback_;
  const size_t batch_size_;

  Mutex batch_mutex_;
  std::deque<std::pair<uint32_t, BatchPosition>> batch_frames_ ABSL_GUARDED_BY(batch_mutex_);
  std::vector<zch::NotifyMessage> batched_messages_ ABSL_GUARDED_BY(batch_mutex_);
  std::array<ResultList, kResultKinds> batched_results_ ABSL_GUARDED_BY(batch_mutex_);
};

}  // namespace rezaz
