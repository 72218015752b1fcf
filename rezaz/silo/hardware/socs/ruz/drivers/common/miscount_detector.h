// Compares a block's counts of frame starts and frame ends. One lost interrupt puts them apart for good: what waits for
// a count is then out of step with the frames, until the front end counts anew.
#pragma once

#include <cstdint>

#include "rezaz/api/time/time.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/frame_event.h"

namespace rezaz {

class MiscountDetector {
 public:
  // For each end, with the latest start. False also where the next start has merely overtaken the end, as it can with
  // little blanking.
  bool IsMiscount(const FrameEvent& start, const FrameEvent& end) {
    const int64_t difference = end.counter - start.counter;
    const bool is_miscount = difference > 0 || difference < -1 || (difference == -1 && !HasOvertaken(start, end));
    frames_ = is_miscount ? frames_ + 1 : 0;
    return is_miscount;
  }

  // Whether the start is that of the next frame.
  static bool HasOvertaken(const FrameEvent& start, const FrameEvent& end) {
    return Nanoseconds(end.timestamp_ns - start.timestamp_ns) <= Milliseconds(1);
  }

  int32_t frames() const { return frames_; }  // that were miscounted in a row

  // True when the counts stay apart: an interrupt can also be a little late. The next frame would be the first with
  // settings that are not its own.
  bool IsLasting() const { return frames_ >= 2; }

  void Reset() { frames_ = 0; }

 private:
  int32_t frames_ = 0;
};

}  // namespace rezaz
