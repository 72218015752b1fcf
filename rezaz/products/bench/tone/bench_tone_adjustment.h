// The bench's tone adjustment: it multiplies the post-global curve by the first value of the request's kNibbeAura, so
// that a test sees in the picture's brightness that it ran.
#pragma once

#include "rezaz/controllers/tone_adjustment/tone_adjustment_controller.h"

namespace rezaz::bench {

class BenchToneAdjustment : public ToneAdjustmentController {
 public:
  std::string GetName() const override { return "BenchToneAdjustment"; }
  StatusOr<std::unique_ptr<ToneAdjustmentContext>> CreateContext(const ContextOptions& options) override;
};

}  // namespace rezaz::bench
