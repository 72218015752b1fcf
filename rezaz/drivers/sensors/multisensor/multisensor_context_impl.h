// One open camera of the multi-sensor controller: takes its sensor from power-up through the power modes to the close.
#pragma once

#include <memory>
#include <optional>

#include "rezaz/drivers/sensors/multisensor/sensor_request_processor.h"
#include "rezaz/drivers/sensors/multisensor/sensor_stream_control.h"
#include "rezaz/drivers/sensors/multisensor_context.h"

namespace rezaz {

class MultiSensorContextImpl : public MultiSensorContext {
 public:
  // The first two outlive the context.
  MultiSensorContextImpl(MultiSensorSharedState& shared, const CameraSensorDrivers& drivers,
                         const SensorOpenRequirements& requirements);
  ~MultiSensorContextImpl() override;

  // After a failure the context is good only for being destroyed. The provider may be null.
  Status Open(PreferredFrequencyProvider* preferred_clock_provider);

  Status LoadCalibrationData(const CalibrationDataController& calibration) override;
  void SetPerformanceAnalyzer(CpaHandle analyzer) override;
  StatusOr<SensorResult> ProcessRequest(const SensorRequest& request,
                                        rezaz_api::SensorPerFrameSettings settings) override;
  void NotifyRequestDropped(uint32_t request_id, const MulticamState* multicam_state) override;
  void CleanupPendingShutter(std::span<const std::shared_ptr<ShutterNotification>> shutters) override;
  StatusOr<std::shared_ptr<QmisFence>> UpdatePowerMode(PowerMode mode, int64_t frame_number,
                                                       const PowerModeUpdateInfo& transition_info,
                                                       const std::optional<StandbyRequest>& standby_request) override;
  bool SkipsStopFence(const PowerModeUpdateInfo& transition_info) const override;
  std::shared_ptr<QmisFence> GetStopFence() override;
  Status Flush(bool recent_long_exposure, uint32_t request_id) override;
  Status PowerDown() override { return power_.PowerDown(); }

 private:
  Status LoadSettings();
  Status SetMode(const SensorLinkRates& rates, bool skip_settings);
  Status EndLostHandOver(const PowerModeUpdateInfo& transition_info);
  StatusOr<std::shared_ptr<QmisFence>> Activate(const PowerModeUpdateInfo& transition_info,
                                                std::shared_ptr<void> leaving_front_end);
  Status StandBy(int64_t frame_number, const PowerModeUpdateInfo& transition_info,
                 const std::optional<StandbyRequest>& standby_request);
  void CleanUp();
  void ReleasePower();

  MultiSensorSharedState& shared_;
  const CameraSensorDrivers& drivers_;
  const SensorOpenRequirements requirements_;
  const bool enable_force_powerdown_;
  OpenSensor state_;
  SensorPowerShare power_;
  SensorStreamControl stream_;

  bool has_camera_ = false;  // no other context had it
  bool transit_during_streaming_ = false;
  ShutterNotifications takeover_shutters_;          // of the request that is to take the sensor over
  std::optional<SensorRequestProcessor> requests_;  // once the mode is set, also when its clock is refused
};

}  // namespace rezaz
