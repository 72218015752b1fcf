// Has the mode of a camera that is being opened chosen and set, in both drivers where it has two.
#pragma once

#include "rezaz/drivers/sensors/multisensor/camera_sensor_drivers.h"
#include "rezaz/drivers/sensors/sensor_open_requirements.h"
#include "rezaz/services/camera_interference_avoidance/preferred_frequency_provider.h"

namespace rezaz {

// Those kinds that the sensor can change; none where the provider fails.
SensorLinkRates GetPreferredLinkRates(const CameraSensorDrivers& drivers, PreferredFrequencyProvider& provider);

// With `skip_settings` the mode is not written yet. A virtual camera whose sibling takes part waits for that one's.
Status SetSensorMode(const CameraSensorDrivers& drivers, const SensorOpenRequirements& requirements,
                     const SensorLinkRates& rates, bool skip_settings);

}  // namespace rezaz
