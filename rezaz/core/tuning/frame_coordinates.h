// The arithmetic of the tuning node: a frame's coordinates in the tuning trees, from what is known of the frame.
#pragma once

#include <array>

#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/sensor/exposure_mode.h"
#include "rezaz/api/sensor/sensor_per_frame.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_point.h"

namespace rezaz {

using ExposureCoordinates = std::array<TuningCoordinates, 3>;  // short, medium, long

// Until a frame has brought all that is needed. Only the aperture is known before.
ExposureCoordinates MakeInitialCoordinates(float amberlyn_value);

// Whether the exposure control has said enough for new coordinates.
bool HasTuningInputs(const AeFrameData& ae);

struct FrameExposure {
  const AeFrameData& ae;  // HasTuningInputs
  const AwbFrameData& awb;
  const rezaz_api::SensorPerFrameProperties* sensor;  // may be null
  rezaz_api::ExposureMode exposure_mode;              // the sensor's
  float sensitivity_boost = 1;
};

// `common` with the coordinates that light and exposure decide. OutOfRange for a colour temperature below 1.
StatusOr<ExposureCoordinates> ComputeExposureCoordinates(const FrameExposure& frame, TuningCoordinates common);

// Input over output pixels of a scaler, on the side where that is less. `crop` is of the input.
float ComputeScalerRatio(const NormalizedCrop& crop, Size input, Size output);

}  // namespace rezaz
