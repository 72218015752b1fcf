// Decides when a camera's results and notifications may go to the framework. It is the logic of
// `ResultDispatcher` without the thread, and is not thread-safe.
//
// Each frame awaits one notification, every part of its metadata, and one buffer per requested
// stream; the requested streams of a group count as one unless the configuration is concurrent.
//   - Notifications go in the order of the requests, and before anything else of their frame.
//   - A frame's metadata parts go in ascending order; parts of the same number, in frame order.
//   - The buffers of a stream or group go in frame order.
//   - kErrorRequest stands for the notification and the metadata, kErrorResult for the metadata that
//     is still missing; the buffers are still awaited. What comes after its loss was reported is
//     dropped, and so is a second report of the same loss.
//   - kErrorBuffer and kErrorDevice go at once.
#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <utility>
#include <variant>
#include <vector>

#include "absl/container/inlined_vector.h"
#include "platform/camera_framework/hal_types.h"

namespace android::vorivu_camera_hal {

class ResultSequencer {
 public:
  struct PendingBufferOverride {
    uint32_t frame_number;
    std::vector<StreamGroupState> stream_groups;
  };
  using Delivery = std::variant<NotifyMessage, std::unique_ptr<CaptureResult>, PendingBufferOverride>;

  ResultSequencer(uint32_t partial_result_count, const StreamConfiguration& config);

  // -EEXIST for a frame that is pending.
  status_t AddRequest(const CaptureRequest& request);
  // Stop waiting for the frame, or for all frames; what is held of them becomes deliverable.
  void RemoveRequest(uint32_t frame_number);
  void RemoveAllRequests();

  // -ENOENT for a frame that is not pending, whose news are deliverable at once. -EINVAL for a
  // second shutter or a metadata part that the frame does not await, which are dropped.
  status_t AddResult(std::unique_ptr<CaptureResult> result);
  status_t AddShutter(const ShutterMessage& shutter);
  status_t AddError(const ErrorMessage& error);
  // The frame also awaits the named streams from now on.
  status_t AddOverride(PendingBufferOverride override);

  bool HasDeliverable() const { return !deliverable_.empty(); }
  std::vector<Delivery> TakeDeliverable() { return std::exchange(deliverable_, {}); }

 private:
  // A stream, or a group whose streams count as one.
  struct BufferKey {
    bool is_group;
    int32_t id;
    auto operator<=>(const BufferKey&) const = default;
  };

  enum class BufferState { kAwaited, kHeld, kGone };
  struct BufferSlot {
    BufferState state = BufferState::kAwaited;
    StreamBuffer buffer;
  };

  struct Frame {
    uint32_t number = 0;
    std::optional<NotifyMessage> notification;
    bool notified = false;  // the notification has gone

    uint32_t next_part = 1;  // the first one that has not gone
    std::map<uint32_t, std::unique_ptr<CaptureResult>> parts;
    bool metadata_lost = false;
    std::optional<ErrorMessage> loss_report;  // goes in place of the last part

    std::map<BufferKey, BufferSlot> buffers;
    std::vector<StreamBuffer> other_output_buffers;  // here without being awaited
    std::vector<StreamBuffer> input_buffers;
  };

  // What the frames before the one at hand still owe, and so hold back.
  struct Backlog {
    uint32_t first_open_part;
    absl::InlinedVector<BufferKey, 4> buffers;
  };

  BufferKey KeyOf(int32_t stream_id) const;
  Frame* FindFrame(uint32_t frame_number);
  bool WasLost(uint32_t frame_number) const;
  status_t HoldMetadata(Frame& frame, std::unique_ptr<CaptureResult> result);
  void HoldBuffers(Frame& frame, CaptureResult& result);
  void RecordLoss(Frame& frame, const ErrorMessage& error);

  // Moves whatever may go now to `deliverable_` and forgets the frames that are done.
  void Advance();
  void ReleaseNotification(Frame& frame);
  void ReleaseResults(Frame& frame, const Backlog& backlog);
  void ReleaseIgnoringGaps(Frame& frame);
  bool IsDone(const Frame& frame) const;

  uint32_t part_count_;
  std::map<int32_t, int32_t> group_of_stream_;  // only groups that count as one
  std::deque<Frame> frames_;                    // in the order of their requests
  std::deque<uint32_t> lost_frames_;            // the latest done frames that lost their metadata
  std::vector<Delivery> deliverable_;
};

}  // namespace android::vorivu_camera_hal
