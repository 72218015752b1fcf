#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "platform/algorithms/z3a/z3a_coordinator.h"

namespace rezaz::z3a {

// Finds the mains frequency in the bands that a lamp draws over the rows of the last two frames; where there are no
// rows, or a long exposure washes the bands out, in the spectral sensor's samples.
// It keeps nothing between calls, so it sees bands only in frames whose rows take one of the lamp's periods to read.
class FlickerDetector final : public FlickerInterface {
 public:
  std::string GetName() const override { return "Z3A Flicker"; }
  Status Start(uint32_t, uint32_t) override { return OkStatus(); }
  void Stop(uint32_t) override {}
  void Flush(uint32_t) override {}

  // Never null; without a frequency when neither stands out.
  StatusOr<std::shared_ptr<FlickerDetectionResult>> Process(const FlickerProcessingInput& input) override;
};

// The same test for who has only one frame's rows. `seconds` pass from the first to the last.
std::optional<int32_t> FindMainsFrequency(std::span<const uint32_t> rows, double seconds);

}  // namespace rezaz::z3a
