// Local tone mapping by the capture-pipeline library. It brings the library's node what it needs of each frame, and
// hands out the grid and the guide curve that the node answers.
#pragma once

#include <memory>
#include <string>

#include "rezaz/api/controllers/debug_intercept_controller.h"
#include "rezaz/api/controllers/tuning_controller.h"
#include "rezaz/controllers/local_tone_mapping/local_tone_mapping_controller.h"
#include "rezaz/controllers/motion_sensor/motion_sensor_controller.h"

namespace rezaz {

class RuzLocalToneMappingController final : public LocalToneMappingV1Controller {
 public:
  // The last may be null. Fatal when the library does not have the node, unless tone mapping is bypassed.
  RuzLocalToneMappingController(std::shared_ptr<TuningController> tuning_controller,
                                std::shared_ptr<MotionSensorController> motion_sensor_controller,
                                std::shared_ptr<DebugInterceptController> debug_intercept_controller);

  std::string GetName() const override { return "RuzLocalToneMappingController"; }
  StatusOr<std::shared_ptr<LocalToneMappingContext>> CreateContext() override;
  Size GetScaledImageSize() const override;

 private:
  const std::shared_ptr<TuningController> tuning_controller_;
  const std::shared_ptr<MotionSensorController> motion_sensor_controller_;
  const std::shared_ptr<DebugInterceptController> debug_intercept_controller_;
};

}  // namespace rezaz
