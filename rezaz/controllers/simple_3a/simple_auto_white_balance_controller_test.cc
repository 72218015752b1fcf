/*
 * Checks the gain arithmetic first on a single hand-filled cell, then through the controller in a
 * closed loop, where a grey scene under changing light has to come out grey. The second test
 * compares the gains in the result with those in the metadata, since both carry them.
 */
#include "rezaz/controllers/simple_3a/simple_auto_white_balance_controller.h"

#include <algorithm>
#include <cmath>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/z3a_parser/test_support/closed_loop.h"

namespace rezaz {
namespace {

using ::testing::Each;
using ::testing::ElementsAre;

std::array<float, 4> AsArray(const WhiteBalanceConfig& gains) { return {gains.r, gains.g_even, gains.g_odd, gains.b}; }

TEST(SimpleAutoWhiteBalanceTest, GainsRaiseEachChannelToTheStrongestAndSkipBrokenCells) {
  // In the second case red gets 10 / 8 and blue 10 / 5. In the fourth, red's 4 is cut to 1.5 and
  // the empty blue stays at 1. The infinite green passes the cell check, and only the test for
  // finite gains makes it neutral.
  const struct {
    float red;
    float green;
    float blue;
    uint32_t pixels;
    std::array<float, 4> gains;
  } cases[] = {
      {8, 8, 8, 4, {1, 1, 1, 1}},        {8, 10, 5, 4, {1.25, 1, 1, 2}}, {16, 8, 8, 4, {1, 1.5, 1.5, 2}},
      {2, 8, 0, 4, {1.5, 1, 1, 1}},      {-1, 8, 4, 4, {1, 1, 1, 1}},    {NAN, 8, 4, 4, {1, 1, 1, 1}},
      {8, 8, 4, 1U << 31, {1, 1, 1, 1}}, {8, 8, 4, 0, {1, 1, 1, 1}},     {8, INFINITY, 4, 4, {1, 1, 1, 1}},
  };
  const auto stats = std::make_unique<ParsedAwbSimpleStatistics>();
  ParsedAwbSimpleStatistics::Block& cells = stats->grid.block_a;
  for (const auto& [red, green, blue, pixels, gains] : cases) {
    cells.red[0] = red;
    cells.green_red[0] = cells.green_blue[0] = green;
    cells.blue[0] = blue;
    cells.pixel_count[0] = pixels;
    // The count is capped to the grid's size, so the cells after the first are read as well and
    // must add nothing.
    EXPECT_EQ(AsArray(AnalyzeGridStatsGrayWorld(stats->grid, UINT32_MAX)), gains) << red << " " << green << " " << blue;
  }
}

TEST(SimpleAutoWhiteBalanceTest, GreyComesOutGreyAsFarAsTheRedGainReaches) {
  const LogCapture log;
  SimpleAutoWhiteBalanceController controller;
  ClosedLoop loop({.awb = &controller, .scene = "grey"});
  for (const float kelvin : {2800, 3500, 5000, 7500}) {
    loop.SetLight(800, kelvin);
    const ClosedLoop::Frame& frame = loop.Step();
    const auto [red, blue] = frame.BalancedPatchRatios(0);
    const WhiteBalanceConfig& gains = *frame.awb.white_balance_config;
    EXPECT_NEAR(blue, 1, 0.05) << kelvin;
    // Red may fall short only when its gain has reached the limit.
    EXPECT_TRUE(std::abs(red - 1) <= 0.05 || (red < 1 && gains.r == 1.5F)) << kelvin << " K: " << red;
    EXPECT_THAT(frame.metadata->GetEntryData<float>(ANDROID_COLOR_CORRECTION_GAINS),
                ElementsAre(gains.r, gains.g_even, gains.g_odd, gains.b));
    EXPECT_EQ(frame.Get(ANDROID_CONTROL_AWB_STATE), ANDROID_CONTROL_AWB_STATE_CONVERGED);
  }

  // An image of one level throughout has no cast to correct, whether black or saturated.
  for (const uint16_t level : {0, int{BayerImage::kFullScale}}) {
    loop.alter_image = [level](BayerImage& image) { std::ranges::fill(image.pixels, level); };
    EXPECT_THAT(AsArray(*loop.Step().awb.white_balance_config), Each(1)) << level;
  }
}

}  // namespace
}  // namespace rezaz
