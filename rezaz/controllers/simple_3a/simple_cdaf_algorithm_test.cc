/*
 * Plays both the lens and the statistics for the sweep, with no controller around it. Sweep()
 * feeds one frame at a time until the search ends, and the test then probes the sharpness bar from
 * both sides. One search object serves all cases, so each sweep must also forget the last.
 */
#include "rezaz/controllers/simple_3a/simple_cdaf_algorithm.h"

#include <gtest/gtest.h>

#include "rezaz/api/test_support/log_capture.h"

namespace rezaz {
namespace {

// Without a value it has no regions.
class Contrast : public rezaz_api::CdafCommonStatistics {
 public:
  explicit Contrast(std::optional<int64_t> value) : CdafCommonStatistics(value ? 1 : 0), value_(value.value_or(0)) {}

  // The two bands that count add up to the value, even a negative one, as unsigned sums wrap. The
  // 1000s must be ignored.
  rezaz_api::CdafStatsV1 GetCdafStatsV1(size_t) const override { return {.values = {value_ - 1, 1000, 1, 1000}}; }

 private:
  uint64_t value_;
};

// The first positions have these contrasts and the others no statistics. While the lens is on its way and settles, the
// statistics lie.
float Sweep(SimpleCdafAlgorithm& search, const std::vector<int64_t>& contrasts) {
  float before = 0.7F;
  float position = search.ProcessFrame(Contrast(9999), before);
  for (size_t step = 0; !search.IsSweepDone(); ++step) {
    // Three frames stay below the eight after which the search stops waiting for the lens. A
    // measured 9999 would win the sweep.
    for (int i = 0; i < 3; ++i) EXPECT_EQ(search.ProcessFrame(Contrast(9999), before), position);
    before = position;
    for (int i = 0; i < 2; ++i) EXPECT_EQ(search.ProcessFrame(Contrast(9999), position), position);
    position = search.ProcessFrame(Contrast(step < contrasts.size() ? std::optional(contrasts[step]) : std::nullopt),
                                   position);
  }
  return position;
}

TEST(SimpleCdafAlgorithmTest, EndsAtTheSharpestPositionAndJudgesLaterFramesByIt) {
  // For the first case the bar is halfway from 50 to its better neighbour 30, so 40. Halves go
  // toward zero: 7 and 4 give 5, -3 and -4 give -3. Equal peaks go to the earlier position, and
  // the last case would overflow a 64-bit sum.
  const struct {
    std::vector<int64_t> contrasts;
    float position;
    int64_t least_in_focus;
  } cases[] = {
      {{10, 20, 50, 30, 5}, 0.10F, 40},
      {{10, 40, 50, 30}, 0.10F, 45},
      {{10, 30, 30, 5}, 0.05F, 30},
      {{7, 4}, 0, 5},
      {{-3, -4}, 0, -3},
      {{1, 2, 8}, 0.10F, 5},
      {{6}, 0, 6},
      {{INT64_MAX, INT64_MAX}, 0, INT64_MAX},
  };
  const LogCapture log;
  SimpleCdafAlgorithm search;
  for (const auto& [contrasts, position, least_in_focus] : cases) {
    SCOPED_TRACE(::testing::PrintToString(contrasts));
    EXPECT_FLOAT_EQ(Sweep(search, contrasts), position);
    EXPECT_TRUE(search.IsInFocus(Contrast(least_in_focus)));
    EXPECT_FALSE(search.IsInFocus(Contrast(least_in_focus - 1)));
    EXPECT_FALSE(search.IsInFocus(Contrast(std::nullopt)));
  }

  // With nothing measured the lens goes to infinity and no bar exists, so not even the highest
  // contrast counts as in focus.
  EXPECT_EQ(Sweep(search, {}), 1);
  EXPECT_FALSE(search.IsInFocus(Contrast(INT64_MAX)));
}

}  // namespace
}  // namespace rezaz
