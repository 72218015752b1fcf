#pragma once

#include <string>

#include "rezaz/controllers/blur_refinement/blur_refinement_controller.h"
#include "rezaz/murlane/attached_buffers.h"

namespace rezaz {

struct BlurRefinementNodeState : AttachedBuffers {
  Size input_size;
  float post_crop_margin = 0;
};

// Works with the capture-pipeline library.
class MurlaneBlurRefinementController : public BlurRefinementController {
 public:
  // Fatal when the library does not have the node.
  explicit MurlaneBlurRefinementController(bool is_10bit_hdr_supported);

  std::string GetName() const override { return "MurlaneBlurRefinementController"; }
  StatusOr<std::unique_ptr<BlurRefinementContext>> CreateContext(
      const BlurRefinementRequirements& requirements) override;
  bool IsSupported(Size size, const DynamicRangeProfiles& profiles,
                   const rezaz_api::Range<float>& frame_rate) const override;
  bool Is10BitHdrSupported(Size size) const override;
  Size GetMaxInputSize() const override { return {1920, 1080}; }

 private:
  const bool is_10bit_hdr_supported_;
  const bool is_bypassed_;
  SharedMurNodes<CameraPosition, BlurRefinementNodeState> nodes_;
};

}  // namespace rezaz
