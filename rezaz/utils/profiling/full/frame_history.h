#pragma once

#include <cstdint>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/memory/ring_buffer.h"
#include "rezaz/utils/profiling/full/analyzer_options.h"
#include "rezaz/utils/profiling/full/frame_record.h"

namespace rezaz {

// The frame records of one camera. They are written in a working ring that forgets; those near trouble move to a final
// ring, which is what a report shows. With always-on recording there is only the final ring. Not thread-safe.
class FrameHistory {
 public:
  FrameHistory(uint32_t camera, const AnalyzerOptions& options);

  // Makes the records up to that frame. Null for a frame that is forgotten already, or so far ahead that it would push
  // out all others.
  FrameRecord* LookupOrInsertFrame(int64_t frame_number);

  // Keeps that frame and its neighbours for the report, also those that are still to come. Records move: look them up
  // again afterwards.
  void RetainFramesAround(int64_t frame_number);

  // Faster modes keep more neighbours.
  void SetCameraMode(int32_t mode);

  void Clear();

  int64_t last_frame_number() const { return last_frame_number_; }  // -1: none yet
  const RingBuffer<FrameRecord>& final_ring() const { return final_ring_; }

 private:
  RingBuffer<FrameRecord>& ring_in_use() { return always_on_ ? final_ring_ : working_ring_; }
  int64_t first_frame_number() { return last_frame_number_ + 1 - static_cast<int64_t>(ring_in_use().size()); }
  void InsertFramesUpTo(int64_t frame_number);
  FrameRecord& SaveFrame(int64_t frame_number);

  const uint32_t camera_;
  const bool always_on_;
  int32_t frames_before_ = 0;
  int32_t frames_after_ = 0;
  RingBuffer<FrameRecord> working_ring_;
  RingBuffer<FrameRecord> final_ring_;
  int64_t last_frame_number_ = -1;                           // of the ring in use
  absl::flat_hash_map<int64_t, FrameRecord*> saved_frames_;  // in the final ring
  int64_t newest_saved_frame_ = -1;                          // spares most look-ups the map
};

}  // namespace rezaz
