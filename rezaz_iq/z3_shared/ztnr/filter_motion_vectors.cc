#include "rezaz_iq/z3_shared/ztnr/filter_motion_vectors.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz_iq/z3_shared/ztnr/motion_vector_buffer.h"

namespace rezaz {
namespace {

constexpr int32_t kFullStrength = 16;
constexpr int32_t kWidestMargin = 255;
constexpr int32_t kHardwareThresholdLimit = 63;

// Without repeating the edge.
int32_t Reflect(int32_t index, int32_t size) { return index < size ? std::abs(index) : 2 * (size - 1) - index; }

// 16 for the centre, 8 beside it, 4 for all others.
int32_t BaseWeight(int32_t rows_away, int32_t columns_away) {
  return 16 >> std::min(std::abs(rows_away) + std::abs(columns_away), 2);
}

int32_t TieredWeight(int32_t base_weight, int32_t difference, const std::array<int32_t, 3>& thresholds) {
  for (size_t tier = 0; tier < thresholds.size(); ++tier) {
    if (difference <= thresholds[tier]) return base_weight >> tier;
  }
  return 0;
}

int32_t RoundedQuotient(int32_t sum, int32_t divisor) { return std::lround(static_cast<float>(sum) / divisor); }

MotionVector FilterOne(const MvFilterOptions& options, const MotionVectorLayout& layout, const uint32_t* words,
                       int32_t row, int32_t column) {
  const auto at = [&](int32_t r, int32_t c) {
    return MotionVector::FromWord(words[layout.IndexOf(Reflect(r, layout.size.height), Reflect(c, layout.size.width))]);
  };
  const MotionVector centre = at(row, column);
  const int32_t radius = options.filter_size / 2;
  MotionVector sum;
  int32_t total_weight = 0;
  for (int32_t r = -radius; r <= radius; ++r) {
    for (int32_t c = -radius; c <= radius; ++c) {
      const MotionVector tap = at(row + r, column + c);
      const int32_t difference =
          std::abs(tap.vertical - centre.vertical) + std::abs(tap.horizontal - centre.horizontal);
      const int32_t weight = TieredWeight(BaseWeight(r, c), difference, options.lowpass_filter_thresholds);
      sum.vertical += weight * tap.vertical;
      sum.horizontal += weight * tap.horizontal;
      total_weight += weight;
    }
  }
  const auto blend = [&, strength = options.lowpass_filter_strength](int32_t weighted_sum, int32_t own) {
    return RoundedQuotient(strength * RoundedQuotient(weighted_sum, total_weight) + (kFullStrength - strength) * own,
                           kFullStrength);
  };
  return {blend(sum.vertical, centre.vertical), blend(sum.horizontal, centre.horizontal)};
}

bool StaysWithin(int32_t block, int32_t displacement, int32_t frame_length, int32_t margin) {
  const int32_t start = block * kMotionBlockSize + displacement;
  return start >= -margin && start + kMotionBlockSize <= frame_length + margin;
}

}  // namespace

Status ValidateMvFilterOptions(const MvFilterOptions& options) {
  if (options.lowpass_filter_strength < 0 || options.lowpass_filter_strength > kFullStrength) {
    return InvalidArgumentError(StrCat("Invalid lowpass filter strength: ", options.lowpass_filter_strength));
  }
  if (options.inpainting_margin < 0 || options.inpainting_margin > kWidestMargin) {
    return InvalidArgumentError(StrCat("Invalid inpainting margin: ", options.inpainting_margin));
  }
  const auto& thresholds = options.lowpass_filter_thresholds;
  for (size_t i = 0; i < thresholds.size(); ++i) {
    if (thresholds[i] < 0)
      return InvalidArgumentError(StrCat("Lowpass filter threshold ", i, " is negative: ", thresholds[i]));
  }
  for (size_t i = 0; i < thresholds.size(); ++i) {
    if (options.enforce_hardware_limit && thresholds[i] > kHardwareThresholdLimit) {
      return InvalidArgumentError(StrCat("Lowpass filter threshold ", i, " is: ", thresholds[i],
                                         ", which exceeds hardware limit: ", kHardwareThresholdLimit));
    }
  }
  if (options.filter_size != 3 && options.filter_size != 5) {
    return InvalidArgumentError(StrCat("Invalid filter size: ", options.filter_size));
  }
  return OkStatus();
}

void FilterMotionVectors(const MvFilterOptions& options, Size frame_size, const uint32_t* input_buffer,
                         uint32_t* output_buffer) {
  CHECK(input_buffer);
  CHECK(output_buffer);
  CHECK_EQ(ValidateMvFilterOptions(options), OkStatus());
  CHECK(frame_size.width > 0 && frame_size.height > 0) << frame_size;
  const MotionVectorLayout layout = {GetMotionVectorGridSize(frame_size)};
  std::memcpy(output_buffer, input_buffer, layout.GetBufferSize());
  if (std::min(layout.size.width, layout.size.height) <= options.filter_size / 2) return;

  for (int32_t row = 0; row < layout.size.height; ++row) {
    for (int32_t column = 0; column < layout.size.width; ++column) {
      const MotionVector filtered = FilterOne(options, layout, input_buffer, row, column);
      if (options.apply_inpainting_margin &&
          !(StaysWithin(row, filtered.vertical, frame_size.height, options.inpainting_margin) &&
            StaysWithin(column, filtered.horizontal, frame_size.width, options.inpainting_margin))) {
        continue;
      }
      uint32_t& word = output_buffer[layout.IndexOf(row, column)];
      word = filtered.IntoWord(word);
    }
  }
}

}  // namespace rezaz
