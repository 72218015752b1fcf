// Leaves every picture as it is, to see what rectification does.
#pragma once

#include <memory>
#include <string>

#include "rezaz/controllers/rectiface/rectiface_controller.h"

namespace rezaz {

// Claims nothing that stabilisation would need: a crop ratio of 0 leaves no margin, and there is
// no tele range.
class IdentityRectifaceController : public RectifaceController {
 public:
  std::string GetName() const override { return "IdentityRectifaceController"; }
  StatusOr<std::unique_ptr<RectifaceContext>> CreateContext(const RectifaceContextOptions& options) override;
  float GetEisCropRatio(bool) const override { return 0; }
  std::optional<std::pair<float, float>> GetTeleMinCropRange(const CameraId&, bool) const override { return {}; }
  bool GetQueryIntervalOption() const override { return false; }
  // CreateContext reads this as well, so a change here also reaches the contexts' meshes.
  Size GetWarpMeshSize() const override { return {35, 27}; }
};

}  // namespace rezaz
