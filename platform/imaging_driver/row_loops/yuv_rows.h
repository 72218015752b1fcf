// Moves rows between the YUV layouts of memory and the one in which the models work.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace imaging_driver {

// 10 bits, 4:2:0, rows without gaps, chroma interleaved with U first. Both sides are even.
template <typename Sample>
struct YuvRows {
  Sample* y = nullptr;
  Sample* uv = nullptr;
  int width = 0;
};

struct YuvLayout {
  enum class Planes { kYuyv, kTwo420, kTwo422, kThree420 };
  enum class Samples { k8Bit, kHighBitsOf16, kPacked10 };  // packed: four in five bytes, lowest bit first

  Planes planes = Planes::kTwo420;
  Samples samples = Samples::k8Bit;
  bool v_first = false;

  int PlaneCount() const;
  int RowCount(int plane, int height) const;
  size_t RowBytes(int plane, int width) const;
};

struct YuvMemory {
  YuvLayout layout;
  std::array<std::byte*, 3> planes{};
  std::array<uint32_t, 3> strides{};
};

// Rows count in luma and are even.
void ReadYuvRows(const YuvMemory& from, int first_row, int end_row, const YuvRows<uint16_t>& to);
void WriteYuvRows(const YuvRows<const uint16_t>& from, int first_row, int end_row, const YuvMemory& to);

}  // namespace imaging_driver
