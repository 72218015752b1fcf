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

TEST(ContrastSearchTest, FindsAPeakBetweenTheEndsOfAShortReach) {
  ContrastSearch search(1, 0.06F);
  while (!search.done()) search.Advance(1 / (0.1 + std::abs(search.position() - 0.968)));
  EXPECT_NEAR(search.position(), 0.968, 0.015);
}

TEST(ContrastSearchTest, KeepsItsReachWhenTheSubjectChanges) {
  constexpr float kStart = 0.5F;
  ContrastSearch search(kStart, 0.06F);
  for (int step = 0; !search.done(); ++step) {
    EXPECT_NEAR(search.position(), kStart, 0.061);
    search.Advance((step < 3 ? 1 : 0.5) / (0.1 + std::abs(search.position() - kStart)));
  }
}

TEST(ContrastSearchTest, ReachesASubjectThatMovesAwayDuringTheSearch) {
  constexpr float kTooNear = -0.2F;
  for (const float peak : {0.6F, 0.8F, 1.0F}) {
    ContrastSearch search(0);
    for (int step = 0; !search.done(); ++step) {
      search.Advance(1 / (0.02 + std::pow(search.position() - (step < 2 ? kTooNear : peak), 2)));
    }
    EXPECT_NEAR(search.position(), peak, 0.015);
  }
}

// Where a search that has ended still takes the old subject's contrast for the new one's, nobody searches again.
TEST(ContrastSearchTest, NeverRestsUnawareOnASubjectThatChangedDuringTheSearch) {
  const auto contrast_of = [](float subject, float position) { return 1 / (0.1 + std::abs(position - subject)); };
  for (const float before : {0.1F, 0.45F, 0.9F}) {
    for (const float after : {0.0F, 0.3F, 0.6F, 1.0F}) {
      for (int change = 0; change < 20; ++change) {
        SCOPED_TRACE(testing::Message() << "from " << before << " to " << after << " at step " << change);
        ContrastSearch search(0.5F);
        int step = 0;
        while (!search.done()) search.Advance(contrast_of(step++ < change ? before : after, search.position()));
        const float subject = step <= change ? before : after;
        const double seen = contrast_of(subject, search.position());
        EXPECT_TRUE(std::abs(search.position() - subject) < 0.03 || std::abs(seen / *search.contrast() - 1) > 0.2)
            << search.position();
      }
    }
  }
}

TEST(ContrastSearchTest, EndsSoonOnAPlainSkyWhoseFirstFrameWasOverexposed) {
  ContrastSearch search(1);
  int steps = 0;
  for (; !search.done(); ++steps) search.Advance(steps == 0 ? 0.5 : 1 + 0.001 * steps);
  EXPECT_LT(steps, 16);
}

TEST(ContrastSearchTest, NoiseAloneIsNoPeak) {
  const ContrastSearch search = Search(0.3F, 0.5F, 0);
  EXPECT_FALSE(search.found_peak());
  EXPECT_EQ(search.position(), 0.3F);
}

}  // namespace
}  // namespace rezaz::z3a
