// The people and pets that multi-class segmentation found in one frame. Read it only after the fence.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/thread/fence.h"

namespace rezaz {

class McssdDetectionResult : public FencedObject {
 public:
  enum ObjectClass : int { kHumanBody = 0, kPetBody = 1 };

  struct BoundingBox {
    std::optional<RectF> active_array_rect;
    float score = 0;
    uint32_t object_id = 0;
  };

  static std::shared_ptr<McssdDetectionResult> Make() { return std::make_shared<McssdDetectionResult>(); }

  const std::vector<BoundingBox>& GetBoundingBoxes(ObjectClass object_class) const { return boxes_[object_class]; }
  std::vector<BoundingBox>& GetBoundingBoxes(ObjectClass object_class) { return boxes_[object_class]; }
  Fence* GetFence() const override { return &fence_; }

 private:
  mutable SoftwareFence fence_;
  std::array<std::vector<BoundingBox>, 2> boxes_;
};

}  // namespace rezaz
