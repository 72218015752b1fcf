#include "platform/imaging_driver/row_loops/yuv_rows.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "platform/processor/widest_vectors.h"

namespace imaging_driver {
namespace {

using enum YuvLayout::Planes;
using enum YuvLayout::Samples;

constexpr int kSamplesPerGroup = 4;  // of packed rows
constexpr size_t PackedBytes(int samples) { return (static_cast<size_t>(samples) * 10 + 7) / 8; }

WIDEST_VECTORS void Decode(YuvLayout::Samples coding, const std::byte* __restrict from, int count,
                           uint16_t* __restrict to) {
  if (coding == k8Bit) {
    for (int i = 0; i < count; ++i) to[i] = std::to_integer<uint16_t>(from[i]) << 2;
  } else if (coding == kHighBitsOf16) {
    std::memcpy(to, from, count * sizeof(uint16_t));
    for (int i = 0; i < count; ++i) to[i] >>= 6;
  } else {
    for (int i = 0; i < count; ++i) {
      uint16_t word;
      std::memcpy(&word, from + i + i / kSamplesPerGroup, sizeof(word));
      to[i] = word >> 2 * (i % kSamplesPerGroup) & 0x3FF;
    }
  }
}

WIDEST_VECTORS void Encode(YuvLayout::Samples coding, const uint16_t* __restrict from, int count,
                           std::byte* __restrict to) {
  if (coding == k8Bit) {
    for (int i = 0; i < count; ++i) to[i] = static_cast<std::byte>(std::min<uint16_t>(from[i] + 2, 1023) >> 2);
  } else if (coding == kHighBitsOf16) {
    for (int i = 0; i < count; ++i) {
      const uint16_t word = from[i] << 6;
      std::memcpy(to + i * sizeof(word), &word, sizeof(word));
    }
  } else {
    for (int i = 0; i < count; i += kSamplesPerGroup) {
      const int samples = std::min(kSamplesPerGroup, count - i);
      uint64_t group = 0;
      for (int k = 0; k < samples; ++k) group |= uint64_t{from[i + k]} << 10 * k;
      for (size_t k = 0; k < PackedBytes(samples); ++k) *to++ = static_cast<std::byte>(group >> 8 * k);
    }
  }
}

WIDEST_VECTORS void SwapPairs(const uint16_t* __restrict from, int count, uint16_t* __restrict to) {
  for (int i = 0; i < count; i += 2) {
    to[i] = from[i + 1];
    to[i + 1] = from[i];
  }
}

void CopySpaced(const uint16_t* from, int from_step, int count, uint16_t* to, int to_step) {
  for (int i = 0; i < count; ++i) to[i * to_step] = from[i * from_step];
}

std::byte* Row(const YuvMemory& memory, int plane, int row) {
  return memory.planes[plane] + static_cast<size_t>(row) * memory.strides[plane];
}

// Of 4:2:2 chroma the even rows are taken.
void ReadChroma(const YuvMemory& from, int luma_row, int width, uint16_t* scratch, uint16_t* uv) {
  const YuvLayout& layout = from.layout;
  if (layout.planes == kThree420) {
    for (const int plane : {1, 2}) {
      Decode(layout.samples, Row(from, plane, luma_row / 2), width / 2, scratch);
      CopySpaced(scratch, 1, width / 2, uv + plane - 1, 2);
    }
    return;
  }
  const std::byte* const row = Row(from, 1, layout.planes == kTwo422 ? luma_row : luma_row / 2);
  Decode(layout.samples, row, width, layout.v_first ? scratch : uv);
  if (layout.v_first) SwapPairs(scratch, width, uv);
}

void WriteChroma(const uint16_t* uv, int chroma_row, int width, uint16_t* scratch, const YuvMemory& to) {
  const YuvLayout& layout = to.layout;
  if (layout.planes == kThree420) {
    for (const int plane : {1, 2}) {
      CopySpaced(uv + plane - 1, 2, width / 2, scratch, 1);
      Encode(layout.samples, scratch, width / 2, Row(to, plane, chroma_row));
    }
    return;
  }
  if (layout.v_first) SwapPairs(uv, width, scratch);
  Encode(layout.samples, layout.v_first ? scratch : uv, width, Row(to, 1, chroma_row));
}

}  // namespace

int YuvLayout::PlaneCount() const { return planes == kYuyv ? 1 : planes == kThree420 ? 3 : 2; }

int YuvLayout::RowCount(int plane, int height) const { return plane == 0 || planes == kTwo422 ? height : height / 2; }

size_t YuvLayout::RowBytes(int plane, int width) const {
  const int count = planes == kYuyv ? 2 * width : planes == kThree420 && plane > 0 ? width / 2 : width;
  return samples == kPacked10 ? PackedBytes(count) : samples == kHighBitsOf16 ? 2 * count : count;
}

void ReadYuvRows(const YuvMemory& from, int first_row, int end_row, const YuvRows<uint16_t>& to) {
  const int width = to.width;
  std::vector<uint16_t> scratch(2 * width);
  for (int row = first_row; row < end_row; ++row) {
    uint16_t* const y = to.y + static_cast<size_t>(row) * width;
    uint16_t* const uv = to.uv + static_cast<size_t>(row / 2) * width;
    if (from.layout.planes == kYuyv) {
      Decode(from.layout.samples, Row(from, 0, row), 2 * width, scratch.data());
      CopySpaced(scratch.data(), 2, width, y, 1);
      if (row % 2 == 0) CopySpaced(scratch.data() + 1, 2, width, uv, 1);
    } else {
      Decode(from.layout.samples, Row(from, 0, row), width, y);
      if (row % 2 == 0) ReadChroma(from, row, width, scratch.data(), uv);
    }
  }
}

void WriteYuvRows(const YuvRows<const uint16_t>& from, int first_row, int end_row, const YuvMemory& to) {
  const int width = from.width;
  std::vector<uint16_t> scratch(2 * width);
  for (int row = first_row; row < end_row; ++row) {
    const uint16_t* const y = from.y + static_cast<size_t>(row) * width;
    const uint16_t* const uv = from.uv + static_cast<size_t>(row / 2) * width;
    if (to.layout.planes == kYuyv) {
      CopySpaced(y, 1, width, scratch.data(), 2);
      CopySpaced(uv, 1, width, scratch.data() + 1, 2);
      Encode(to.layout.samples, scratch.data(), 2 * width, Row(to, 0, row));
      continue;
    }
    Encode(to.layout.samples, y, width, Row(to, 0, row));
    if (to.layout.planes == kTwo422) {
      WriteChroma(uv, row, width, scratch.data(), to);
    } else if (row % 2 == 0) {
      WriteChroma(uv, row / 2, width, scratch.data(), to);
    }
  }
}

}  // namespace imaging_driver
