// Positions of the focus lens for the algorithms that undo what its movement does to the picture.
#pragma once

#include <cstdint>
#include <optional>

#include "rezaz/api/algo/data_types/actuator_types.h"
#include "rezaz/api/status/status.h"
#include "rezaz/controllers/actuator/actuator_controller.h"
#include "rezaz/core/data_types/lens_readout.h"

namespace rezaz {

// Converts the codes of a readout by the calibration of that camera. Internal, and `readout` stays as it is, without a
// controller, a packet or samples; those may be null. When a conversion fails, `readout` holds the other samples.
Status FillLensReadout(ActuatorController* actuator, const ActuatorReadoutPacket* packet, uint32_t camera_number,
                       std::optional<LensReadout>& readout);

// The mean logical position from `start` to `end`, both included; none without a sample in between.
std::optional<float> GetMeanLensPosition(const LensReadout& readout, int64_t start, int64_t end);

}  // namespace rezaz
