// Converts on the processor. The picture is taken as shown with a peak of 1000 nits, of which 203 are SDR white; the
// SDR picture has Display-P3 primaries and the sRGB curve, and squeezes what is brighter than 0.7 into the rest. The
// tuning's HLG curve stretches the same highlights, so that the SDR picture looks like a plain photo of the scene.
#pragma once

#include <memory>
#include <string>

#include "rezaz/controllers/hlg_to_sdr/hlg_to_sdr_controller.h"

namespace rezaz {

class SwHlgToSdrController : public HlgToSdrController {
 public:
  std::string GetName() const override { return "Software HLG to SDR"; }
  StatusOr<std::shared_ptr<HlgToSdrContext>> CreateContext(const HlgToSdrContextParams& params) override;
};

}  // namespace rezaz
