// The clock votes of the Pro chip, whose front-end clock is fitted to the chip's operating levels.
#pragma once

#include <memory>

#include "rezaz/qmis/dpm/dpm_bandwidth_controller_v1.h"

namespace rezaz {

class RuzProDpmBandwidthController : public DpmBandwidthControllerV1 {
 public:
  explicit RuzProDpmBandwidthController(std::unique_ptr<QmisClient> client);
  void SetSensorVoteFlag(const CameraId& camera, bool flag) override;

 protected:
  Status CalculateAndUpdateRequiredClocksBySensor() override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

 private:
  const bool round_to_operating_level_;
  const bool add_margin_;
};

}  // namespace rezaz
