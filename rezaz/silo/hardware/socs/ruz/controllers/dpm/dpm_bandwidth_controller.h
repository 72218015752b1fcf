// Votes the front end's clock for all sensors that are powered, whether they stream yet or not. The clock can change
// only while no frame arrives, so streaming sensors are paused around a vote.
#pragma once

#include <memory>

#include "rezaz/qmis/dpm/dpm_bandwidth_controller_v1.h"

namespace rezaz {

class RuzDpmClockBandwidthManager final : public DpmBandwidthControllerV1 {
 public:
  // `inflight_increase_only`: sensors are not paused just to lower the clock.
  RuzDpmClockBandwidthManager(std::unique_ptr<QmisClient> client, bool inflight_increase_only);

  // Votes too. The sensor is added even when that fails.
  Status RegisterSensor(const CameraId& camera, const rezaz_api::SensorModeInfo& mode, bool is_virtual,
                        bool secure_session) override;

 private:
  Status CalculateAndUpdateRequiredClocksBySensor() override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  int64_t GetRequiredClock() const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status Vote(int64_t clock) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status VoteInFlight(int64_t clock) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  const bool triple_camera_war_enabled_;
  const bool pip_usecase_war_enabled_;
  const bool inflight_update_enabled_;
  const bool inflight_increase_only_;
};

}  // namespace rezaz
