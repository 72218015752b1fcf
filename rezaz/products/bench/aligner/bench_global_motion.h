// The bench's global motion: what the gyroscope has felt since the frame before, turned into a shift of the picture.
#pragma once

#include <string>

#include "rezaz/controllers/global_motion/global_motion_controller.h"

namespace rezaz::bench {

class BenchGlobalMotion : public GlobalMotionController {
 public:
  std::string GetName() const override { return "BenchGlobalMotion"; }
  StatusOr<GlobalMotion> ComputeGlobalMotion(const GlobalMotionInput& input, std::span<const BufferedMotionSample> gyro,
                                             std::span<const OisSample> ois) override;
};

}  // namespace rezaz::bench
