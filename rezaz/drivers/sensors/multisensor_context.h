// One camera's sensor, from its opening until this is destroyed. The sensor node drives it:
//
//   ASSIGN_OR_RETURN(SensorResult result, context.ProcessRequest(request, settings));
//   // Hand `result` to the front end, which then lets the sensor start.
//   context.UpdatePowerMode(PowerMode::kNormal, request.frame_number, request.transition_info);
//   ...
//   context.UpdatePowerMode(PowerMode::kStandby, frame_number, transition_info);
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "absl/container/inlined_vector.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/core/data_types/power_mode.h"
#include "rezaz/drivers/sensors/sensor_driver.h"

namespace rezaz {

class CalibrationDataController;

struct SensorRequest {
  int64_t frame_number = 0;  // of the first frame
  int32_t batch_size = 1;
  uint32_t request_id = 0;
  const MulticamState* multicam_state = nullptr;  // null outside a logical camera
  PowerModeUpdateInfo transition_info;
  VirtualTransitionCameraInfo virtual_transitions;
};

using ShutterNotifications = absl::InlinedVector<std::shared_ptr<ShutterNotification>, 1>;

struct SensorResult {
  int64_t frame_number = 0;
  SensorProperties properties;
  // One for each frame. They are stamped when their frames start; with setting_effective_frame_override_enabled only
  // after CleanupPendingShutter.
  ShutterNotifications shutter_notifications;
};

// One thread at a time, but for Flush. What a device refuses is returned, and may be tried again.
class MultiSensorContext {
 public:
  static constexpr int64_t kNoFrame = -1;

  // Stops the sensor, and powers it down unless its module stays on until the session closes.
  virtual ~MultiSensorContext() = default;

  // Hands the sensor what the module's EEPROM has for its mode. A missing kind is no error.
  virtual Status LoadCalibrationData(const CalibrationDataController& calibration) = 0;
  virtual void SetPerformanceAnalyzer(CpaHandle analyzer) = 0;  // may be empty

  // Aims the settings at the first frame that can still have them. May wait for a recovery of the front end, for the
  // other camera of the sensor to leave, and shortly for the settings of a camera with which this one is to start.
  virtual StatusOr<SensorResult> ProcessRequest(const SensorRequest& request,
                                                rezaz_api::SensorPerFrameSettings settings) = 0;

  // Instead: no other camera is to wait for the settings of that request. The state is null if the request itself is
  // lost.
  virtual void NotifyRequestDropped(uint32_t request_id, const MulticamState* multicam_state) = 0;

  // Queues the shutters of one request that ProcessRequest has not queued itself.
  virtual void CleanupPendingShutter(std::span<const std::shared_ptr<ShutterNotification>> shutters) = 0;

  // Starts the sensor unless it streams, or stops it; either waits for the front end. A start that the front end calls
  // off is no error. Returns the fence at which the sensor starts, where it has no start barrier; else null.
  virtual StatusOr<std::shared_ptr<QmisFence>> UpdatePowerMode(
      PowerMode mode, int64_t frame_number, const PowerModeUpdateInfo& transition_info,
      const std::optional<StandbyRequest>& standby_request = std::nullopt) = 0;

  // Whether the sensor keeps running through that hand-over, for its other camera.
  virtual bool SkipsStopFence(const PowerModeUpdateInfo& transition_info) const = 0;
  virtual std::shared_ptr<QmisFence> GetStopFence() = 0;  // a new one; null when the kernel refuses

  // After a long exposure it cuts short the frames that are under way.
  virtual Status Flush(bool recent_long_exposure, uint32_t request_id) = 0;

  // For a context that was opened only to see whether the sensor answers.
  virtual Status PowerDown() = 0;
};

}  // namespace rezaz
