// The bench's camera model: what the camera's characteristics say, with the principal point following the stabiliser.
#pragma once

#include <string>
#include <vector>

#include "rezaz/controllers/cpi/cpi_controller.h"

namespace rezaz::bench {

class BenchCameraModel : public CpiController {
 public:
  std::string GetName() const override { return "BenchCameraModel"; }
  bool AllowsSensitivityBasedIntrinsics() const override { return true; }

  // FailedPrecondition for a camera without intrinsics.
  StatusOr<CameraModelData> Process(const CpiControllerInput& input) override;

  // One for each sample of the stabiliser.
  StatusOr<std::vector<TimedCameraModelData>> ProcessHighFrequency(const CpiControllerInput& input) override;
};

}  // namespace rezaz::bench
