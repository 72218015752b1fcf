// The scene's work on single rows of a mosaic. Reflectances count from 0 to kReflectanceOne.
#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace imaging_driver {

inline constexpr float kReflectanceOne = 0xFFFF;
inline constexpr float kLensGainOne = 0x8000;

// Of a row's even and odd pixels: 0, 1, 2 for R, G, B.
using RowColors = std::array<int, 2>;

// The light that reaches a point of the array, relative to the centre. The radius is 1 at the corners.
constexpr float Falloff(int color, float radius_squared) {
  constexpr float kSteepness[] = {1.3f, 1.0f, 0.8f};
  return 1 / (1 + kSteepness[color] * radius_squared);
}

// The positions of one axis that something covers.
struct Span {
  int begin = 0;
  int end = 0;
};

// A row whose pixel x shows the mean of these rows and `columns[x]` of a picture. With crosstalk each filter passes
// some of the other colours too.
void SamplePictureRow(const std::array<float, 3>* picture, int picture_width, const Span& rows,
                      std::span<const Span> columns, const RowColors& colors, bool crosstalk, uint16_t* reflectances);

// Likewise the pixels from `begin` to `end`, which show one surface.
void PaintRow(const std::array<float, 3>& surface, int begin, int end, const RowColors& colors, bool crosstalk,
              uint16_t* reflectances);

// The spiral at the points (`xs[i]`, `y`), in half widths of the picture from its centre.
void DrawSpiralRow(std::span<const float> xs, float y, uint16_t* reflectances);

// Falloff and tint of a row whose pixel x has the squared radius `xs_squared[x] + y_squared`.
void ComputeLensGainRow(std::span<const float> xs_squared, float y_squared, const RowColors& colors, bool falloff,
                        float tint, uint16_t* gains);

// Of one axis, with the edge's pair of pixels continued beyond it.
constexpr int ClampKeepingColor(int position, int size) {
  if (position < 0) return (position & 1) % size;
  return position < size ? position : (size - 1 - ((size - 1 - position) & 1) + size) % size;
}

// Moves a row to the right by an even number of pixels.
void ShiftRow(std::span<const uint16_t> row, int shift, uint16_t* shifted);

// Pixels are exposed in runs, each with its own place in the noise.
inline constexpr int kExposureRun = 512;
inline constexpr int kTextureSquare = 8;  // pixels

struct RowExposure {
  std::array<float, 2> signal_per_reflectance;  // for the even and the odd pixels
  std::array<int, 2> black_levels;              // for the even and the odd pixels
  float full_scale;
  float white_level;
  float shot_variance;  // for each step of the signal
  float read_variance;
  float texture;       // the depth of the first square of the checker; the next has its negative
  int texture_origin;  // where that square begins
};

// `lens_gains` may be null. `noise` holds a pointer for each run, to values of variance 1.
void ExposeRow(const RowExposure& exposure, std::span<const uint16_t> reflectances, const uint16_t* lens_gains,
               const float* const* noise, uint16_t* pixels);

}  // namespace imaging_driver
