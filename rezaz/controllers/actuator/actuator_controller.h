// Moves the focus lens of one camera. A camera with a fixed lens has none.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <vector>

#include "platform/algorithms/z3a/z3a_coordinator.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/status/status.h"
#include "rezaz/core/data_types/actuator_statistics.h"
#include "rezaz/core/data_types/power_mode.h"

namespace rezaz {

struct TimestampPair;

// The units of a FocusRequest.
inline constexpr uint32_t kFocusUnitLogical = 0;  // `position`: 0 is the closest focus, 1 infinity
inline constexpr uint32_t kFocusUnitRaw = 1;      // `code`

class FocusConverter {
 public:
  virtual ~FocusConverter() = default;

  // The actuator's code for a logical position, or the reverse.
  virtual StatusOr<RawFocusTarget> ConvertFocusRequest(const FocusRequest& request) = 0;
};

// Keeps the power on. Its controller outlives it.
class ActuatorPowerHandle {
 public:
  virtual ~ActuatorPowerHandle() = default;
};

// Thread-safe. A `camera_number` says whose calibration converts a position. Times are ns of the boot clock.
class ActuatorController : public Controller, public FocusConverter {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kActuator;

  // With `defer_power_down`, and a module that allows it, the power stays until PowerDownIfIdle or the session's close.
  virtual StatusOr<std::unique_ptr<ActuatorPowerHandle>> PowerUp(bool defer_power_down) = 0;
  virtual Status PowerDownIfIdle() = 0;
  // A standby waits until the sensor has stopped, and ends when it starts.
  virtual Status UpdatePowerMode(PowerMode mode) = 0;

  // Also teaches the conversion that camera's codes.
  virtual StatusOr<ActuatorInfo> GetActuatorInfo(const ActuatorConfiguration& configuration) = 0;
  virtual Status SetCalibration(const AutoFocusCalibration& calibration) = 0;
  virtual Status SetMargins(int32_t macro_margin, int32_t infinity_margin) = 0;

  virtual Status SetFocus(uint32_t camera_number, float position) = 0;
  // Goes to `target` in a step for each frame of a batch: through `positions`, or evenly when there are none.
  // Unavailable, and the caller moves the lens itself, when that is switched off or not worth it.
  virtual Status BracketLensPosition(std::span<const float> positions, Duration batch_duration, int32_t batch_size,
                                     uint32_t camera_number, float target) = 0;
  virtual void EnableBracketLensPositionThread(bool enable) = 0;

  // Of the last 20 moves, oldest first. An end of 0 is now.
  virtual std::vector<TargetPositionRecord> GetRecentSetFocusRecords(int64_t until_ns, int32_t max_count) = 0;
  virtual StatusOr<std::vector<TargetPositionRecord>> GetSetFocusRecords(int64_t start_ns, int64_t end_ns) = 0;

  // Where the lens really is and was. The fence of a query fails when the interval has no sample.
  virtual std::optional<ActuatorSample> ReadPosition() = 0;
  virtual StatusOr<std::shared_ptr<ActuatorReadoutPacket>> QueryPositionSamples(int64_t start_ns, int64_t end_ns) = 0;
  virtual StatusOr<std::vector<ActuatorSample>> FetchPositionSamples(int64_t start_ns, int64_t end_ns) = 0;
  virtual void CancelPendingPositionQueries() = 0;
  virtual void AddTimestampPair(const TimestampPair& pair) = 0;

  // Degrees Celsius: of the image sensor, for the compensation; of the coil.
  virtual Status UpdateTemperature(const CameraId& camera, float temperature) = 0;
  virtual StatusOr<float> GetTemperature() = 0;
  virtual std::optional<int32_t> GetAppliedLtcOffset() = 0;
  virtual uint32_t GetDriverValue() = 0;

  // A tele lens that was last in a fixed focus mode gets time to arrive before its sensor's next start, when it is the
  // only camera that is `configured`.
  virtual void SetAfMode(std::optional<uint8_t> af_mode) = 0;
  virtual void SetSensorStreamOnDelay(const CameraId& camera, const std::set<CameraId>& configured) = 0;
};

}  // namespace rezaz
