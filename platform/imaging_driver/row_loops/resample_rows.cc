#include "platform/imaging_driver/row_loops/resample_rows.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

#include "platform/processor/widest_vectors.h"

namespace imaging_driver {
namespace {

constexpr int kWeightBits = 10;  // twice these and a sample's fit 32 bits
constexpr int64_t kUnitWeight = 1 << kWeightBits;

// The part of the target position's weight that falls on source positions below `end`.
int64_t WeightBelow(int64_t end, int64_t position, int64_t source, int64_t target) {
  if (end <= 0) return 0;
  if (end >= source) return kUnitWeight;
  // Both in units of one (2 x target)th of a source position.
  const int64_t reach = 2 * std::max(source, target);
  const int64_t start = (2 * position + 1) * source - reach / 2;
  return (std::clamp<int64_t>(2 * end * target - start, 0, reach) * kUnitWeight + reach / 2) / reach;
}

WIDEST_VECTORS void AddRow(const uint16_t* __restrict row, uint32_t weight, int count, uint32_t* __restrict sums) {
  for (int i = 0; i < count; ++i) sums[i] += row[i] * weight;
}

// A `kTaps` of 0 stands for any number.
template <int kChannels, int kTaps>
void ResampleAcross(const uint32_t* __restrict sums, const ResampleTaps& across, uint16_t* __restrict to) {
  const int taps = kTaps > 0 ? kTaps : across.count;
  const uint16_t* weights = across.weights.data();
  for (const int32_t first : across.first) {
    for (int channel = 0; channel < kChannels; ++channel) {
      uint32_t sum = 1u << (2 * kWeightBits - 1);
      for (int k = 0; k < taps; ++k) sum += sums[(first + k) * kChannels + channel] * weights[k];
      *to++ = sum >> 2 * kWeightBits;
    }
    weights += taps;
  }
}

template <int kChannels>
auto ChooseAcross(int taps) {
  switch (taps) {
    case 2: return ResampleAcross<kChannels, 2>;
    case 3: return ResampleAcross<kChannels, 3>;
    default: return ResampleAcross<kChannels, 0>;
  }
}

}  // namespace

// A box as wide as the larger of a source and a target position gives both kinds of filter.
ResampleTaps::ResampleTaps(int source_size, int target_size)
    : source_size(source_size),
      target_size(target_size),
      count(std::min(source_size, (source_size + target_size - 1) / target_size + 1)) {
  for (int64_t position = 0; position < target_size; ++position) {
    const int64_t start = (2 * position + 1) * source_size - std::max(source_size, target_size);
    const int64_t lowest = std::clamp<int64_t>(start / (2 * target_size), 0, source_size - count);
    first.push_back(static_cast<int32_t>(lowest));
    for (int64_t k = lowest; k < lowest + count; ++k) {
      weights.push_back(WeightBelow(k + 1, position, source_size, target_size) -
                        WeightBelow(k, position, source_size, target_size));
    }
  }
}

void ResampleRows(const uint16_t* from, int samples_per_source_row, int channels, const ResampleTaps& across,
                  const ResampleTaps& down, int first_row, int end_row, uint16_t* to) {
  const int source_samples = across.source_size * channels;
  const size_t target_samples = across.target_size * channels;
  const bool only_copy = across.source_size == across.target_size && down.source_size == down.target_size;
  const auto resample_across = channels == 1 ? ChooseAcross<1>(across.count) : ChooseAcross<2>(across.count);
  const auto source_row = [&](size_t row) { return from + row * samples_per_source_row; };
  std::vector<uint32_t> sums(source_samples);
  for (int row = first_row; row < end_row; ++row) {
    if (only_copy) {
      std::memcpy(to + row * target_samples, source_row(row), target_samples * sizeof(uint16_t));
      continue;
    }
    std::ranges::fill(sums, 0);
    for (int k = 0; k < down.count; ++k) {
      const uint32_t weight = down.weights[row * down.count + k];
      if (weight != 0) AddRow(source_row(down.first[row] + k), weight, source_samples, sums.data());
    }
    resample_across(sums.data(), across, to + row * target_samples);
  }
}

}  // namespace imaging_driver
