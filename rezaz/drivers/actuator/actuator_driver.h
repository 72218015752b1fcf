// The hardware driver of one lens actuator. Products bring their own; nodes go through the ActuatorController.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "platform/algorithms/z3a/z3a_coordinator.h"
#include "rezaz/api/algo/data_types/actuator_types.h"
#include "rezaz/api/status/status.h"
#include "rezaz/core/data_types/actuator_statistics.h"
#include "rezaz/drivers/sensors/multisensor_controller.h"
#include "rezaz/utils/actuator_base/sampling_source.h"

namespace rezaz {

enum class LensFacing : uint32_t { kUndetermined = 0, kDown = 1, kUp = 2 };

enum class ActuatorStandbyKind : uint8_t {
  kNone = 0,
  kPlain = 1,
  kNeedsFacing = 2,  // the lens is let down on the side to which gravity pulls it
};

// Thread-safe. It samples the position by itself while it has power and does not stand by.
class ActuatorDriver : public SamplingSource<ActuatorSample> {
 public:
  virtual std::string GetName() const = 0;

  // Both also succeed in the state that they lead to.
  virtual Status PowerUp() = 0;
  virtual Status PowerDown() = 0;

  virtual ActuatorStandbyKind GetStandbyKind() const = 0;
  virtual Status UpdatePowerMode(bool standby, std::optional<LensFacing> facing) = 0;

  virtual Status SetCalibration(const AutoFocusCalibration& calibration) = 0;
  virtual Status SetMargins(int32_t macro_margin, int32_t infinity_margin) = 0;  // codes beyond the calibrated ends
  virtual rezaz_api::Range<int32_t> GetRawPositionRange() const = 0;

  // The first converts the logical position by the driver's own means.
  virtual StatusOr<TargetPositionRecord> SetFocus(float position) = 0;
  virtual StatusOr<TargetPositionRecord> SetRawFocus(const RawFocusTarget& target) = 0;

  virtual StatusOr<ActuatorSample> ReadPosition() = 0;
  virtual StatusOr<float> GetTemperature() = 0;  // of the coil, degrees Celsius
  virtual uint32_t GetDriverValue() const = 0;   // for the focus algorithm; its meaning is between the two

  virtual bool SupportFirmwareLtc() const = 0;
  virtual Status EnableFirmwareLtc(bool enable) = 0;
  virtual Status UpdateFirmwareLtcTemperature(int32_t temperature) = 0;

  // For an actuator that must keep still while its sensor changes mode or power.
  virtual void NotifySensorEvent(SensorEvent) {}
};

}  // namespace rezaz
