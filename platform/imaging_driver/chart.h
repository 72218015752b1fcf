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

// The portrait: a grey checker, and a person who swings before it. They are drawn in the middle of their swing; where
// they are not, the picture is black.
Picture DrawPortraitBackground();
Picture DrawPerson();

// The face in that picture, which is an ellipse, and its skin.
inline constexpr ChartPatch kPersonFace = {0.38f, 0.23f, 0.24f, 0.44f, {0.45f, 0.28f, 0.20f}};

// How far they are to the right of there in a sensor's frame, and at most, as fractions of the picture.
float GetPersonSwing(uint32_t frame_number);
inline constexpr float kWidestSwing = 0.05f;

}  // namespace imaging_driver
