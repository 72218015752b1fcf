// The lens moves when a request is processed, some frames before that request is exposed. So the state that the
// algorithm gave for a frame is stale by then, and that of a later frame says more. Not thread-safe.
#pragma once

#include <cstdint>
#include <optional>

#include "rezaz/api/memory/ring_buffer.h"

namespace rezaz {

class AfFrameData;

struct AfStateEntry {
  static AfStateEntry Of(int64_t frame_number, const AfFrameData& data);  // what is missing is 0

  int64_t frame_number = 0;
  uint8_t af_state = 0;
  uint8_t af_mode = 0;
  uint8_t af_trigger = 0;
  bool state_flag = false;
};

class AfStateHistory {
 public:
  void Record(const AfStateEntry& entry);  // ignored unless it is the newest

  // The state to report in place of the current one, if any. It never hides a trigger, a change of mode or of the lock.
  // Forgets the frames before the current one.
  std::optional<uint8_t> Reconcile(const AfStateEntry& current, int32_t pipeline_delay);

 private:
  FixedRingBuffer<AfStateEntry, 8> entries_;
};

}  // namespace rezaz
