/*
 * Checks that the taps of each phase add up to unit gain, that the centre peak falls from class to
 * class, and that the lookup gives the first and last class for ratios 1 and 4.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/scaler/blocks/scaler_coefficients.h"

#include <algorithm>
#include <numeric>

#include "gtest/gtest.h"

namespace rezaz {
namespace {

TEST(ScalerCoefficientsTest, EveryFilterKeepsTheLevelAndTheClassesGrowSmoother) {
  const auto expect_level_kept = [](const auto& phases) {
    for (const auto& taps : phases) EXPECT_EQ(std::reduce(taps.begin(), taps.end()), 512);
  };
  // One above the peak of class 0, which is 512, so that the first comparison passes too.
  int32_t previous_peak = 513;
  for (uint32_t k = 0; k < kNumCoefficientClasses; ++k) {
    SCOPED_TRACE(k);
    const auto& [horizontal, vertical] = GetScalerCoefficients(k);
    expect_level_kept(horizontal);
    expect_level_kept(vertical);
    const int32_t peak = std::ranges::max(horizontal.front());
    EXPECT_LT(peak, previous_peak);
    previous_peak = peak;
  }
  EXPECT_EQ(GetCoefficientClass(1 << 20), 0);
  EXPECT_EQ(GetCoefficientClass(4 << 20), kNumCoefficientClasses - 1);
}

}  // namespace
}  // namespace rezaz
