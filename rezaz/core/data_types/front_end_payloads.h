// Payloads of the front end and the image pipe that have one value for each exposure of a frame.
#pragma once

#include <memory>

#include "rezaz/api/memory/exposure_set.h"
#include "rezaz/api/tuning/tuning_point.h"

namespace rezaz {

using TuningPointSet = ExposureSet<std::shared_ptr<TuningPoint>>;

// The gain that was applied after the sensor.
using AppliedGainSet = ExposureSet<float>;

}  // namespace rezaz
