// What the bench tells tone mapping and white balance of a frame beyond its exposure. The answers are as simple as a
// test needs to recognise them.
#pragma once

#include <memory>
#include <string>

#include "rezaz/controllers/ois_luma_shading/ois_luma_shading_controller.h"
#include "rezaz/controllers/sls_dehaze/sls_dehaze_controller.h"

namespace rezaz::bench {

// Answers gains of 1 and a thousandth for each pixel by which the stabiliser shifts the picture in the mean: by x in
// the upper row, by y in the lower.
class BenchOisLumaShading : public OisLumaShadingController {
 public:
  std::string GetName() const override { return "BenchOisLumaShading"; }
  std::shared_ptr<OisLumaShadingContext> CreateContext(const OisLumaShadingRequirements& requirements) override;
};

// Answers the least value of red, green and blue, from 0 to 1: haze leaves nothing black.
class BenchDehaze : public SlsDehazeController {
 public:
  std::string GetName() const override { return "BenchDehaze"; }
  std::shared_ptr<SlsDehazeContext> CreateContext(const CameraId& camera) override;
};

}  // namespace rezaz::bench
