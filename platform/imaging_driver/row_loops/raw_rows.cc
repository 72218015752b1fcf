#include "platform/imaging_driver/row_loops/raw_rows.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <vector>

namespace imaging_driver {

void PackRaw10Row(std::span<const uint16_t> pixels, int shift, uint8_t* packed) {
  // Four pixels go through one word, as 16-bit lanes whose bits are moved together.
  static_assert(std::endian::native == std::endian::little);
  constexpr uint64_t kEachLane = 0x0001'0001'0001'0001;
  constexpr uint64_t kGatherLowBits = 1ull << 48 | 1ull << 34 | 1 << 20 | 1 << 6;  // into bits 48 to 55
  const auto pack = [&](const uint16_t* group) {
    uint64_t lanes;
    std::memcpy(&lanes, group, sizeof(lanes));
    lanes >>= shift;
    const uint64_t high = lanes >> 2 & 0xFF * kEachLane;
    const uint64_t pairs = high | high >> 8;
    const uint32_t high_bytes = (pairs & 0xFFFF) | (pairs >> 16 & 0xFFFF'0000);
    std::memcpy(packed, &high_bytes, sizeof(high_bytes));
    packed[4] = (lanes & 3 * kEachLane) * kGatherLowBits >> 48;
    packed += 5;
  };
  size_t x = 0;
  for (; x + 4 <= pixels.size(); x += 4) pack(&pixels[x]);
  if (x == pixels.size()) return;
  uint16_t rest[4] = {};
  std::ranges::copy(pixels.subspan(x), rest);
  pack(rest);
}

void PackRaw8Row(std::span<const uint16_t> pixels, int shift, uint8_t* packed) {
  for (size_t x = 0; x < pixels.size(); ++x) packed[x] = pixels[x] >> shift;
}

void PackRaw16Row(std::span<const uint16_t> pixels, int shift, uint8_t* packed) {
  if (shift == 0) {
    std::memcpy(packed, pixels.data(), pixels.size_bytes());
    return;
  }
  for (size_t x = 0; x < pixels.size(); ++x) {
    const uint16_t value = pixels[x] >> shift;
    std::memcpy(packed + 2 * x, &value, sizeof(value));
  }
}

void UnpackRaw10Row(const uint8_t* packed, std::span<uint16_t> pixels) {
  for (size_t x = 0; x < pixels.size(); ++x) {
    const uint8_t* group = packed + x / 4 * 5;
    pixels[x] = group[x % 4] << 2 | (group[4] >> 2 * (x % 4) & 3);
  }
}

void UnpackRaw12Row(const uint8_t* packed, std::span<uint16_t> pixels) {
  for (size_t x = 0; x < pixels.size(); ++x) {
    const uint8_t* pair = packed + x / 2 * 3;
    pixels[x] = pair[x % 2] << 2 | (pair[2] >> (4 * (x % 2) + 2) & 3);
  }
}

void UnpackRaw16Row(const uint8_t* packed, std::span<uint16_t> pixels) {
  std::memcpy(pixels.data(), packed, pixels.size_bytes());
  for (uint16_t& pixel : pixels) pixel = std::min<uint16_t>(pixel, 1023);
}

// Between two nodes the shading is a straight line, which lets groups of four pixels go through the vector unit.
void CorrectRow(const RowCorrection& correction, std::span<const uint16_t> pixels, uint16_t* corrected) {
  constexpr float kWhite = (1 << kProcessedRawBits) - 1;
  constexpr float kLowest = -kMostBelowBlack;
  constexpr float kIntervalsPerStep = 1.f / (1 << kShadingFractionBits);
  const float step = correction.shading_step * kIntervalsPerStep;
  const int width = static_cast<int>(pixels.size());
  for (int x = 0; x < width;) {
    const int node = std::min(static_cast<int>(x * step), kShadingColumns - 1);
    const int next = std::min(node + 1, kShadingColumns - 1);
    const float node_end = node == next || step == 0 ? width : std::min<float>((node + 1) / step, width);
    const int end = std::min(std::max(static_cast<int>(node_end + 3) & ~3, x + 4), width);

    float bases[4], slopes[4];
    for (int i = 0; i < 4; ++i) {
      const auto& shading = correction.shading[i % 2];
      const float rise = (shading[next] - shading[node]) * correction.gains[i];
      slopes[i] = rise * step;
      bases[i] = shading[node] * correction.gains[i] + rise * (i * step - node);
    }
    const auto correct = [&](int group, int i) {
      const float value = (pixels[group + i] * 16 + correction.offsets[i]) * (bases[i] + slopes[i] * group);
      // Above 0 before it is cut off, so that the rounding has one direction.
      const float limited = std::min(std::max(value, kLowest), kWhite) + (kMostBelowBlack + 0.5f);
      corrected[group + i] = static_cast<int32_t>(limited) - kMostBelowBlack;
    };
    for (; x + 4 <= end; x += 4) {
      for (int i = 0; i < 4; ++i) correct(x, i);
    }
    for (int i = 0; x + i < end; ++i) correct(x, i);
    x = end;
  }
}

void BoxMeanRow(const uint16_t* source, int stride, int first_row, int end_row, std::span<const int> edges,
                int least_width, uint16_t* means) {
  const int first_column = edges.front();
  std::vector<int32_t> columns(std::max(edges.back(), edges[edges.size() - 2] + least_width) - first_column);
  for (int y = first_row; y < end_row; ++y) {
    const uint16_t* row = source + static_cast<size_t>(y) * stride + first_column;
    for (size_t x = 0; x < columns.size(); ++x) columns[x] += static_cast<int16_t>(row[x]);
  }
  for (size_t x = 0; x + 1 < edges.size(); ++x) {
    const int width = std::max(edges[x + 1] - edges[x], least_width);
    int64_t sum = 0;
    for (int i = 0; i < width; ++i) sum += columns[edges[x] - first_column + i];
    means[x] = static_cast<float>(std::max<int64_t>(sum, 0)) / (width * (end_row - first_row)) + 0.5f;
  }
}

void ApplyToneCurveRow(const std::array<uint8_t, 128>& curve, std::span<const uint16_t> luma, uint8_t* toned) {
  constexpr int kStepBits = kProcessedRawBits - 7;
  for (size_t x = 0; x < luma.size(); ++x) {
    const int point = luma[x] >> kStepBits;
    const int fraction = luma[x] & ((1 << kStepBits) - 1);
    toned[x] = curve[point] + ((curve[std::min(point + 1, 127)] - curve[point]) * fraction >> kStepBits);
  }
}

}  // namespace imaging_driver
