#include "platform/imaging_driver/row_loops/scene_rows.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace imaging_driver {
namespace {

// The inverse of the colour transform that white balance reports by default. Greys stay.
constexpr float kCrosstalk[3][3] = {
    {0.7059f, 0.2386f, 0.0555f}, {0.0780f, 0.8192f, 0.1028f}, {0.0144f, 0.3406f, 0.6450f}};

uint16_t ToReflectance(float value) { return static_cast<uint16_t>(std::min(value, 1.f) * kReflectanceOne + 0.5f); }

uint16_t FilteredReflectance(const std::array<float, 3>& surface, int color, bool crosstalk) {
  const auto& passed = kCrosstalk[color];
  return ToReflectance(crosstalk ? passed[0] * surface[0] + passed[1] * surface[1] + passed[2] * surface[2]
                                 : surface[color]);
}

// What repeats along a row, spelled out for a whole run.
struct RunPattern {
  float signal_per_reflectance[kExposureRun];
  float pedestal[kExposureRun];  // with the half that rounds
};

// Written so that the compiler turns it into vector operations.
template <bool kShaded>
void ExposeRun(const RowExposure exposure, const RunPattern& __restrict pattern,
               const uint16_t* __restrict reflectances, const uint16_t* __restrict lens_gains,
               const float* __restrict noise, int count, uint16_t* __restrict pixels) {
  for (int i = 0; i < count; ++i) {
    float signal = reflectances[i] * pattern.signal_per_reflectance[i];
    if constexpr (kShaded) signal *= lens_gains[i];
    signal = std::min(signal, exposure.full_scale);
    const float deviation = __builtin_elementwise_sqrt(signal * exposure.shot_variance + exposure.read_variance);
    const float value = signal + deviation * noise[i] + pattern.pedestal[i];
    pixels[i] = static_cast<int16_t>(std::min(std::max(value, 0.f), exposure.white_level));
  }
}

}  // namespace

void SamplePictureRow(const std::array<float, 3>* picture, int picture_width, const Span& rows,
                      std::span<const Span> columns, const RowColors& colors, bool crosstalk, uint16_t* reflectances) {
  for (size_t x = 0; x < columns.size(); ++x) {
    const auto [begin, end] = columns[x];
    const float share = 1.f / ((rows.end - rows.begin) * (end - begin));
    std::array<float, 3> mean = {};
    for (int y = rows.begin; y < rows.end; ++y) {
      const std::array<float, 3>* const row = picture + ptrdiff_t{y} * picture_width;
      for (int i = begin; i < end; ++i) {
        for (int color = 0; color < 3; ++color) mean[color] += row[i][color] * share;
      }
    }
    reflectances[x] = FilteredReflectance(mean, colors[x & 1], crosstalk);
  }
}

void PaintRow(const std::array<float, 3>& surface, int begin, int end, const RowColors& colors, bool crosstalk,
              uint16_t* reflectances) {
  const uint16_t pair[] = {FilteredReflectance(surface, colors[0], crosstalk),
                           FilteredReflectance(surface, colors[1], crosstalk)};
  for (int x = begin; x < end; ++x) reflectances[x] = pair[x & 1];
}

void DrawSpiralRow(std::span<const float> xs, float y, uint16_t* reflectances) {
  constexpr float kTurn = 2 * std::numbers::pi;
  constexpr float kOctavesPerTurn = 6;
  for (const float x : xs) {
    const float octaves = std::log2(std::max(x * x + y * y, 1e-12f)) / 2;
    const float turns = std::atan2(y, x) / kTurn - octaves / kOctavesPerTurn;
    *reflectances++ = ToReflectance(turns - std::floor(turns) < 0.5f ? 0.45f : 0.06f);
  }
}

void ComputeLensGainRow(std::span<const float> xs_squared, float y_squared, const RowColors& colors, bool falloff,
                        float tint, uint16_t* gains) {
  for (size_t x = 0; x < xs_squared.size(); ++x) {
    const int color = colors[x & 1];
    const float radius_squared = xs_squared[x] + y_squared;
    float gain = falloff ? Falloff(color, radius_squared) : 1;
    if (color == 0 && tint != 0) gain *= std::exp(-tint * radius_squared);
    gains[x] = static_cast<uint16_t>(std::min(gain * kLensGainOne + 0.5f, float{UINT16_MAX}));
  }
}

void ShiftRow(std::span<const uint16_t> row, int shift, uint16_t* shifted) {
  const int width = row.size();
  const int begin = std::clamp(shift, 0, width);
  const int end = std::clamp(width + shift, 0, width);
  for (int x = 0; x < begin; ++x) shifted[x] = row[ClampKeepingColor(x - shift, width)];
  if (begin < end) std::copy_n(&row[begin - shift], end - begin, shifted + begin);
  for (int x = end; x < width; ++x) shifted[x] = row[ClampKeepingColor(x - shift, width)];
}

void ExposeRow(const RowExposure& exposure, std::span<const uint16_t> reflectances, const uint16_t* lens_gains,
               const float* const* noise, uint16_t* pixels) {
  constexpr int kPeriod = 2 * kTextureSquare;
  static_assert(kExposureRun % kPeriod == 0);
  RunPattern pattern;
  for (int x = 0; x < kPeriod; ++x) {
    const bool first_square = ((x - exposure.texture_origin) & kTextureSquare) == 0;
    pattern.signal_per_reflectance[x] = exposure.signal_per_reflectance[x & 1] *
                                        (1 + (first_square ? exposure.texture : -exposure.texture)) /
                                        (lens_gains != nullptr ? kLensGainOne : 1);
    pattern.pedestal[x] = exposure.black_levels[x & 1] + 0.5f;
  }
  for (int x = kPeriod; x < kExposureRun; x += kPeriod) {
    std::copy_n(pattern.signal_per_reflectance, kPeriod, pattern.signal_per_reflectance + x);
    std::copy_n(pattern.pedestal, kPeriod, pattern.pedestal + x);
  }
  const int width = reflectances.size();
  for (int x = 0; x < width; x += kExposureRun, ++noise) {
    const int count = std::min(kExposureRun, width - x);
    if (lens_gains != nullptr) {
      ExposeRun<true>(exposure, pattern, &reflectances[x], lens_gains + x, *noise, count, pixels + x);
    } else {
      ExposeRun<false>(exposure, pattern, &reflectances[x], nullptr, *noise, count, pixels + x);
    }
  }
}

}  // namespace imaging_driver
