// Runs the pipeline library's segmentation node, one for each context.
#pragma once

#include <memory>
#include <string>

#include "rezaz/controllers/segmentation/segmentation_controller.h"

namespace rezaz {

// Thread-safe.
class RuzSegmentationController : public SegmentationController {
 public:
  static StatusOr<std::unique_ptr<RuzSegmentationController>> Create();

  std::string GetName() const override { return "RuzSegmentationController"; }
  StatusOr<std::shared_ptr<SegmentationContext>> CreateContext(Size active_array_size) override;
};

}  // namespace rezaz
