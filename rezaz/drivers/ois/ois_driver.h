// The hardware driver of one optical image stabiliser. Products bring their own; nodes go through the OisController.
#pragma once

#include <optional>
#include <string>

#include "rezaz/api/algo/data_types/common.h"
#include "rezaz/controllers/ois/ois_controller.h"
#include "rezaz/controllers/system_imu_aux_channel/aux_channel_controller.h"
#include "rezaz/drivers/sensors/multisensor_controller.h"
#include "rezaz/utils/actuator_base/sampling_source.h"

namespace rezaz {

struct OisTraits {
  bool uses_system_imu = false;  // its gyroscope is the phone's, over the auxiliary channel
  bool uses_lens_position = false;
  bool switches_mode_on_stream_on = false;
  bool switches_mode_on_stream_off = false;
  bool supports_additional_offset = false;
  bool requires_movie_angle_limit = false;
  bool requires_device_orientation = false;
};

// All calls but GetName, GetTraits and NotifySensorEvent come one at a time.
class OisDriver : public SamplingSource<OisSample> {
 public:
  virtual std::string GetName() const = 0;
  virtual OisTraits GetTraits() const = 0;

  // Both also succeed in the state that they lead to. A failed power-up leaves it off.
  virtual Status PowerUp(const OisPowerUpRequest& request, std::optional<SystemImuRole> role) = 0;
  virtual Status PowerDown() = 0;

  virtual StatusOr<OisModeConfig> SetMode(const OisModeConfig& config) = 0;  // gives what it has applied
  virtual Status Update(const OisUpdateRequest& request) = 0;
  virtual void SetDeviceOrientation(uint32_t orientation) = 0;

  virtual Status StartPeriodicSampling() = 0;
  virtual Status StopPeriodicSampling() = 0;

  // For a stabiliser that shares its supply with the sensor: kPoweredUp and kPoweredDown.
  virtual void NotifySensorEvent(SensorEvent) {}
};

}  // namespace rezaz
