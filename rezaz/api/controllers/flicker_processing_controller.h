#pragma once

#include <cstdint>
#include <memory>

#include "platform/algorithms/z3a/z3a_coordinator.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

// Tells the mains frequency from the banding of frames, for the flicker-processing node. Shared by all cameras;
// thread-safe.
class FlickerProcessingController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kFlickerProcessing;

  virtual Status Start(uint32_t camera_id, uint32_t camera_position) = 0;
  virtual StatusOr<std::shared_ptr<FlickerDetectionResult>> Process(const FlickerProcessingInput& input) = 0;
  virtual Status Stop(uint32_t camera_id) = 0;
  virtual Status Flush(uint32_t camera_id) = 0;
};

}  // namespace rezaz
