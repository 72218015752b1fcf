#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "platform/algorithms/z3a/z3a_coordinator.h"

namespace rezaz::z3a {

// Finds the mains frequency in the bands that a lamp draws over the rows of the last two frames; where there are no
// rows, or a long exposure washes the bands out, in the spectral sensor's samples.
// It keeps nothing between calls.
class FlickerDetector final : public FlickerInterface {
 public:
  std::string GetName() const override { return "Z3A Flicker"; }
  Status Start(uint32_t, uint32_t) override { return OkStatus(); }
  void Stop(uint32_t) override {}
  void Flush(uint32_t) override {}

  // Never null; without a frequency when neither stands out.
  StatusOr<std::shared_ptr<FlickerDetectionResult>> Process(const FlickerProcessingInput& input) override;
};

}  // namespace rezaz::z3a
