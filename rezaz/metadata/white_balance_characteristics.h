// The colour description of a sensor that raw converters need, computed from the module's white-balance calibration
// and the sensor's tuning. Input that is missing or unusable gives a default, so a camera always has all six matrices.
// Matrices are row by row.

#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "rezaz/api/calibration_data/calibration_data.h"
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/util/containers.h"

namespace rezaz {

using WhiteBalanceEntries = Span<const WhiteBalanceCalibration>;  // empty: no calibration

// The module's own measurements, without the reference values; with `sort` the highest colour temperature first.
std::vector<WhiteBalanceCalibration> GetWhiteBalanceCalibrationData(WhiteBalanceEntries entries, bool sort);
int32_t CountWhiteBalanceCalibrationData(WhiteBalanceEntries entries);
std::vector<float> GetWhiteBalanceFirstGains(WhiteBalanceEntries entries);   // red over green, sorted
std::vector<float> GetWhiteBalanceSecondGains(WhiteBalanceEntries entries);  // blue over green, sorted
float GetWhiteBalanceAverageThirdGain(WhiteBalanceEntries entries);          // one green over the other; 1 without any

// From the reference sensor to this one, under incandescent light (1) and daylight (2).
ColorMatrix ComputeCalibrationTransform1(WhiteBalanceEntries entries);
ColorMatrix ComputeCalibrationTransform2(WhiteBalanceEntries entries);

// From XYZ to the reference sensor's colours.
ColorMatrix ComputeColorTransform1(const SensorColorData& data);
ColorMatrix ComputeColorTransform2(const SensorColorData& data);

// From white-balanced sensor colours to XYZ with a white of D50.
ColorMatrix ComputeForwardMatrix1(Span<const Rational> color_transform1);
ColorMatrix ComputeForwardMatrix2(Span<const Rational> color_transform2);

extern const ColorMatrix kIdentityMatrix;
extern const ColorMatrix kDefaultColorTransform1;
extern const ColorMatrix kDefaultColorTransform2;
extern const ColorMatrix kDefaultForwardMatrix;

// InvalidArgument for another number of values, and for a matrix without an inverse.
StatusOr<std::array<float, 9>> MatrixMultiply3x3(Span<const float> a, Span<const float> b);
StatusOr<std::array<float, 9>> MatrixInverse3x3(Span<const float> a);
StatusOr<std::array<float, 3>> MatrixMultiply3x3To1x3(Span<const float> a, Span<const float> v);

}  // namespace rezaz
