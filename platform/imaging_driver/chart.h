// The pictures that the simulated cameras look at, as reflectances: what a surface gives back of white light.
#pragma once

#include <array>
#include <optional>
#include <string>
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

// Reads a binary PPM file of 8 or 16 bits as sRGB. Nothing, and *error, when it is none or is cut short.
std::optional<Picture> ReadPpmPicture(const std::string& path, std::string* error);

}  // namespace imaging_driver
