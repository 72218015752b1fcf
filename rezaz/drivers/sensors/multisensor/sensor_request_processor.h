// Takes one camera's settings to its sensor, request by request, and makes the shutters of their frames.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "rezaz/drivers/sensors/multisensor/camera_sensor_drivers.h"
#include "rezaz/drivers/sensors/multisensor/multisensor_shared_state.h"
#include "rezaz/drivers/sensors/multisensor_context.h"

namespace rezaz {

// Not thread-safe. MultiSensorContext says what the operations do.
class SensorRequestProcessor {
 public:
  // `mode` is the camera's own.
  SensorRequestProcessor(MultiSensorSharedState& shared, const CameraSensorDrivers& drivers, const OpenSensor& state,
                         const SensorOpenRequirements& requirements, const rezaz_api::SensorModeInfo& mode);

  StatusOr<SensorResult> ProcessRequest(const SensorRequest& request, rezaz_api::SensorPerFrameSettings& settings);
  void CleanupPendingShutter(std::span<const std::shared_ptr<ShutterNotification>> shutters);

  // For a dropped request: a camera that was to take the lead with it does so with its next request.
  void NoteLead(const MulticamState& state, uint32_t request_id);
  void ForgetLead() { lead_change_.reset(); }

  // The frames asked for so far will never start: a shutter of theirs that is handed in late is stamped at once.
  void AbandonFrames();

 private:
  struct LeadChange {
    uint32_t old_lead = 0;
    uint32_t request_id = 0;  // the first that it does not lead
  };

  Status Synchronize(const SensorRequest& request, rezaz_api::SensorPerFrameSettings& settings);
  void WaitForPeerSettings(const Fence& settings_ready, uint32_t request_id) const;
  StatusOr<SensorFrameResult> Apply(const SensorRequest& request, rezaz_api::SensorPerFrameSettings& settings) const;
  ShutterNotifications MakeShutters(const SensorRequest& request, const SensorProperties& properties) const;

  MultiSensorSharedState& shared_;
  const CameraSensorDrivers& drivers_;
  const OpenSensor& state_;
  const bool keep_sync_role_;
  const bool queues_shutters_;  // else the caller does, later
  const rezaz_api::ExposureMode exposure_mode_;
  const rezaz_api::SensorFrameTimingInfo frame_timing_;

  std::optional<LeadChange> lead_change_;  // to this camera, which has taken no request since
  uint32_t recovery_count_ = 0;
  int64_t last_frame_ = MultiSensorContext::kNoFrame;
  int64_t last_abandoned_frame_ = MultiSensorContext::kNoFrame;
};

}  // namespace rezaz
