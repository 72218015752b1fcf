/*
 * Finds out how far the Bayer input must be downscaled so that the RGB and YUV scalers can produce
 * the requested sizes, checks such a setup, and computes the scalers' filter tables. The ratio
 * search walks through pairs of exponent and DDS divisor in an order that depends on the chip, and
 * for each pair tests the limits of the scalers, including a nested search for the YUV downsample.
 * Validation starts from the same search, then applies rules of its own. Apart from reading the
 * chip's revision and constants, the functions work on their arguments alone.
 */
#include "rezaz/silo/hardware/socs/common/drivers/z3aa_scaler_chain/z3aa_lmp_scale_crop.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>
#include <span>
#include <string>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/silo/hardware/socs/common/drivers/z3aa_lmp_constants.h"

namespace rezaz {
namespace {

constexpr int kNumSearchedExponents = 3;
// Lies beyond the searched exponents 0 to 2, so it is a fallback that no test has accepted: a
// ratio of 16.
constexpr int kLargestExponent = 3;
constexpr int kMaxScale = 4;

// Older chips need some input width for their bandwidth limiter.
constexpr ChipRevision kFirstRevisionWithoutBwLimit{5};
constexpr int kBdsBwLimiterOffset = 412;
constexpr int kBdsBwLimtierMultiplier = 73;
// Newer chips prefer dividing after the downscaler to a larger ratio in it.
constexpr ChipRevision kFirstRevisionPreferringDds{10};

constexpr int kPhases = 16;
constexpr int kTaps = 4;
constexpr int kUnity = 1 << 15;

bool FitsInto(Size size, Size limit) { return size.width <= limit.width && size.height <= limit.height; }

bool CanScale(Size input, Size output, int max_scale) {
  // Both sides must hold, bounds included: with a scale of 4, an output 640 wide takes inputs from
  // 640 to 2560.
  return FitsInto(output, input) && FitsInto(input, {output.width * max_scale, output.height * max_scale});
}

Size GetMaxBdsOutput() {
  const int32_t multiple = GetZ3aaLmpConstants().rgb_scaler_input_multiple;
  // The DDS can divide by up to this multiple, so the downscaler's output may exceed the RGB
  // scaler's input by as much.
  return {kRgbScalerMaxInput.width * multiple, kRgbScalerMaxInput.height * multiple};
}

// The exponent of the first pair of exponent and DDS divisor that fits.
std::optional<int> SearchExponent(auto fits) {
  const int divisors = GetZ3aaLmpConstants().rgb_scaler_input_multiple;
  const bool exponent_major = kChipRevision >= kFirstRevisionPreferringDds;
  // With two divisors, newer chips try (0,1), (0,2), (1,1) and so on, older ones (0,1), (1,1),
  // (2,1), (0,2). If only the size limit counts, 4000x3000 gives exponent 0 on newer chips,
  // through divisor 2, and 1 on older ones; both reach 1000x750.
  for (int i = 0; i < kNumSearchedExponents * divisors; ++i) {
    const int exponent = exponent_major ? i / divisors : i % kNumSearchedExponents;
    const int divisor = 1 + (exponent_major ? i % divisors : i / kNumSearchedExponents);
    if (fits(exponent, divisor)) return exponent;
  }
  return std::nullopt;
}

std::optional<int> SearchYuvDownsample(Size bds_output, const ScalerOutputRequests& requests, bool full_frame) {
  for (int factor = 1; factor <= static_cast<int>(GetZ3aaLmpConstants().yuv_downsample_factor); ++factor) {
    const Size input = DivideSize(bds_output, factor);
    const auto can_serve = [&](const ScalerOutputRequest& request) {
      // The crop is computed anew for each factor because its margins are rounded on the reduced
      // image.
      return CanScale(full_frame ? input : ComputeScalerCrop(input, request.crop).size, request.size, kMaxScale);
    };
    // Holds for an empty list too, so without YUV requests the factor is 1.
    if (std::ranges::all_of(requests, can_serve)) return factor;
  }
  return std::nullopt;
}

std::string DescribeYuvRequests(ScalerOutputRequests requests) {
  // Works on a copy and pads it with default entries, so that the three indices below exist even
  // for an empty list.
  requests.resize(3);
  const NormalizedCrop& crop = requests[0].crop;
  return fmt::format("YUV_scaler size {}X{}, {}X{}, {}X{}, crop l: {}, r: {}, t: {}, b: {}", requests[0].size.width,
                     requests[0].size.height, requests[1].size.width, requests[1].size.height, requests[2].size.width,
                     requests[2].size.height, crop.x(), crop.x() + crop.width(), crop.y(), crop.y() + crop.height());
}

Status CheckBdsOutputSide(std::string_view side, int32_t length, int32_t rgb_length, int32_t max_length) {
  if (length < rgb_length) {
    return InvalidArgumentError(
        fmt::format("BDS output {0} {1} is smaller than RGB scaler output {0} {2}", side, length, rgb_length));
  }
  if (length <= max_length) return OkStatus();
  return InvalidArgumentError(
      fmt::format("BDS output {0} {1} exceed max RGB scaler input {0} of {2}.", side, length, max_length));
}

// The cubic convolution kernel with a = -0.6, times 6.
float CubicWeight(float distance) {
  // Expects a distance of zero or more. Both branches meet at 0 for a distance of 1, and the peak
  // at 0 is 6; the caller's normalization removes that factor.
  if (distance > 2) return 0;
  const float square = distance * distance;
  const float cube = distance * square;
  return distance < 1 ? 8.4f * cube - 14.4f * square + 6.0f : -3.6f * cube + 18.0f * square - 28.8f * distance + 14.4f;
}

void FillPhases(uint32_t step, int32_t input, int32_t output, std::span<uint16_t> entries) {
  // When shrinking, distances are scaled down, which widens the kernel: at half size, a pixel 2
  // away is weighted as if 1 away. When enlarging, the kernel keeps its width.
  const float scale = step < kScalerUnitStep || input <= 0 ? 1.0f : static_cast<float>(output) / input;
  for (int phase = 0; phase < kPhases; ++phase) {
    const float t = static_cast<float>(phase) / kPhases;
    // Distances of four neighbouring input pixels from a sample that lies t past the second one.
    std::array<float, kTaps> weights = {1 + t, t, 1 - t, 2 - t};
    for (float& weight : weights) weight = CubicWeight(scale * weight);
    const float normalizer = 1 / std::accumulate(weights.begin(), weights.end(), 0.0f);

    std::array<int, kTaps> taps;
    std::array<float, kTaps> remainders;
    for (int i = 0; i < kTaps; ++i) {
      // Floor leaves a sum at or just under the unit. At phase 8 and scale 1 the shares are -0.075
      // and 0.575, so the taps are -2458, 18841, 18841, -2458, which add up to 32766.
      taps[i] = static_cast<int>(std::floor(weights[i] * normalizer * kUnity));
      remainders[i] = weights[i] * normalizer - static_cast<float>(taps[i]) / kUnity;
    }
    int sum = std::accumulate(taps.begin(), taps.end(), 0);
    // Hands the missing units to the largest remainders, one each, since a used remainder is
    // cleared. In the example both middle taps become 18842.
    for (; sum < kUnity; ++sum) {
      const auto largest = std::ranges::max_element(remainders);
      ++taps[largest - remainders.begin()];
      *largest = 0;
    }
    CHECK(sum == 1 << 15);
    // Negative taps wrap to their 16-bit two's complement form in the unsigned table.
    std::ranges::copy(taps, entries.begin() + phase * kTaps);
  }
}

}  // namespace

ScalerPixelCrop ComputeScalerCrop(Size input, const NormalizedCrop& crop) {
  const auto pixels = [](float fraction, int32_t length) {
    return static_cast<int32_t>(std::lround(fraction * length));
  };
  // Each margin is measured from its own edge and rounded down to even. For 500 columns and a crop
  // from 0.25 to 0.75, both margins go from 125 to 124 and the size is 252. An odd input therefore
  // keeps an odd size.
  const int32_t left = pixels(crop.x(), input.width) & ~1;
  const int32_t right = (input.width - pixels(crop.x() + crop.width(), input.width)) & ~1;
  const int32_t top = pixels(crop.y(), input.height) & ~1;
  const int32_t bottom = (input.height - pixels(crop.y() + crop.height(), input.height)) & ~1;
  return {left, right, top, bottom, {input.width - left - right, input.height - top - bottom}};
}

NormalizedCrop MakeNormalizedCrop(Size input, const ScalerPixelCrop& crop, int32_t extra_right, int32_t extra_bottom) {
  const int32_t right = input.width - extra_right - crop.right_margin;
  const int32_t bottom = input.height - extra_bottom - crop.bottom_margin;
  const float width = input.width;
  const float height = input.height;
  // If the margins overlap, min and abs swap the edges, so the size is not negative: left 60 and
  // right 50 of 100 give a start of 0.5 and a width of 0.1.
  return {std::min(crop.left, right) / width, std::min(crop.top, bottom) / height, std::abs(right - crop.left) / width,
          std::abs(bottom - crop.top) / height};
}

Status CheckScalerRatio(Size input, Size output, bool allow_8x) {
  if (!FitsInto(output, input)) {
    return InvalidArgumentError(fmt::format("BayerDownSample output {},{} is smaller than scaler output {}, {}",
                                            input.width, input.height, output.width, output.height));
  }
  // Twice the usual scale lets 1600 columns shrink to 200, which the plain limit of 4 refuses.
  if (CanScale(input, output, allow_8x ? 2 * kMaxScale : kMaxScale)) return OkStatus();
  return InvalidArgumentError(fmt::format("BayerDownSample output {},{} can not provide scaler output {},{}",
                                          input.width, input.height, output.width, output.height));
}

StatusOr<int> FindYuvDownsample(Size bds_output, const ScalerOutputRequests& requests, bool full_frame) {
  if (const std::optional<int> factor = SearchYuvDownsample(bds_output, requests, full_frame)) return *factor;
  return InvalidArgumentError(fmt::format("YUV Scaler constraints cannot be satisfied with BDS output size {}X{}, {}",
                                          bds_output.width, bds_output.height, DescribeYuvRequests(requests)));
}

StatusOr<int> FindBdsDownsampleRatio(Size bayer_size, const ScalerChainRequest& request, bool crop_before_dds) {
  // If the crop comes first, everything after it sees the cropped image, so neither RGB nor YUV
  // input is cropped again below.
  const Size bds_input = crop_before_dds ? ComputeScalerCrop(bayer_size, request.rgb.crop).size : bayer_size;
  const std::optional<int> found = SearchExponent([&](int exponent, int divisor) {
    const Size bds_output = DivideSize(bds_input, GetBdsRatio(exponent));
    const Size dds_output = DivideSize(bds_output, divisor);
    const Size rgb_input = crop_before_dds ? dds_output : ComputeScalerCrop(dds_output, request.rgb.crop).size;
    // The YUV scalers are tested on the downscaler's output before the DDS division, so the
    // divisor matters to the RGB scaler alone.
    return FitsInto(bds_output, GetMaxBdsOutput()) && FitsInto(rgb_input, kRgbScalerMaxInput) &&
           CanScale(rgb_input, request.rgb.size, kMaxScale) &&
           SearchYuvDownsample(bds_output, request.yuv, crop_before_dds).has_value();
  });
  if (found) return *found;
  return InvalidArgumentError(fmt::format("Z3AA bds constraints cannot be satisfied with bayerinput size {}X{}, {}",
                                          bayer_size.width, bayer_size.height, DescribeYuvRequests(request.yuv)));
}

int ComputeBdsDownsampleRatio(const ScalerChainRequest& request, Size bayer_size, bool crop_before_dds) {
  const StatusOr<int> exponent = FindBdsDownsampleRatio(bayer_size, request, crop_before_dds);
  // Drops the error; callers that must know whether the chain can serve the request use
  // FindBdsDownsampleRatio.
  return exponent.ok() ? *exponent : kLargestExponent;
}

int DefaultBdsDownsampleRatio(Size bayer_size) {
  const auto [bayer_input_width, bayer_input_height] = bayer_size;
  // A negative side would pass the size limit at once and give exponent 0.
  CHECK_GE(bayer_input_width, 0);
  CHECK_GE(bayer_input_height, 0);
  const auto fits = [&](int exponent, int divisor) {
    // One division by the product equals the two truncating divisions of the full search.
    return FitsInto(DivideSize(bayer_size, GetBdsRatio(exponent) * divisor), kRgbScalerMaxInput);
  };
  return SearchExponent(fits).value_or(kLargestExponent);
}

Status ValidateBdsConfig(const ScalerChainRequest& request, Size bayer_size, bool crop_before_dds) {
  const int ratio = GetBdsRatio(ComputeBdsDownsampleRatio(request, bayer_size, crop_before_dds));
  const ScalerPixelCrop crop = ComputeScalerCrop(bayer_size, crop_before_dds ? request.rgb.crop : NormalizedCrop());
  // The width must be above the bound, not equal to it: ratio 4 with no left margin gives 412 + 73
  // * 4 = 704, so 705 is the least width.
  if (const int32_t bound = kBdsBwLimiterOffset + kBdsBwLimtierMultiplier * ratio + crop.left;
      kChipRevision < kFirstRevisionWithoutBwLimit && bayer_size.width <= bound) {
    return InvalidArgumentError(fmt::format("Bayer width {} must exceed {} for the bandwidth limiter at BDS ratio {}",
                                            bayer_size.width, bound, ratio));
  }
  // DivideSize truncates, so a remainder would silently lose columns or rows: 2002 at ratio 4
  // would become 500.
  if (crop.size.width % ratio != 0 || crop.size.height % ratio != 0) {
    return InvalidArgumentErrorBuilder() << "BDS crop size is not multiple of bds downsample ratio. BDS crop size: "
                                         << crop.size << ", bds_downsample_ratio: " << ratio;
  }
  const Size output = DivideSize(crop.size, ratio);
  RETURN_IF_ERROR(CheckBdsOutputSide("width", output.width, request.rgb.size.width, GetMaxBdsOutput().width));
  RETURN_IF_ERROR(CheckBdsOutputSide("height", output.height, request.rgb.size.height, GetMaxBdsOutput().height));
  RETURN_IF_ERROR(CheckScalerRatio(output, request.rgb.size, /*allow_8x=*/true));
  for (const ScalerOutputRequest& yuv : request.yuv)
    RETURN_IF_ERROR(CheckScalerRatio(output, yuv.size, /*allow_8x=*/true));
  return OkStatus();
}

ScalerCoefficients ComputeScalerCoefficients(const ScalerGeometry& geometry) {
  // Starts uninitialized; the two calls write 64 entries each and so fill all 128.
  ScalerCoefficients table;
  FillPhases(geometry.horizontal_step, geometry.input.width, geometry.output.width, table);
  FillPhases(geometry.vertical_step, geometry.input.height, geometry.output.height,
             std::span(table).subspan(kPhases * kTaps));
  return table;
}

}  // namespace rezaz
