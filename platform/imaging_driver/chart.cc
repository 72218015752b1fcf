#include "platform/imaging_driver/chart.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace imaging_driver {
namespace {

constexpr int kChartWidth = 1640;
constexpr int kChartHeight = 1232;
constexpr int kColumns = 6;

// Each row of hues adds up to grey, as the average scene is taken to.
constexpr Rgb kPatchReflectances[kNumChartPatches] = {
    // Muted.
    {0.36f, 0.20f, 0.14f},
    {0.14f, 0.20f, 0.36f},
    {0.20f, 0.36f, 0.14f},
    {0.36f, 0.14f, 0.20f},
    {0.14f, 0.36f, 0.20f},
    {0.20f, 0.14f, 0.36f},
    // Vivid.
    {0.60f, 0.20f, 0.03f},
    {0.03f, 0.20f, 0.60f},
    {0.20f, 0.60f, 0.03f},
    {0.60f, 0.03f, 0.20f},
    {0.03f, 0.60f, 0.20f},
    {0.20f, 0.03f, 0.60f},
    // Primaries and their complements.
    {0.03f, 0.03f, 0.45f},
    {0.03f, 0.45f, 0.03f},
    {0.45f, 0.03f, 0.03f},
    {0.55f, 0.55f, 0.03f},
    {0.55f, 0.03f, 0.55f},
    {0.03f, 0.55f, 0.55f},
    // Greys.
    {0.90f, 0.90f, 0.90f},
    {0.60f, 0.60f, 0.60f},
    {0.36f, 0.36f, 0.36f},
    {0.18f, 0.18f, 0.18f},
    {0.09f, 0.09f, 0.09f},
    {0.03f, 0.03f, 0.03f},
};

// The lines are soft and wider than the cells of a colour filter, or a sensor would see them in false colours.
float Background(int x) {
  constexpr int kLineBand = 48;
  constexpr float kLinePeriod = 24;
  const int from_edge = std::min(x, kChartWidth - 1 - x);
  if (from_edge < kLineBand) return 0.18f - 0.15f * std::cos(2 * std::numbers::pi_v<float> * from_edge / kLinePeriod);
  return std::lerp(0.06f, 0.30f, static_cast<float>(x) / kChartWidth);
}

}  // namespace

ChartPatch GetChartPatch(int index) {
  return {.left = 0.09f + 0.14f * (index % kColumns),
          .top = 0.16f + 0.175f * (index / kColumns),
          .width = 0.12f,
          .height = 0.155f,
          .reflectance = kPatchReflectances[index]};
}

Picture DrawChart() {
  Picture chart = {kChartWidth, kChartHeight, std::vector<Rgb>(kChartWidth * kChartHeight)};
  for (int x = 0; x < kChartWidth; ++x) chart.pixels[x].fill(Background(x));
  for (int y = 1; y < kChartHeight; ++y) std::copy_n(&chart.pixels[0], kChartWidth, &chart.pixels[y * kChartWidth]);

  for (int index = 0; index < kNumChartPatches; ++index) {
    const ChartPatch patch = GetChartPatch(index);
    const int left = std::lround(patch.left * kChartWidth);
    const int top = std::lround(patch.top * kChartHeight);
    for (int y = top; y < top + std::lround(patch.height * kChartHeight); ++y) {
      std::fill_n(&chart.pixels[y * kChartWidth + left], std::lround(patch.width * kChartWidth), patch.reflectance);
    }
  }
  return chart;
}

// The square runs below the patches, where the modes of 16:9 still see it.
ChartPatch GetMovingSquare(uint32_t frame_number) {
  return {.left = 0.05f + 0.01f * (frame_number % 89),
          .top = 0.85f,
          .width = 0.015f,
          .height = 0.02f,
          .reflectance = {1, 1, 1}};
}

Picture DrawPortraitBackground() {
  Picture checker = {32, 24};
  for (int i = 0; i < checker.width * checker.height; ++i) {
    checker.pixels.emplace_back().fill((i % checker.width + i / checker.width) % 2 == 0 ? 0.12f : 0.24f);
  }
  return checker;
}

ChartPatch GetPortraitOval(uint32_t frame_number) {
  constexpr int kFramesPerSwing = 60;
  constexpr float kWidth = 0.24f;
  constexpr float kHeight = 0.44f;
  const float centre = 0.5 + 0.05 * std::sin(2 * std::numbers::pi * frame_number / kFramesPerSwing);
  return {centre - kWidth / 2, 0.45f - kHeight / 2, kWidth, kHeight, {0.45f, 0.28f, 0.20f}};
}

}  // namespace imaging_driver
