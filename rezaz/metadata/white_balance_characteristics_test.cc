#include "rezaz/metadata/white_balance_characteristics.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

#include "rezaz/api/test_support/log_capture.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;
using ::testing::FloatNear;
using ::testing::HasSubstr;
using ::testing::Pointwise;

constexpr WhiteBalanceDataType kReference = WhiteBalanceDataType::kLightPanel;

std::vector<float> Values(const ColorMatrix& matrix) {
  std::vector<float> values;
  for (const Rational& value : matrix) values.push_back(static_cast<float>(value.numerator) / value.denominator);
  return values;
}

auto IsNear(const std::vector<float>& expected) { return Pointwise(FloatNear(1e-3f), expected); }

TEST(WhiteBalanceCharacteristicsTest, ImplausibleCalibrationGivesTheIdentity) {
  const struct {
    int32_t kelvin;
    float measured;
    float reference;
    float red;
    const char* warning;
  } kCases[] = {
      {3100, 0.52f, 0.5f, 1.04f, ""},
      {3100, 0.575f, 0.5f, 1, "matrix[0][0] not closed to identity"},
      {5800, 0.575f, 0.5f, 1.15f, ""},
      {3100, 0.5f, 0, 1, "zero denominator"},
      {5800, 0.5f, 0, 1, "zero denominator"},
      {5800, 0.5f, NAN, 1, "zero denominator"},
      {4000, 0.52f, 0.5f, 1, ""},
  };
  for (const auto& [kelvin, measured, reference, red, warning] : kCases) {
    const WhiteBalanceCalibration entries[] = {{.r_over_g = reference, .cct = kelvin, .type = kReference},
                                               {.r_over_g = measured, .cct = kelvin}};
    const LogCapture log;
    EXPECT_THAT(Values(kelvin == 3100 ? ComputeCalibrationTransform1(entries) : ComputeCalibrationTransform2(entries)),
                IsNear({red, 0, 0, 0, 1, 0, 0, 0, 1}));
    EXPECT_THAT(log.text(), HasSubstr(warning));
  }
}

TEST(WhiteBalanceCharacteristicsTest, GainsAreThoseOfTheModuleFromColdToWarmLight) {
  const WhiteBalanceCalibration entries[] = {
      {.r_over_g = 1, .b_over_g = 2, .gr_over_gb = 0.5f, .cct = 3100},
      {.r_over_g = 9, .gr_over_gb = 9, .type = kReference},
      {.r_over_g = 3, .b_over_g = 4, .gr_over_gb = 1.0f, .cct = 5800},
  };
  EXPECT_THAT(GetWhiteBalanceFirstGains(entries), ElementsAre(3, 1));
  EXPECT_THAT(GetWhiteBalanceSecondGains(entries), ElementsAre(4, 2));
  EXPECT_EQ(GetWhiteBalanceAverageThirdGain(entries), 0.75f);
  EXPECT_EQ(GetWhiteBalanceAverageThirdGain({}), 1.0f);
}

// The defaults describe a sensor that sees linear sRGB, so computing such a sensor must give them again.
TEST(WhiteBalanceCharacteristicsTest, AnSrgbSensorHasTheDefaultMatrices) {
  const std::vector<float> identity = Values(kIdentityMatrix);
  const SensorColorData srgb = {identity, {1, 1, 1}, identity, {1, 1, 1}};
  EXPECT_THAT(Values(ComputeColorTransform1(srgb)), IsNear(Values(kDefaultColorTransform1)));
  EXPECT_THAT(Values(ComputeColorTransform2(srgb)), IsNear(Values(kDefaultColorTransform2)));
  EXPECT_THAT(Values(ComputeForwardMatrix2(kDefaultColorTransform2)), IsNear(Values(kDefaultForwardMatrix)));
}

TEST(WhiteBalanceCharacteristicsTest, TheGainsBalanceWhiteAndTheForwardMatrixMakesItD50) {
  const SensorColorData sensor = {.matrix2 = {1.6f, -0.4f, -0.2f, -0.3f, 1.5f, -0.2f, 0, -0.6f, 1.6f},
                                  .gains2 = {2, 1, 1.6f}};
  const ColorMatrix transform = ComputeColorTransform2(sensor);
  const float d65[] = {0.950456f, 1, 1.089058f};
  const float balanced[] = {1, 1, 1};
  EXPECT_THAT(*MatrixMultiply3x3To1x3(Values(transform), d65), IsNear({1 / 2.0f, 1, 1 / 1.6f}));
  EXPECT_THAT(*MatrixMultiply3x3To1x3(Values(ComputeForwardMatrix2(transform)), balanced),
              IsNear({0.9643f, 1, 0.8251f}));
}

TEST(WhiteBalanceCharacteristicsTest, UnusableColorDataGivesTheDefaults) {
  for (const std::vector<float>& matrix :
       {std::vector<float>(8, 1), std::vector<float>(9, 0), std::vector<float>(9, NAN)}) {
    EXPECT_EQ(Values(ComputeColorTransform1({matrix, {1, 1, 1}})), Values(kDefaultColorTransform1));
  }
  EXPECT_EQ(Values(ComputeForwardMatrix1(ColorMatrix{})), Values(kDefaultForwardMatrix));
  EXPECT_EQ(Values(ComputeForwardMatrix1({})), Values(kDefaultForwardMatrix));
}

}  // namespace
}  // namespace rezaz
