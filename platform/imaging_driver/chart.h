// The pictures that the simulated cameras look at, as reflectances: what a surface gives back of white light.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

namespace imaging_driver {

using Rgb = std::array<float, 3>;  // linear

struct Picture {
  int width = 0;
  int height = 0;
  std::vector<Rgb> pixels;  // row by row
};

struct ChartPatch {
  float left = 0;  // all four as fractions of the picture
  float top = 0;
  float width = 0;
  float height = 0;
  Rgb reflectance = {};
};

// Four rows of six. The last row is grey, from white to black.
inline constexpr int kNumChartPatches = 24;
inline constexpr int kFirstGreyChartPatch = 18;
ChartPatch GetChartPatch(int index);

// The patches on a grey ramp, with fine lines at the left and right edges.
Picture DrawChart();

// The white square that runs over the chart in a sensor's frame.
ChartPatch GetMovingSquare(uint32_t frame_number);

// The portrait: a grey checker, and the box of the skin-coloured ellipse that swings before it.
Picture DrawPortraitBackground();
ChartPatch GetPortraitOval(uint32_t frame_number);

}  // namespace imaging_driver
