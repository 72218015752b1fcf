/*
 * Replays the frames one by one to find the offset of a window at each of them. At every step
 * GetOffset remembers the old offset, retires superseded entries and derives the new offset from
 * both. AddEntry queues a change of the factor, and redoes the current frame if the change begins
 * there.
 */
#include "rezaz/fabric/connector/frame_rate_history.h"

#include <algorithm>

#include "rezaz/api/log/log.h"

namespace rezaz {

void FrameRateHistory::Reset() {
  frame_rate_entries_.assign(1, FrameRateEntry());
  retired_entry_ = FrameRateEntry();
  current_frame_number_ = -1;
  current_offset_ = previous_offset_ = stepped_offset_ = offset_.GetValue();
}

void FrameRateHistory::AddEntry(const FrameRateEntry& frame_rate_entry) {
  const FrameRateEntry& latest_entry = frame_rate_entries_.back();
  CHECK_GE(frame_rate_entry.first_frame_number, latest_entry.first_frame_number)
      << "A frame rate entry was received for a previous frame!";
  frame_rate_entries_.push_back(frame_rate_entry);
  if (frame_rate_entry.first_frame_number != current_frame_number_) return;
  // The current frame was computed under the old entry. previous_offset_ and stepped_offset_ still
  // belong to this frame, so it can be redone without another step.
  AdvanceEntries(current_frame_number_);
  UpdateOffset(current_frame_number_);
}

int32_t FrameRateHistory::GetOffset(int64_t target_frame_number) {
  CHECK_GE(target_frame_number, current_frame_number_) << "Target Frame Number is older than the current Frame Number";
  while (current_frame_number_ < target_frame_number) {
    ++current_frame_number_;
    previous_offset_ = current_offset_;
    stepped_offset_ = StepOffset();
    AdvanceEntries(current_frame_number_);
    UpdateOffset(current_frame_number_);
  }
  return current_offset_;
}

void FrameRateHistory::AdvanceEntries(int64_t frame_number) {
  const auto superseded = [&] {
    return frame_rate_entries_.size() > 1 && frame_rate_entries_[1].first_frame_number <= frame_number;
  };
  if (superseded()) retired_entry_ = frame_rate_entries_.front();
  while (superseded()) frame_rate_entries_.pop_front();
}

void FrameRateHistory::UpdateOffset(int64_t frame_number) {
  const FrameRateEntry& entry = frame_rate_entries_.front();
  if (frame_number != entry.first_frame_number) {
    current_offset_ = StepOffset();
    return;
  }
  // A factor that was taken back before it had any effect leaves no trace.
  const bool taken_back = entry.decimation_factor == 1 && frame_number == retired_entry_.first_frame_number + 1;
  // Take offsets of -5 at factor 1 and -2 at factor 4. If factor 4 begins at frame 1 and factor 1
  // at frame 2, stepped_offset_ is already -2 at frame 2, but the offset stays at -5.
  current_offset_ = taken_back ? offset_.GetValue() : stepped_offset_;
}

int32_t FrameRateHistory::StepOffset() const {
  return std::max(offset_.GetValue(frame_rate_entries_.front().decimation_factor), previous_offset_ - 1);
}

}  // namespace rezaz
