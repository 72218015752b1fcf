// Follows the offset of a window through changes of the frame rate, for a SimpleConnector.
#pragma once

#include <cstdint>
#include <deque>

#include "rezaz/fabric/ports/window_params.h"

namespace rezaz {

struct FrameRateEntry {
  int32_t decimation_factor = 1;
  int64_t first_frame_number = -1;  // that it applies to
};

// A new factor takes effect one frame after its first. The offset rises at once, but falls by one for each frame at
// most, so that windows do not go back. Not thread-safe.
class FrameRateHistory {
 public:
  explicit FrameRateHistory(const VariableOffset& offset) : offset_(offset) { Reset(); }

  // Back to factor 1, before the first frame.
  void Reset();

  // Fatal: the entry begins before the newest one.
  void AddEntry(const FrameRateEntry& frame_rate_entry);

  // Fatal: the number is below the one asked for before.
  int32_t GetOffset(int64_t target_frame_number);

  int64_t current_frame_number() const { return current_frame_number_; }

 private:
  // Retires the entries that were superseded by that frame.
  void AdvanceEntries(int64_t frame_number);
  void UpdateOffset(int64_t frame_number);

  // As near to the offset of the entry in effect as one frame can get from previous_offset_.
  int32_t StepOffset() const;

  const VariableOffset offset_;
  std::deque<FrameRateEntry> frame_rate_entries_;  // never empty; the first is in effect
  FrameRateEntry retired_entry_;                   // was in effect before it
  int64_t current_frame_number_ = -1;
  int32_t current_offset_ = 0;
  int32_t previous_offset_ = 0;  // of the frame before
  int32_t stepped_offset_ = 0;   // of the current frame, by the entry of the frame before
};

}  // namespace rezaz
