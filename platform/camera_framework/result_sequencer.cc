/*
 * Keeps the pending frames in the order they were announced and decides what may go out. A report
 * is stored in its frame, then a pass over the frames moves to the deliverable list whatever no
 * earlier frame holds back. Notifications, metadata parts and the buffers of each stream or group
 * are ordered separately, so a late image does not delay the metadata of later frames. Reports on
 * frames that are not pending bypass the order, and leftovers of recently lost frames are
 * filtered. Nothing here locks, so callers must serialise their calls.
 */
#include "platform/camera_framework/result_sequencer.h"

#include <algorithm>
#include <cerrno>
#include <limits>

namespace android::vorivu_camera_hal {
namespace {

// A pipeline's late word on a lost frame trails it by a few frames at most.
constexpr size_t kRememberedLostFrames = 64;
// Greater than any part that is accepted, so a backlog with this value holds no part back.
constexpr uint32_t kNoOpenPart = std::numeric_limits<uint32_t>::max();

template <typename T>
void MoveAppend(std::vector<T>& from, std::vector<T>& to) {
  to.insert(to.end(), from.begin(), from.end());
  from.clear();
}

bool HasBuffers(const CaptureResult& result) { return !result.output_buffers.empty() || !result.input_buffers.empty(); }

}  // namespace

ResultSequencer::ResultSequencer(uint32_t partial_result_count, const StreamConfiguration& config)
    : part_count_(partial_result_count) {
  // With such a stream in the configuration no groups are recorded, and each stream is awaited and
  // ordered on its own.
  if (std::ranges::any_of(config.streams, &Stream::concurrent_multi_resolution)) return;
  for (const Stream& stream : config.streams) {
    if (stream.group_id >= 0) group_of_stream_[stream.id] = stream.group_id;
  }
}

status_t ResultSequencer::AddRequest(const CaptureRequest& request) {
  if (FindFrame(request.frame_number) != nullptr) return -EEXIST;
  // A number that is used again starts afresh; otherwise reports that come after the new frame has
  // gone could be taken for leftovers of the old one.
  std::erase(lost_frames_, request.frame_number);
  Frame& frame = frames_.emplace_back();
  frame.number = request.frame_number;
  for (const StreamBuffer& output : request.output_buffers) {
    // Two outputs of one group share a slot, so the first buffer from the group settles it.
    frame.buffers.try_emplace(KeyOf(output.stream_id));
  }
  return OK;
}

void ResultSequencer::RemoveRequest(uint32_t frame_number) {
  const auto frame = std::ranges::find(frames_, frame_number, &Frame::number);
  if (frame == frames_.end()) return;
  // Has to come before the erase, as it empties the frame; the pass afterwards lets later frames
  // move up.
  ReleaseIgnoringGaps(*frame);
  frames_.erase(frame);
  Advance();
}

void ResultSequencer::RemoveAllRequests() {
  for (Frame& frame : frames_) ReleaseIgnoringGaps(frame);
  frames_.clear();
}

status_t ResultSequencer::AddResult(std::unique_ptr<CaptureResult> result) {
  if (result == nullptr) return -EINVAL;
  Frame* frame = FindFrame(result->frame_number);
  if (frame == nullptr) {
    // The loss has been told already, so late metadata is withheld, while buffers still go out.
    if (WasLost(result->frame_number)) {
      result->result_metadata = nullptr;
      result->physical_metadata.clear();
      result->partial_result = 0;
      if (!HasBuffers(*result)) return OK;
    }
    deliverable_.emplace_back(std::move(result));
    return -ENOENT;
  }
  // Buffers are taken out first, because HoldMetadata may refuse the result and destroy it. A
  // repeated part thus returns -EINVAL without losing the buffers that came with it.
  HoldBuffers(*frame, *result);
  const status_t status = HoldMetadata(*frame, std::move(result));
  Advance();
  return status;
}

status_t ResultSequencer::AddShutter(const ShutterMessage& shutter) {
  Frame* frame = FindFrame(shutter.frame_number);
  if (frame == nullptr) {
    if (WasLost(shutter.frame_number)) return OK;
    deliverable_.emplace_back(shutter);
    return -ENOENT;
  }
  if (frame->notification) {
    // After an error a shutter is a leftover and is dropped with OK; a second shutter is refused.
    return std::holds_alternative<ErrorMessage>(*frame->notification) ? OK : -EINVAL;
  }
  frame->notification = shutter;
  Advance();
  return OK;
}

status_t ResultSequencer::AddError(const ErrorMessage& error) {
  Frame* frame = FindFrame(error.frame_number);
  const bool is_loss = error.error_code == ErrorCode::kErrorRequest || error.error_code == ErrorCode::kErrorResult;
  if (is_loss && frame != nullptr) {
    RecordLoss(*frame, error);
    Advance();
    return OK;
  }
  if (is_loss && WasLost(error.frame_number)) return OK;
  // Errors that are not a loss, such as a device error, go out at once, even ahead of
  // notifications still held for earlier frames.
  deliverable_.emplace_back(error);
  return frame != nullptr || error.error_code == ErrorCode::kErrorDevice ? OK : -ENOENT;
}

status_t ResultSequencer::AddOverride(PendingBufferOverride override) {
  Frame* frame = FindFrame(override.frame_number);
  if (frame != nullptr) {
    for (const StreamGroupState& group : override.stream_groups) {
      // The frame now also waits for the streams the override names; slots that exist keep their
      // state.
      for (const int32_t stream_id : group.stream_ids) frame->buffers.try_emplace(KeyOf(stream_id));
    }
  }
  deliverable_.emplace_back(std::move(override));
  return frame != nullptr ? OK : -ENOENT;
}

ResultSequencer::BufferKey ResultSequencer::KeyOf(int32_t stream_id) const {
  const auto group = group_of_stream_.find(stream_id);
  // The flag keeps stream 5 and group 5 from sharing a key.
  if (group == group_of_stream_.end()) return {.is_group = false, .id = stream_id};
  return {.is_group = true, .id = group->second};
}

ResultSequencer::Frame* ResultSequencer::FindFrame(uint32_t frame_number) {
  const auto frame = std::ranges::find(frames_, frame_number, &Frame::number);
  return frame != frames_.end() ? &*frame : nullptr;
}

bool ResultSequencer::WasLost(uint32_t frame_number) const {
  return std::ranges::find(lost_frames_, frame_number) != lost_frames_.end();
}

status_t ResultSequencer::HoldMetadata(Frame& frame, std::unique_ptr<CaptureResult> result) {
  if (result->result_metadata == nullptr || frame.metadata_lost) return OK;
  const uint32_t part = result->partial_result;
  // A part below `next_part` has gone or been given up. A repeat of one that is still held is
  // caught by the insertion below.
  if (part < frame.next_part || part > part_count_) return -EINVAL;
  return frame.parts.try_emplace(part, std::move(result)).second ? OK : -EINVAL;
}

void ResultSequencer::HoldBuffers(Frame& frame, CaptureResult& result) {
  for (const StreamBuffer& buffer : std::exchange(result.output_buffers, {})) {
    const auto awaited = frame.buffers.find(KeyOf(buffer.stream_id));
    if (awaited != frame.buffers.end() && awaited->second.state == BufferState::kAwaited) {
      awaited->second = {BufferState::kHeld, buffer};
    } else {
      // A buffer for a stream that was not asked for, or a second one for a settled slot, is not
      // ordered against other frames and goes with the frame's next release.
      frame.other_output_buffers.push_back(buffer);
    }
  }
  MoveAppend(result.input_buffers, frame.input_buffers);
}

void ResultSequencer::RecordLoss(Frame& frame, const ErrorMessage& error) {
  // While no notification has gone out, the error can replace even a held shutter. Moving
  // `next_part` past the end closes the metadata, so the frame holds back no later parts.
  if (error.error_code == ErrorCode::kErrorRequest && !frame.notified) {
    frame.notification = error;
    frame.parts.clear();
    frame.loss_report.reset();
    frame.next_part = part_count_ + 1;
  } else if (!frame.metadata_lost) {
    // The parts that are here without a gap still go, before the report.
    uint32_t first_missing = frame.next_part;
    while (frame.parts.contains(first_missing)) ++first_missing;
    // With parts 1 and 3 of 3 here, part 2 is the first missing: part 3 is dropped, and part 1
    // still goes.
    frame.parts.erase(frame.parts.lower_bound(first_missing), frame.parts.end());
    // After a shutter only the metadata can still be lost, whatever the pipeline calls it.
    frame.loss_report = ErrorMessage{frame.number, error.error_stream_id, ErrorCode::kErrorResult};
  }
  frame.metadata_lost = true;
}

void ResultSequencer::Advance() {
  // A pass of its own, so that the shutter of frame 2 can go even though frame 1 still waits for
  // results.
  for (Frame& frame : frames_) {
    if (!frame.notification) break;
    ReleaseNotification(frame);
  }

  // Grows along the walk with what the frames so far still owe. If frame 1 waits for part 2,
  // `first_open_part` is 2, and frame 2 may send its part 1 but not its part 2.
  Backlog backlog = {.first_open_part = kNoOpenPart, .buffers = {}};
  for (Frame& frame : frames_) {
    if (!frame.notified) break;
    ReleaseResults(frame, backlog);
    if (frame.next_part <= part_count_) {
      backlog.first_open_part = std::min(backlog.first_open_part, frame.next_part);
    }
    for (const auto& [key, slot] : frame.buffers) {
      if (slot.state != BufferState::kGone) backlog.buffers.push_back(key);
    }
  }

  // Has to run before the removal below, which forgets the frames.
  for (const Frame& frame : frames_) {
    if (frame.metadata_lost && IsDone(frame)) lost_frames_.push_back(frame.number);
  }
  while (lost_frames_.size() > kRememberedLostFrames) lost_frames_.pop_front();
  while (!frames_.empty() && IsDone(frames_.front())) frames_.pop_front();  // without moving the others
  // A finished frame can stand behind an unfinished one, for instance when the earlier one still
  // waits for a stream that the later one did not use.
  std::erase_if(frames_, [this](const Frame& frame) { return IsDone(frame); });
}

void ResultSequencer::ReleaseNotification(Frame& frame) {
  if (!std::exchange(frame.notified, true)) deliverable_.emplace_back(*frame.notification);
}

void ResultSequencer::ReleaseResults(Frame& frame, const Backlog& backlog) {
  std::unique_ptr<CaptureResult> last;  // the buffers travel with the last part that goes
  // Each part is kept back until the next is known to go: if parts 1 and 2 both go, part 1 leaves
  // without buffers and part 2 carries them.
  while (frame.next_part < backlog.first_open_part && frame.parts.contains(frame.next_part)) {
    if (last != nullptr) deliverable_.emplace_back(std::move(last));
    last = std::move(frame.parts.extract(frame.next_part++).mapped());
  }

  // Takes the buffers when no part goes, and is sent only if it received some.
  CaptureResult buffers_only = {.frame_number = frame.number};
  CaptureResult& carrier = last != nullptr ? *last : buffers_only;
  for (auto& [key, slot] : frame.buffers) {
    const bool must_wait = std::ranges::find(backlog.buffers, key) != backlog.buffers.end();
    if (slot.state != BufferState::kHeld || must_wait) continue;
    carrier.output_buffers.push_back(slot.buffer);
    slot.state = BufferState::kGone;
  }
  MoveAppend(frame.other_output_buffers, carrier.output_buffers);
  MoveAppend(frame.input_buffers, carrier.input_buffers);
  if (HasBuffers(buffers_only)) last = std::make_unique<CaptureResult>(std::move(buffers_only));
  if (last != nullptr) deliverable_.emplace_back(std::move(last));

  // The report follows the frame's own parts and waits until no earlier frame owes metadata. Only
  // then is the metadata closed, which lets later frames send theirs.
  if (frame.loss_report && frame.parts.empty() && backlog.first_open_part == kNoOpenPart) {
    deliverable_.emplace_back(*std::exchange(frame.loss_report, std::nullopt));
    frame.next_part = part_count_ + 1;
  }
}

void ResultSequencer::ReleaseIgnoringGaps(Frame& frame) {
  if (frame.notification) ReleaseNotification(frame);
  // Runs at least once, since buffers or a loss report may be held without any part. Each pass
  // jumps to the lowest held part and sends it, so with parts 1 and 3 the first pass sends 1 and
  // the second 3.
  do {
    if (!frame.parts.empty()) frame.next_part = frame.parts.begin()->first;
    ReleaseResults(frame, {.first_open_part = kNoOpenPart, .buffers = {}});
  } while (!frame.parts.empty());
}

bool ResultSequencer::IsDone(const Frame& frame) const {
  // A frame without outputs meets the buffer condition from the start and ends with its
  // notification and metadata.
  return frame.notified && frame.next_part > part_count_ && !frame.loss_report &&
         std::ranges::all_of(frame.buffers, [](const auto& entry) { return entry.second.state == BufferState::kGone; });
}

}  // namespace android::vorivu_camera_hal
