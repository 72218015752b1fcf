#include "platform/algorithms/z3a/contrast_search.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

namespace rezaz::z3a {
namespace {

// A narrow peak of this height on a floor of 1, with noise of half a percent.
ContrastSearch Search(float start, float peak, double height) {
  std::minstd_rand random;
  ContrastSearch search(start);
  while (!search.done()) {
    EXPECT_TRUE(0 <= search.position() && search.position() <= 1);
    const double noise = 0.005 * (2.0 * random() / random.max() - 1);
    search.Advance(1 + noise + height * std::exp(-std::pow((search.position() - peak) / 0.1, 2)));
  }
  return search;
}

TEST(ContrastSearchTest, FindsAnyPeakFromAnyStartAcrossANoisyFloor) {
  for (float start = 0; start <= 1; start += 0.125F) {
    for (float peak = 0; peak <= 1; peak += 0.03125F) {
      const ContrastSearch search = Search(start, peak, 5);
      EXPECT_TRUE(search.found_peak());
      EXPECT_NEAR(search.position(), peak, 0.015) << "from " << start;
    }
  }
}

TEST(ContrastSearchTest, ReachesASubjectThatMovesAwayDuringTheSearch) {
  constexpr float kTooNear = -0.2F;
  for (const float peak : {0.6F, 0.8F, 1.0F}) {
    ContrastSearch search(0);
    for (int step = 0; !search.done(); ++step) {
      search.Advance(1 / (0.02 + std::pow(search.position() - (step < 3 ? kTooNear : peak), 2)));
    }
    EXPECT_NEAR(search.position(), peak, 0.015);
  }
}

TEST(ContrastSearchTest, NoiseAloneIsNoPeak) {
  const ContrastSearch search = Search(0.3F, 0.5F, 0);
  EXPECT_FALSE(search.found_peak());
  EXPECT_EQ(search.position(), 0.3F);
}

}  // namespace
}  // namespace rezaz::z3a
