/*
 * Smooths a grid of block motion vectors with a weighted mean of each vector's neighbourhood.
 * FilterMotionVectors copies the input to the output, unpacks it into a PaddedGrid with reflected
 * edges, and goes through each row in runs of 32 columns: FilterRun computes the new vectors and
 * WriteRun stores those that keep their block near enough to the frame. The filter reads only the
 * padded copy, so vectors already written do not influence later ones.
 */
#include "rezaz_iq/z3_shared/ztnr/filter_motion_vectors.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "platform/processor/widest_vectors.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz_iq/z3_shared/ztnr/motion_vector_buffer.h"

namespace rezaz {
namespace {

// At strength 16 the mean replaces the vector, at 0 the vector stays as it is.
constexpr int32_t kFullStrength = 16;
constexpr int32_t kWidestMargin = 255;
constexpr int32_t kBeyondAllVectors = 4096;  // pixels
constexpr int32_t kHardwareThresholdLimit = 63;

// Without repeating the edge.
int32_t Reflect(int32_t index, int32_t size) { return index < size ? std::abs(index) : 2 * (size - 1) - index; }

// 16 for the centre, 8 beside it, 4 for all others.
int32_t BaseWeight(int32_t rows_away, int32_t columns_away) {
  return 16 >> std::min(std::abs(rows_away) + std::abs(columns_away), 2);
}

// The first threshold that holds decides. With thresholds 2, 4 and 8 and a base weight of 8, a
// difference of 2 gives 8, 3 gives 4, 8 gives 2 and 9 gives 0.
int32_t TieredWeight(int32_t base_weight, int32_t difference, const std::array<int32_t, 3>& thresholds) {
  return difference <= thresholds[0]   ? base_weight
         : difference <= thresholds[1] ? base_weight >> 1
         : difference <= thresholds[2] ? base_weight >> 2
                                       : 0;
}

// To nearest, halves away from zero. Vectors are short and weights few, so that a float tells a half from its
// neighbours.
int32_t RoundedQuotient(int32_t sum, int32_t divisor) {
  const float quotient = static_cast<float>(sum) / static_cast<float>(divisor);
  // The cast drops the fraction toward zero, so the half takes the quotient's sign: -5 / 2 = -2.5
  // becomes -3.0 and then -3.
  return static_cast<int32_t>(quotient + std::copysign(0.5f, quotient));
}

// Columns are filtered in runs of a fixed length.
constexpr int32_t kRun = 32;
struct VectorRun {
  std::array<int32_t, kRun> vertical;
  std::array<int32_t, kRun> horizontal;
};

// A grid's vectors by direction. The edges are reflected outward by `margin`, and rows have room for whole runs, so
// that all vectors have all their neighbours at the same distances.
struct PaddedGrid {
  // The margin must be smaller than both dimensions, or the reflection would leave the grid. For
  // 40 columns and a margin of 1 the stride is 2 * 32 + 2 = 66. Slots between the right margin and
  // the end of the row stay 0.
  PaddedGrid(const MotionVectorLayout& layout, const uint32_t* words, int32_t margin)
      : margin(margin),
        stride(static_cast<int32_t>(DivideRoundUp(layout.size.width, kRun)) * kRun + 2 * margin),
        vertical((layout.size.height + 2 * margin) * stride),
        horizontal(vertical.size()) {
    const auto [width, height] = layout.size;
    for (int32_t row = -margin; row < height + margin; ++row) {
      const uint32_t* const from = words + layout.IndexOf(Reflect(row, height), 0);
      int32_t* const down = &vertical[IndexOf(row, 0)];
      int32_t* const across = &horizontal[IndexOf(row, 0)];
      for (int32_t column = 0; column < width; ++column) {
        const MotionVector vector = MotionVector::FromWord(from[column]);
        down[column] = vector.vertical;
        across[column] = vector.horizontal;
      }
      for (int32_t* const values : {down, across}) {
        for (int32_t i = 1; i <= margin; ++i) {
          values[-i] = values[i];
          values[width - 1 + i] = values[width - 1 - i];
        }
      }
    }
  }

  int32_t IndexOf(int32_t row, int32_t column) const { return (row + margin) * stride + column + margin; }

  // Members are initialized in this order: vertical's size needs stride, and horizontal's needs
  // vertical.
  int32_t margin;
  int32_t stride;
  std::vector<int32_t> vertical;
  std::vector<int32_t> horizontal;
};

// Goes neighbour by neighbour over the whole run, since one base weight and one distance then hold
// for all 32 columns and the inner loop suits vector instructions. At the end of a row the run may
// cover padding too; those results are computed but not written.
WIDEST_VECTORS VectorRun FilterRun(const MvFilterOptions& options, const PaddedGrid& grid, int32_t row,
                                   int32_t column) {
  const int32_t* const vertical = &grid.vertical[grid.IndexOf(row, column)];
  const int32_t* const horizontal = &grid.horizontal[grid.IndexOf(row, column)];
  const int32_t radius = options.filter_size / 2;
  VectorRun sums{};
  std::array<int32_t, kRun> total_weights{};
  for (int32_t r = -radius; r <= radius; ++r) {
    for (int32_t c = -radius; c <= radius; ++c) {
      const int32_t base_weight = BaseWeight(r, c);
      const int32_t distance = r * grid.stride + c;
      for (int32_t i = 0; i < kRun; ++i) {
        const MotionVector tap = {vertical[i + distance], horizontal[i + distance]};
        const int32_t difference = std::abs(tap.vertical - vertical[i]) + std::abs(tap.horizontal - horizontal[i]);
        const int32_t weight = TieredWeight(base_weight, difference, options.lowpass_filter_thresholds);
        sums.vertical[i] += weight * tap.vertical;
        sums.horizontal[i] += weight * tap.horizontal;
        // Ends above 0 for each column: the centre differs from itself by 0 and thresholds are not
        // negative, so it adds its full 16. The division in blend relies on that.
        total_weights[i] += weight;
      }
    }
  }
  // Strength 4 with a mean of 10 and an own value of 2 gives (4 * 10 + 12 * 2) / 16 = 4.
  const auto blend = [strength = options.lowpass_filter_strength](int32_t weighted_sum, int32_t weight, int32_t own) {
    return RoundedQuotient(strength * RoundedQuotient(weighted_sum, weight) + (kFullStrength - strength) * own,
                           kFullStrength);
  };
  VectorRun filtered;
  for (int32_t i = 0; i < kRun; ++i) {
    filtered.vertical[i] = blend(sums.vertical[i], total_weights[i], vertical[i]);
    filtered.horizontal[i] = blend(sums.horizontal[i], total_weights[i], horizontal[i]);
  }
  return filtered;
}

// The limits themselves count as within: for block 0 and a margin of 16, a displacement of -16
// stays and -17 does not.
bool StaysWithin(int32_t block, int32_t displacement, int32_t frame_length, int32_t margin) {
  const int32_t start = block * kMotionBlockSize + displacement;
  return start >= -margin && start + kMotionBlockSize <= frame_length + margin;
}

// A vector that would move its block out of the frame is left out.
WIDEST_VECTORS void WriteRun(const VectorRun& run, Size frame_size, int32_t margin, int32_t row, int32_t column,
                             int32_t count, uint32_t* words) {
  for (int32_t i = 0; i < count; ++i) {
    const MotionVector filtered = {run.vertical[i], run.horizontal[i]};
    const bool stays = StaysWithin(row, filtered.vertical, frame_size.height, margin) &&
                       StaysWithin(column + i, filtered.horizontal, frame_size.width, margin);
    // The words already hold the input, so a rejected vector keeps both of its old components,
    // even if only one direction leaves the frame.
    words[i] = stays ? filtered.IntoWord(words[i]) : words[i];
  }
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
  // Comes first because the early return below and the vectors that WriteRun rejects rely on the
  // output holding the input.
  std::memcpy(output_buffer, input_buffer, layout.GetBufferSize());
  // Reflection needs more blocks than the radius: a filter of 5 reaches 2 away, so it takes at
  // least 3 on each axis.
  if (std::min(layout.size.width, layout.size.height) <= options.filter_size / 2) return;

  const PaddedGrid grid(layout, input_buffer, options.filter_size / 2);
  const int32_t margin = options.apply_inpainting_margin ? options.inpainting_margin : kBeyondAllVectors;
  for (int32_t row = 0; row < layout.size.height; ++row) {
    for (int32_t column = 0; column < layout.size.width; column += kRun) {
      const VectorRun run = FilterRun(options, grid, row, column);
      // The count cuts the last run to the grid: with 40 columns the second run writes 8.
      WriteRun(run, frame_size, margin, row, column, std::min(kRun, layout.size.width - column),
               &output_buffer[layout.IndexOf(row, column)]);
    }
  }
}

}  // namespace rezaz
