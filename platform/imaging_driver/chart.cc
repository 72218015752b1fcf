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

// A person is made of ellipses, from the back to the front. Each is on both sides of the face.
struct Feature {
  float x;  // these four in half sizes of the face, from its middle
  float y;
  float half_width;
  float half_height;
  float softness;  // the share of its area over which it fades
  Rgb reflectance;
};
constexpr Feature kPerson[] = {
    {0, 2.55f, 2.1f, 1.3f, 0, {0.08f, 0.13f, 0.20f}},             // shoulders
    {0, -0.26f, 1.27f, 1.10f, 0, {0.055f, 0.04f, 0.03f}},         // hair
    {0, 1.10f, 0.58f, 0.50f, 0, {0.06f, 0.10f, 0.16f}},           // collar
    {0, 0, 1, 1, 0.02f, kPersonFace.reflectance},                 // face
    {0.42f, -0.92f, 0.48f, 0.24f, 0.1f, {0.055f, 0.04f, 0.03f}},  // fringe
    {0.42f, -0.20f, 0.32f, 0.17f, 1, {0.19f, 0.12f, 0.08f}},      // eye sockets
    {0.42f, -0.37f, 0.26f, 0.05f, 0.6f, {0.08f, 0.055f, 0.04f}},  // brows
    {0.42f, -0.20f, 0.18f, 0.065f, 0.3f, {0.50f, 0.50f, 0.50f}},  // eyes
    {0.42f, -0.20f, 0.09f, 0.065f, 0.3f, {0.04f, 0.03f, 0.02f}},  // irises
    {0, 0.20f, 0.19f, 0.06f, 1, {0.18f, 0.11f, 0.08f}},           // below the nose
    {0, 0.45f, 0.36f, 0.12f, 0.4f, {0.30f, 0.09f, 0.08f}},        // mouth
    {0, 0.36f, 0.46f, 0.11f, 0.3f, kPersonFace.reflectance},      // what makes it smile
};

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

Picture DrawPerson() {
  Picture person = {kChartWidth, kChartHeight, std::vector<Rgb>(kChartWidth * kChartHeight)};
  for (const Feature& feature : kPerson) {
    for (int y = 0; y < kChartHeight; ++y) {
      const float from_top = ((y + 0.5f) / kChartHeight - kPersonFace.top) / kPersonFace.height;
      const float down = (2 * from_top - 1 - feature.y) / feature.half_height;
      if (std::abs(down) >= 1) continue;
      for (int x = 0; x < kChartWidth; ++x) {
        const float from_left = ((x + 0.5f) / kChartWidth - kPersonFace.left) / kPersonFace.width;
        const float across = (std::abs(2 * from_left - 1) - feature.x) / feature.half_width;
        const float inside = 1 - across * across - down * down;
        if (inside <= 0) continue;
        Rgb& pixel = person.pixels[y * kChartWidth + x];
        const bool is_outline = pixel == Rgb();  // has nothing behind it to fade into
        const float share = inside < feature.softness && !is_outline ? inside / feature.softness : 1;
        for (int i = 0; i < 3; ++i) pixel[i] = std::lerp(pixel[i], feature.reflectance[i], share);
      }
    }
  }
  return person;
}

float GetPersonSwing(uint32_t frame_number) {
  constexpr int kFramesPerSwing = 60;
  return kWidestSwing * std::sin(2 * std::numbers::pi_v<float> * frame_number / kFramesPerSwing);
}

}  // namespace imaging_driver
