/*
 * Folds a gain per cell into a local tone mapping grid, so that the gain needs no step of its own.
 * After validation the guide curve is turned into two tables, one from luma to bin and one back.
 * For each bin of a cell, the bin's luma is multiplied by the gain, and the slope and bias found
 * at the brightened position become the bin's new ones.
 */
#include "rezaz_iq/z3_shared/curves/luma_lsc_grid.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <span>

#include "platform/android/utils.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/saturating_cast.h"

namespace rezaz {
namespace {

using Ltm = LocalToneMappingDataV1;

constexpr int kBins = 8;
constexpr int kGuideEntries = 128;

// Runs before any data is touched. The later code relies on it for its fixed array sizes, for one
// gain per cell, with columns along x, and for a bias that directly follows its slope.
Status Validate(const GainMap& luma_lsc, const Ltm::CurveDesc& guide, const Ltm::GridDesc& input,
                const Ltm::GridDesc& output) {
  if (guide.sampling_type != Ltm::SamplingType::kBinCenter || guide.num_entries <= 1) {
    return InvalidArgumentError("The type and size of the guide curve are not supported.");
  }
  if (luma_lsc.cols() != input.sizes[0] || luma_lsc.rows() != input.sizes[1]) {
    return InvalidArgumentError("Luma_lsc dimensions do not match the input_ltm_grid dimensions.");
  }
  if (output.sizes != input.sizes) {
    return InvalidArgumentError("Output_ltm_grid dimensions do not match the input_ltm_grid dimensions.");
  }
  if (input.sizes[2] < 2) return FailedPreconditionError("Grid depth is too small.");
  if (input.sizes[2] != kBins) return InvalidArgumentError("Grid depth is not supported. Only 8 is supported.");
  if (input.strides[3] != 1) return InvalidArgumentError("Grid entry stride is not supported. Only 1 is supported.");
  if (guide.num_entries != kGuideEntries) {
    return InvalidArgumentError("Guide curve size is not supported. Only 128 is supported.");
  }
  return OkStatus();
}

// Takes NaN to 1.
float LimitToUnit(float value) { return std::fmax(std::fmin(value, 1.0f), 0.0f); }

// Between lumas and bins, whose centres are the whole numbers.
class Guide {
 public:
  explicit Guide(std::span<const float> curve) {
    // Bin b has its centre at (b + 0.5) / 8, so a curve value of 0.1875 becomes 1.
    std::ranges::transform(curve, bins_.begin(), [](float value) { return std::fma(value, kBins, -0.5f); });
    for (int bin = 0; bin < kBins; ++bin) {
      const float centre = (bin + 0.5f) / kBins;
      // The search needs a curve that does not fall. The clamp keeps both k - 1 and k inside the
      // curve, so that a centre outside its values is extrapolated from the nearest pair.
      const int k = std::clamp<int>(std::ranges::lower_bound(curve, centre) - curve.begin(), 1, kGuideEntries - 1);
      // The inverse of the curve by linear interpolation. Where the curve ends flat below the
      // centre, the division gives infinity, which the limit turns into 1.
      lumas_[bin] = LimitToUnit(((centre - curve[k - 1]) / (curve[k] - curve[k - 1]) + (k - 1)) / (kGuideEntries - 1));
    }
  }

  float LumaOf(int bin) const { return lumas_[bin]; }

  float BinOf(float luma) const {
    const float position = LimitToUnit(luma) * (kGuideEntries - 1);
    // At luma 1 the position is 127; k stays at 126 with a fraction of 1, so k + 1 is still a
    // valid index.
    const int k = std::min<int>(position, kGuideEntries - 2);
    // Values in the lower half of the first bin would give a negative position; they count as bin
    // 0, which Interpolate needs for its index. The upper end is limited there.
    return std::fmax(std::fma(position - k, bins_[k + 1] - bins_[k], bins_[k]), 0.0f);
  }

 private:
  std::array<float, kGuideEntries> bins_;
  std::array<float, kBins> lumas_;
};

float Interpolate(const std::array<float, kBins>& values, float bin) {
  // Position 7.5 gives k = 6 and a fraction cut from 1.5 to 1, which is the value of the last bin.
  const int k = std::min(SaturatingCast<int>(bin), kBins - 2);
  return std::fma(std::min(bin - k, 1.0f), values[k + 1] - values[k], values[k]);
}

void ApplyToCell(float gain, const Guide& guide, int bin_stride, const android::half* input, android::half* output) {
  // Copied first, because input and output may be the same cell and a bin reads others that may
  // already be overwritten.
  std::array<float, kBins> slopes;
  std::array<float, kBins> biases;
  for (int bin = 0; bin < kBins; ++bin) {
    slopes[bin] = input[bin * bin_stride];
    biases[bin] = input[bin * bin_stride + 1];
  }
  for (int bin = 0; bin < kBins; ++bin) {
    const float brightened = guide.BinOf(guide.LumaOf(bin) * gain);
    // slope * (gain * luma) + bias equals (gain * slope) * luma + bias, so the slope takes the
    // gain and the bias does not. With a linear guide and a gain of 2, bin 1 reads halfway between
    // bins 2 and 3.
    output[bin * bin_stride] = gain * Interpolate(slopes, brightened);
    output[bin * bin_stride + 1] = Interpolate(biases, brightened);
  }
}

}  // namespace

Status ApplyLumaLscToLtmGrid(const GainMap& luma_lsc, const Ltm::Curve& guide_curve, const Ltm::Grid& input_ltm_grid,
                             Ltm::Grid& output_ltm_grid) {
  const Ltm::GridDesc& desc = input_ltm_grid.GetDesc();
  RETURN_IF_ERROR(Validate(luma_lsc, guide_curve.GetDesc(), desc, output_ltm_grid.GetDesc()));
  const Guide guide({static_cast<const float*>(guide_curve.GetData()), kGuideEntries});
  const auto* const input = static_cast<const android::half*>(input_ltm_grid.GetData());
  auto* const output = static_cast<android::half*>(output_ltm_grid.GetData());
  for (int y = 0; y < desc.sizes[1]; ++y) {
    for (int x = 0; x < desc.sizes[0]; ++x) {
      const int cell = x * desc.strides[0] + y * desc.strides[1];
      ApplyToCell(luma_lsc(y, x), guide, desc.strides[2], input + cell, output + cell);
    }
  }
  return OkStatus();
}

}  // namespace rezaz
