// Computes what is left of one camera's lens falloff when optical stabilisation has moved the lens. The products that
// have it bring their own; the OIS luma-shading node uses it.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "rezaz/api/algo/data_types/common.h"
#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/controllers/davad/davad_data.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/status/status.h"
#include "rezaz/core/data_types/residual_luma_shading.h"

namespace rezaz {

// This program's controller reads none of these.
struct OisLumaShadingRequirements {
  std::string node_name;
  Size image_size;  // of the raw image, in active-array pixels
  double focal_length_mm = 0;
  float sensor_width_mm = 0;
  Duration rolling_shutter_skew;
};

struct OisLumaShadingInput {
  int64_t frame_number = 0;
  const FactoredLscResidual* factored_lsc_residual = nullptr;
  const OisSamplePacket* ois_samples = nullptr;
  std::shared_ptr<const Image> scaled_rgb_image;
};

struct OisLumaShadingOutput {
  std::shared_ptr<ResidualLumaShading> residual_luma_shading;
  std::shared_ptr<CamDataDump> dump;  // to be filled; null when nobody wants it
};

// Of one node. Not thread-safe.
class OisLumaShadingContext {
 public:
  virtual ~OisLumaShadingContext() = default;
  virtual Status Process(const OisLumaShadingInput& input, OisLumaShadingOutput& output) = 0;
};

// One per camera. Thread-safe.
class OisLumaShadingController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kOisLumaShading;

  virtual std::shared_ptr<OisLumaShadingContext> CreateContext(const OisLumaShadingRequirements& requirements) = 0;
};

}  // namespace rezaz
