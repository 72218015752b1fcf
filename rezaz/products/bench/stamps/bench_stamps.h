// The bench's blending and nibbe processing. They only stamp what they were told into the picture's top left corner, as
// grey squares of 8 x 8 pixels, so that tests see that they ran.
#pragma once

#include <memory>
#include <string>

#include "rezaz/controllers/blending/blending_controller.h"
#include "rezaz/controllers/nibbe_processing/nibbe_processing_controller.h"

namespace rezaz::bench {

// Square 0 is 64 + 16 x the camera's number. Square 1 is white when the next request changes the lens, and 2 when there
// is a mask; else they are black.
class BenchBlending : public BlendingController {
 public:
  std::string GetName() const override { return "BenchBlending"; }
  bool NeedsNextRequest() const override { return true; }
  bool SupportsDualStreamBlending() const override { return true; }
  StatusOr<std::unique_ptr<BlendingContext>> CreateContext(const BlendingRequirements& requirements) override;
};

// Square 3 is the operation mode.
class BenchNibbeProcessing : public NibbeProcessingController {
 public:
  std::string GetName() const override { return "BenchNibbeProcessing"; }
  StatusOr<std::unique_ptr<NibbeProcessingContext>> CreateContext(const CameraId& camera, Size stream_size) override;
};

}  // namespace rezaz::bench
