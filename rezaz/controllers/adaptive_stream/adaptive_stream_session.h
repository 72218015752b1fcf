// The node of the capture-pipeline library that decides for all cameras of a session, and what must be kept for it.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <set>

#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/adaptive_stream/adaptive_stream_records.h"
#include "rezaz/murlane/shared_mur_node.h"
#include "rezaz/murlane/utils/amur_controller_utils.h"

namespace rezaz {

// What a product says of its cameras.
struct AdaptiveStreamOptions {
  rezaz_api::Range<float> fusion_zoom_range;
  bool tele_always_on_supported = false;
};
StatusOr<AlwaysOnStreamingConfig> MakeAlwaysOnStreamingConfig(const AdaptiveStreamOptions& options);

// For a frame in which the feature must save power.
void ClearDecision(AdaptiveStreamOutput& output);

// Thread-safe.
class AdaptiveStreamSession {
 public:
  // The node is made on a thread of its own, whose end the destructor awaits.
  AdaptiveStreamSession();

  // Whether the node could be made, for the first who asks; the others only wait.
  Status WaitUntilReady() { return shared_.initialization.WaitAndTakeError(); }

  void AddCamera(uint32_t number);
  bool HasCamera(uint32_t number) const;
  bool synchronises() const { return synchronises_; }  // cameras that stream together

  // Runs the node. The follower may be null. Without the array's size the library does without.
  Status Decide(Allocator& allocator, const AdaptiveStreamInput& lead, std::optional<Size> active_array_size,
                const AdaptiveStreamInput* follower, AdaptiveStreamOutput* output);

  AdaptiveStreamOutput GetLatestResult() const;

 private:
  struct NodeState {
    AmurControllerUtils utils;
    // The library may read a frame's motion vectors for some time after its call.
    std::array<std::shared_ptr<const void>, 60> motion_vectors;
    size_t next_motion_vectors = 0;
  };

  Status BindMotionVectors(const AlignmentMap* map, int64_t frame, Allocator& allocator)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(shared_.mutex);

  const bool synchronises_;

  mutable Mutex mutex_;  // never held while the node runs
  std::set<uint32_t> cameras_ ABSL_GUARDED_BY(mutex_);
  AdaptiveStreamOutput latest_result_ ABSL_GUARDED_BY(mutex_);

  SharedMurNode<NodeState> shared_;  // stays the last member, so that its initialisation ends before the others go
};

}  // namespace rezaz
