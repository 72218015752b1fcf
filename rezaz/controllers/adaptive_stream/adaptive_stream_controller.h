// For a graph in which each camera has an adaptive-stream node of its own: the cameras' contexts bring together what
// their nodes know of the same request.
#pragma once

#include <memory>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/status/status.h"
#include "rezaz/controllers/adaptive_stream/adaptive_stream_records.h"

namespace rezaz {

// One camera's. Used by one thread, beside those of the other cameras.
class AdaptiveStreamContext {
 public:
  virtual ~AdaptiveStreamContext() = default;

  // Once for each frame, dropped ones too, for which the other cameras would wait. A failure leaves the output alone.
  virtual Status Process(Allocator& allocator, const AdaptiveStreamInput& input, AdaptiveStreamOutput* output) = 0;
};

// Thread-safe.
class AdaptiveStreamController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kAdaptiveStream;

  virtual StatusOr<std::unique_ptr<AdaptiveStreamContext>> CreateContext(const AdaptiveStreamCamera& camera) = 0;

  // Unavailable when no camera is to be kept ready.
  virtual StatusOr<AlwaysOnStreamingConfig> GetAlwaysOnStreamingConfig() const = 0;

  // Of the latest request; nothing is wanted while there is no context.
  virtual AdaptiveStreamOutput GetLatestResult() const = 0;
};

}  // namespace rezaz
