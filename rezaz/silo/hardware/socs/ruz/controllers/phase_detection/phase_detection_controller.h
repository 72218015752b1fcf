// Serves the phase-detection nodes of all cameras: gives each an engine that fits its sensor. It also sets up the
// phase-detection library for as long as it lives.
#pragma once

#include <string>

#include "rezaz/controllers/phase_detection/phase_detection_controller.h"

namespace rezaz {

class RuzPhaseDetectionController final : public PhaseDetectionController {
 public:
  static constexpr uint32_t kCapabilityByFrameRate = 3;

  explicit RuzPhaseDetectionController(uint32_t capability_mode);
  ~RuzPhaseDetectionController() override;

  std::string GetName() const override { return "ruz-phase-detection-controller"; }

  // FailedPrecondition without what the engine needs to know of the sensor and its calibration.
  StatusOr<std::unique_ptr<PhaseDetectionContext>> CreateContext(
      const PhaseDetectionRequirements& requirements) override;
  uint32_t GetThessaCapability(CameraPosition position, float frame_rate) const override;

 private:
  const uint32_t capability_mode_;
};

}  // namespace rezaz
