/*
 * Derives the matrices that relate a sensor's colours to XYZ, and a few gain lists, from
 * calibration entries and tuning data. The matrix functions come in pairs, one for each of two
 * lights, and share one calculation per pair. A step that fails travels up as a status and ends in
 * a default matrix, so callers see no error. The forward matrices start from a colour transform,
 * which has to be computed first. The 3x3 helpers at the end check sizes before they hand raw
 * pointers to Eigen, and the calculations rely on that.
 */
#include "rezaz/metadata/white_balance_characteristics.h"

#include <Eigen/Core>
#include <Eigen/LU>
#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <limits>
#include <optional>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/saturating_cast.h"

namespace rezaz {
namespace {

using Matrix = std::array<float, 9>;
using Vector = std::array<float, 3>;
using EigenMatrix = Eigen::Matrix<float, 3, 3, Eigen::RowMajor>;
using MatrixView = Eigen::Map<const EigenMatrix>;

constexpr int32_t kDenominator = 10000;
constexpr size_t kExpectedMeasurements = 3;
constexpr double kMaxDeviationFromIdentity = 0.1;
constexpr WhiteBalanceDataType kMeasured = WhiteBalanceDataType::kDeviceModule;
constexpr WhiteBalanceDataType kReference = WhiteBalanceDataType::kLightPanel;

constexpr Matrix kSrgbToXyzD50 = {0.436075f, 0.385065f, 0.143080f, 0.222504f, 0.716879f,
                                  0.060617f, 0.013932f, 0.097104f, 0.714173f};
constexpr Matrix kAdaptation1 = {0.877953f, -0.091529f, 0.256618f,  -0.111737f, 1.092432f,
                                 0.085179f, 0.050201f,  -0.083764f, 2.399403f};
constexpr Matrix kAdaptation2 = {1.047811f,  0.022887f,  -0.050127f, 0.029542f, 0.990484f,
                                 -0.017049f, -0.009235f, 0.015044f,  0.752132f};
constexpr Vector kD50White = {0.964296f, 1.0f, 0.825105f};

struct Illuminant {
  // Matched exactly against the cct of the calibration entries; it plays no part in the colour
  // calculations.
  int32_t calibration_kelvin;
  Vector white;  // XYZ
  // Takes the white above to that of D50, so the two must change together. For the second light
  // the first row gives 1.0478 * 0.9505 + 0.0229 - 0.0501 * 1.0891, about 0.964.
  Matrix adaptation_to_d50;
};
constexpr Illuminant kIlluminant1 = {3100, {1.098675f, 1.0f, 0.355916f}, kAdaptation1};
constexpr Illuminant kIlluminant2 = {5800, {0.950456f, 1.0f, 1.089058f}, kAdaptation2};

constexpr ColorMatrix OverDenominator(const std::array<int32_t, 9>& numerators) {
  ColorMatrix matrix{};
  for (size_t i = 0; i < matrix.size(); ++i) matrix[i] = {numerators[i], kDenominator};
  return matrix;
}

// Four decimals survive: 1.23456 becomes 12346.
int32_t ToNumerator(float value) { return SaturatingCast<int32_t>(std::round(value * kDenominator)); }

ColorMatrix ToRationalsOr(const StatusOr<Matrix>& matrix, const ColorMatrix& fallback) {
  if (!matrix.ok()) return fallback;
  std::array<int32_t, 9> numerators;
  std::ranges::transform(*matrix, numerators.begin(), ToNumerator);
  return OverDenominator(numerators);
}

// Reads three values without a check, so callers make sure of the length first.
Matrix Diagonal(Span<const float> values) { return {values[0], 0, 0, 0, values[1], 0, 0, 0, values[2]}; }

Status CheckIs3x3(std::string_view function, std::string_view argument, Span<const float> matrix) {
  if (matrix.size() == 9) return OkStatus();
  return InvalidArgumentErrorBuilder() << function << argument << matrix.size() << " != 3x3";
}

std::vector<float> SortedGains(WhiteBalanceEntries entries, float WhiteBalanceCalibration::* gain) {
  std::vector<float> gains;
  // Returns before GetWhiteBalanceCalibrationData can warn about the count, so a camera without
  // calibration does not log here.
  if (entries.empty()) return gains;
  // The order is by colour temperature, not by gain, so the same index in the red and blue lists
  // means the same measurement.
  for (const WhiteBalanceCalibration& entry : GetWhiteBalanceCalibrationData(entries, /*sort=*/true))
    gains.push_back(entry.*gain);
  return gains;
}

Status CheckCloseToIdentity(const ColorMatrix& matrix, double tolerance) {
  for (size_t i = 0; i < matrix.size(); ++i) {
    if (matrix[i].denominator == 0) return InvalidArgumentError("zero denominator");
    const double value = static_cast<double>(matrix[i].numerator) / matrix[i].denominator;
    // The numerator alone is the expected value because kIdentityMatrix has only denominators of
    // 1. An infinite tolerance lets every finite ratio pass, which leaves the zero denominator
    // above as the one reason to refuse.
    if (std::abs(value - kIdentityMatrix[i].numerator) > tolerance) {
      return InvalidArgumentErrorBuilder() << "matrix[" << i / 3 << "][" << i % 3 << "] not closed to identity";
    }
  }
  return OkStatus();
}

// Only red and blue get a ratio; green stays 1 since both gains are relative to it. A reading of
// 0.52 against a reference of 0.50 gives 5200/5000 = 1.04, which a tolerance of 0.1 accepts. With
// 0.60 the ratio is 1.2, and the whole matrix, not just that element, falls back to identity.
ColorMatrix CalibrationTransform(WhiteBalanceEntries entries, const Illuminant& light, double tolerance) {
  const auto find = [&](WhiteBalanceDataType type) {
    return std::ranges::find_if(entries, [&](const WhiteBalanceCalibration& entry) {
      return entry.cct == light.calibration_kelvin && entry.type == type;
    });
  };
  const auto measured = find(kMeasured);
  const auto reference = find(kReference);
  if (measured == entries.end() || reference == entries.end()) return kIdentityMatrix;

  ColorMatrix transform = kIdentityMatrix;
  // Both values are scaled by 10000, which cancels. A reference that rounds to 0 becomes a zero
  // denominator, which the check below refuses.
  transform.front() = {ToNumerator(measured->r_over_g), ToNumerator(reference->r_over_g)};
  transform.back() = {ToNumerator(measured->b_over_g), ToNumerator(reference->b_over_g)};
  const Status status = CheckCloseToIdentity(transform, tolerance);
  if (status.ok()) return transform;
  LOG(WARNING) << "invalid white balance calibration data: " << status;
  return kIdentityMatrix;
}

// The matrices act from right to left on a column of colours: gains first, then the correction,
// then sRGB to XYZ at D50. The inverse leads from D50 back to the sensor, and the adaptation on
// its right lets it start from XYZ under the light itself.
StatusOr<Matrix> ColorTransform(Span<const float> correction, Span<const float> gains, const Illuminant& light) {
  if (gains.size() != 3) return InvalidArgumentError("Three white-balance gains are needed");
  ASSIGN_OR_RETURN(const Matrix balanced_to_xyz, MatrixMultiply3x3(kSrgbToXyzD50, correction));
  ASSIGN_OR_RETURN(const Matrix sensor_to_xyz, MatrixMultiply3x3(balanced_to_xyz, Diagonal(gains)));
  ASSIGN_OR_RETURN(const Matrix xyz_to_sensor, MatrixInverse3x3(sensor_to_xyz));
  return MatrixMultiply3x3(xyz_to_sensor, light.adaptation_to_d50);
}

// The neutral is the sensor's response to the white of the light. Scaling the columns by it undoes
// the white balance, so (1, 1, 1) goes to the neutral, from there to the white of the light and
// through the adaptation to about that of D50.
StatusOr<Matrix> ForwardMatrix(Span<const Rational> color_transform, const Illuminant& light) {
  Matrix xyz_to_sensor;
  if (color_transform.size() < xyz_to_sensor.size()) return InvalidArgumentError("Nine values are needed");
  std::ranges::transform(color_transform.first(xyz_to_sensor.size()), xyz_to_sensor.begin(), [](Rational value) {
    // A zero denominator gives infinity or NaN here. The determinant is then not finite,
    // MatrixInverse3x3 returns an error and the default is used.
    return static_cast<float>(value.numerator) / static_cast<float>(value.denominator);
  });
  ASSIGN_OR_RETURN(const Vector neutral, MatrixMultiply3x3To1x3(xyz_to_sensor, light.white));
  ASSIGN_OR_RETURN(const Matrix sensor_to_xyz, MatrixInverse3x3(xyz_to_sensor));
  ASSIGN_OR_RETURN(const Matrix sensor_to_d50, MatrixMultiply3x3(light.adaptation_to_d50, sensor_to_xyz));
  ASSIGN_OR_RETURN(const Matrix forward, MatrixMultiply3x3(sensor_to_d50, Diagonal(neutral)));

  // Scales the rows so that the balanced white becomes exactly that of D50.
  ASSIGN_OR_RETURN(const Vector white, MatrixMultiply3x3To1x3(forward, Vector{1, 1, 1}));
  ASSIGN_OR_RETURN(const Matrix to_unit_white, MatrixInverse3x3(Diagonal(white)));
  // Multiplying from the left scales rows: one that sums to 0.96 where D50 has 0.964296 is
  // multiplied by 0.964296 / 0.96.
  ASSIGN_OR_RETURN(const Matrix to_d50_white, MatrixMultiply3x3(Diagonal(kD50White), to_unit_white));
  return MatrixMultiply3x3(to_d50_white, forward);
}

}  // namespace

constinit const ColorMatrix kIdentityMatrix = {
    {{1, 1}, {0, 1}, {0, 1}, {0, 1}, {1, 1}, {0, 1}, {0, 1}, {0, 1}, {1, 1}}};
constinit const ColorMatrix kDefaultColorTransform1 =
    OverDenominator({29074, -20121, -5107, -10717, 21800, -77, 1593, -3745, 33707});
constinit const ColorMatrix kDefaultColorTransform2 =
    OverDenominator({32405, -15371, -4985, -9693, 18760, 416, 556, -2040, 10572});
// This is kSrgbToXyzD50 rounded to four decimals. Its rows add up to 0.9643, 1 and 0.8252, close
// to kD50White.
constinit const ColorMatrix kDefaultForwardMatrix =
    OverDenominator({4361, 3851, 1431, 2225, 7169, 606, 139, 971, 7142});

std::vector<WhiteBalanceCalibration> GetWhiteBalanceCalibrationData(WhiteBalanceEntries entries, bool sort) {
  std::vector<WhiteBalanceCalibration> measured;
  std::ranges::copy_if(entries, std::back_inserter(measured),
                       [](const WhiteBalanceCalibration& entry) { return entry.type == kMeasured; });
  // Another number is only logged; the entries are returned all the same.
  if (measured.size() != kExpectedMeasurements) {
    LOG(WARNING) << "Unexpected number of white balance calibration data: " << measured.size()
                 << " != " << kExpectedMeasurements;
  }
  if (sort) std::ranges::sort(measured, std::greater(), &WhiteBalanceCalibration::cct);
  return measured;
}

int32_t CountWhiteBalanceCalibrationData(WhiteBalanceEntries entries) {
  return static_cast<int32_t>(std::ranges::count(entries, kMeasured, &WhiteBalanceCalibration::type));
}

std::vector<float> GetWhiteBalanceFirstGains(WhiteBalanceEntries entries) {
  return SortedGains(entries, &WhiteBalanceCalibration::r_over_g);
}

std::vector<float> GetWhiteBalanceSecondGains(WhiteBalanceEntries entries) {
  return SortedGains(entries, &WhiteBalanceCalibration::b_over_g);
}

float GetWhiteBalanceAverageThirdGain(WhiteBalanceEntries entries) {
  const int32_t count = CountWhiteBalanceCalibrationData(entries);
  if (count == 0) return 1.0f;
  float sum = 0;
  for (const WhiteBalanceCalibration& entry : entries) {
    if (entry.type == kMeasured) sum += entry.gr_over_gb;
  }
  return sum / static_cast<float>(count);
}

ColorMatrix ComputeCalibrationTransform1(WhiteBalanceEntries entries) {
  return CalibrationTransform(entries, kIlluminant1, kMaxDeviationFromIdentity);
}

ColorMatrix ComputeCalibrationTransform2(WhiteBalanceEntries entries) {
  // Here a ratio of 1.2 is kept, which the first transform would reject.
  return CalibrationTransform(entries, kIlluminant2, std::numeric_limits<double>::infinity());
}

ColorMatrix ComputeColorTransform1(const SensorColorData& data) {
  return ToRationalsOr(ColorTransform(data.matrix1, data.gains1, kIlluminant1), kDefaultColorTransform1);
}

ColorMatrix ComputeColorTransform2(const SensorColorData& data) {
  return ToRationalsOr(ColorTransform(data.matrix2, data.gains2, kIlluminant2), kDefaultColorTransform2);
}

ColorMatrix ComputeForwardMatrix1(Span<const Rational> color_transform1) {
  return ToRationalsOr(ForwardMatrix(color_transform1, kIlluminant1), kDefaultForwardMatrix);
}

ColorMatrix ComputeForwardMatrix2(Span<const Rational> color_transform2) {
  return ToRationalsOr(ForwardMatrix(color_transform2, kIlluminant2), kDefaultForwardMatrix);
}

StatusOr<Matrix> MatrixMultiply3x3(Span<const float> a, Span<const float> b) {
  RETURN_IF_ERROR(CheckIs3x3("MatrixMultiply3x3", " input1 size ", a));
  RETURN_IF_ERROR(CheckIs3x3("MatrixMultiply3x3", " input2 size ", b));
  Matrix product;
  // Both sides are mapped row by row. Eigen's own default is column by column, which would read
  // the arrays transposed.
  EigenMatrix::Map(product.data()) = MatrixView(a.data()) * MatrixView(b.data());
  return product;
}

StatusOr<Matrix> MatrixInverse3x3(Span<const float> a) {
  RETURN_IF_ERROR(CheckIs3x3("MatrixInverse3x3", " input size ", a));
  const MatrixView matrix(a.data());
  const float determinant = matrix.determinant();
  // NaN compares false with everything, so the magnitude test alone would let it through.
  if (!std::isfinite(determinant) || std::abs(determinant) < std::numeric_limits<float>::epsilon()) {
    return InvalidArgumentError("Inverse matrix doesn't exist");
  }
  Matrix inverse;
  EigenMatrix::Map(inverse.data()) = matrix.inverse();
  return inverse;
}

StatusOr<Vector> MatrixMultiply3x3To1x3(Span<const float> a, Span<const float> v) {
  RETURN_IF_ERROR(CheckIs3x3("MatrixMultiply3x3To1x3", " input1 size ", a));
  if (v.size() != 3)
    return InvalidArgumentErrorBuilder() << "MatrixMultiply3x3To1x3 input2 size " << v.size() << " != 1x3";
  Vector product;
  Eigen::Vector3f::Map(product.data()) = MatrixView(a.data()) * Eigen::Vector3f::Map(v.data());
  return product;
}

}  // namespace rezaz
