// What the nodes share that align frames for the temporal denoise, and the one that merges them.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>

#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/api/image/alignment_map.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/fabric/node/node_run.h"

namespace rezaz {

// Follows the brightness of a node's frames. While it changes, noise must be told from change by other limits. A member
// of its node, used by one group.
class BrightnessStatusTracker {
 public:
  // Messages name the node.
  BrightnessStatusTracker(const TypedInputPort<AeFrameData>& ae_port, std::string node_name)
      : ae_port_(ae_port), node_name_(std::move(node_name)) {}

  // Enters the run's frames. False when none of them could be used; the status then stays as it was.
  bool UpdateBrightnessStatus(const NodeRun& run);

  // For the node's stop.
  void Reset() { state_ = {}; }

  bool is_brightness_changing() const { return state_.is_changing; }
  // Steady frames in a row since the change.
  int32_t brightness_converging_frame_count() const { return state_.converging_frame_count; }

 private:
  struct State {
    int32_t converging_frame_count = 0;
    bool is_changing = false;
    int64_t last_frame_number = -1;  // none
    float last_exposure = 0;
    float last_tone_gain = 0;
  };

  void Enter(int64_t frame_number, float exposure, float tone_gain);
  void Compare(float exposure, float tone_gain);

  const TypedInputPort<AeFrameData>& ae_port_;
  const std::string node_name_;
  State state_;
};

// Of a frame that a flush has ended, or that lacks an input: whoever dropped that has said why.
inline bool IsNoFault(const Status& status) {
  return status.code() == StatusCode::kAborted || status.code() == StatusCode::kCancelled;
}

// For an image of that size; with a fence that the caller sees to.
StatusOr<std::shared_ptr<AlignmentMap>> AllocateAlignmentMap(Allocator& allocator, Size image_size,
                                                             const AllocationLogMetadata& requester);

}  // namespace rezaz
