// Which of a sensor's modes serves a stream configuration best.
#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <vector>

#include "rezaz/drivers/sensors/common/sensor_setup.h"
#include "rezaz/drivers/sensors/sensor_mode_requirement.h"

namespace rezaz {

// A forced mode; else the one that covers the size with the nearest aspect ratio and the least frame rate to spare;
// else a full-width one, or the first. A RAW stream gets a mode of its size, however slow it is and whichever is
// forced. Nothing only where no other mode can stand in: full resolution, HDR, or a RAW stream of a size that no mode
// has. With `pick_transition_mode` the mode must also serve a virtual camera.
std::optional<size_t> GetModeIndex(const SensorSetup& setup, const SensorModeRequirement& requirement,
                                   bool pick_transition_mode);

// What the sensor sends before the transition: the output of its source mode, else the one that it gives, else none.
rezaz_api::SensorOutput GetTransitionSourceOutput(std::span<const rezaz_api::SensorMode> modes,
                                                  const rezaz_api::SensorTransition& transition_info);

bool IsLargerInBothDimensions(Size a, Size b);

// What a sensor gives of a picture that another lens of the logical camera may fill: the size itself, or the largest of
// its shape that the pixel array has.
Size FitIntoArray(Size size, Size pixel_array);

}  // namespace rezaz
