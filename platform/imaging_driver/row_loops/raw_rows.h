// The front end's work on single rows of raw images: packing, correction, and the levels of a pyramid.
#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace imaging_driver {

inline constexpr int kProcessedRawBits = 14;
inline constexpr int kMostBelowBlack = 4096;  // that a corrected pixel can lie

// Each drops the `shift` lowest bits first. RAW10 has four pixels in five bytes; a last group that is not full is
// padded.
void PackRaw10Row(std::span<const uint16_t> pixels, int shift, uint8_t* packed);
void PackRaw8Row(std::span<const uint16_t> pixels, int shift, uint8_t* packed);
void PackRaw16Row(std::span<const uint16_t> pixels, int shift, uint8_t* packed);

// To 10 bits.
void UnpackRaw10Row(const uint8_t* packed, std::span<uint16_t> pixels);
void UnpackRaw12Row(const uint8_t* packed, std::span<uint16_t> pixels);
void UnpackRaw16Row(const uint8_t* packed, std::span<uint16_t> pixels);

inline constexpr int kShadingColumns = 33;
inline constexpr int kShadingRows = 25;
inline constexpr int kShadingFractionBits = 20;

// 10 bits to 14: (16 x pixel + offset) x gain x shading. Noise below black gives negative numbers, in two's complement:
// without them the mean of a dark area would be too high, and more so for the colours with the higher gains.
struct RowCorrection {
  std::array<float, 4> offsets;                               // by column, modulo 4
  std::array<float, 4> gains;                                 // by column, modulo 4
  std::array<std::array<float, kShadingColumns>, 2> shading;  // for the even and the odd columns
  uint32_t shading_step;                                      // grid intervals for each pixel
};
void CorrectRow(const RowCorrection& correction, std::span<const uint16_t> pixels, uint16_t* corrected);

// One row of means over boxes of `source`: the rows from `first_row` to `end_row`, and for sample x the columns from
// `edges[x]` to `edges[x + 1]`, but at least `least_width`.
void BoxMeanRow(const uint16_t* source, int stride, int first_row, int end_row, std::span<const int> edges,
                int least_width, uint16_t* means);

// 14 bits to 8 through a curve of evenly spaced points.
void ApplyToneCurveRow(const std::array<uint8_t, 128>& curve, std::span<const uint16_t> luma, uint8_t* toned);

}  // namespace imaging_driver
