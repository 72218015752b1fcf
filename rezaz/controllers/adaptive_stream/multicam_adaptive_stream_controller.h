// For a graph in which one adaptive-stream node gets the frames of all cameras.
#pragma once

#include <vector>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/status/status.h"
#include "rezaz/controllers/adaptive_stream/adaptive_stream_records.h"

namespace rezaz {

// Thread-safe.
class MulticamAdaptiveStreamController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kMulticamAdaptiveStream;

  // For the node's start and stop.
  virtual Status Configure(const std::vector<AdaptiveStreamCamera>& cameras) = 0;
  virtual Status Reset() = 0;

  // One request of the lead, and of the follower unless that is null. Unavailable unless it is configured. A failure
  // leaves the output alone.
  virtual Status Process(Allocator& allocator, const AdaptiveStreamInput& lead, const AdaptiveStreamInput* follower,
                         AdaptiveStreamOutput* output) = 0;

  // Unavailable when no camera is to be kept ready.
  virtual StatusOr<AlwaysOnStreamingConfig> GetAlwaysOnStreamingConfig() const = 0;

  // Of the latest request; nothing is wanted unless it is configured.
  virtual AdaptiveStreamOutput GetLatestResult() const = 0;
};

}  // namespace rezaz
