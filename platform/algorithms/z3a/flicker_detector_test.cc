#include "platform/algorithms/z3a/flicker_detector.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace rezaz::z3a {
namespace {

// A wall that gets brighter towards the floor, with a shelf across it, under a lamp.
std::shared_ptr<ParsedFlickerInput> Rows(double lamp_hz, double depth, float skew_ms, double level = 1e5) {
  constexpr int kRows = 600;
  auto frame = std::make_shared<ParsedFlickerInput>(ParsedFlickerInput{.rolling_shutter_skew_ms = skew_ms});
  for (int row = 0; row < kRows; ++row) {
    const double wall = 1 + 0.1 * row / kRows - (row > 200 && row < 210 ? 0.3 : 0);
    const double lamp = 1 + depth * std::sin(2 * std::numbers::pi * lamp_hz * skew_ms / 1000 * row / kRows);
    frame->samples.push_back(level * wall * lamp);
  }
  return frame;
}

TEST(FlickerDetectorTest, TellsTheMainsFromTheLampsBandsAlone) {
  const std::pair<std::shared_ptr<ParsedFlickerInput>, std::optional<int32_t>> kCases[] = {
      {Rows(100, 0.2, 30), 50},
      {Rows(120, 0.2, 30), 60},
      {Rows(120, 0.3, 20), 60},
      {Rows(100, 0, 30), std::nullopt},
      {Rows(400, 0.2, 30), std::nullopt},
      {Rows(100, 0.2, 0), std::nullopt},
      {Rows(100, 0.2, 30, /*level=*/0), std::nullopt},
      {std::make_shared<ParsedFlickerInput>(), std::nullopt},
  };
  for (int i = 0; const auto& [frame, mains_hz] : kCases) {
    SCOPED_TRACE(i++);
    EXPECT_EQ((*FlickerDetector().Process({.parsed_flicker = {nullptr, frame}}))->mains_hz, mains_hz);
  }
}

}  // namespace
}  // namespace rezaz::z3a
