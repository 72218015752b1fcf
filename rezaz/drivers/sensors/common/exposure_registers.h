// Places the codes, line counts and frame lengths of an exposure in a sensor's registers.
#pragma once

#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/drivers/sensors/common/sensor_program.h"
#include "rezaz/drivers/sensors/common/sensor_setup.h"

namespace rezaz {

// In the form that the mode needs (one exposure, staggered, or one frame for each), inside a group hold so that all of
// it counts for the same frame. Fatal when the sensor's table lacks the registers of that form.
void AppendRegisterSettings(const SensorSetup& setup, const rezaz_api::SensorModeInfo& mode,
                            const SensorExposureSet& set, bool is_streaming, SensorProgram& program);

}  // namespace rezaz
