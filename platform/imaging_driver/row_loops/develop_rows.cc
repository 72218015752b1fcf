#include "platform/imaging_driver/row_loops/develop_rows.h"

#include <algorithm>
#include <cstring>

#include "platform/imaging_driver/row_loops/raw_rows.h"
#include "platform/processor/widest_vectors.h"

namespace imaging_driver {
namespace {

using Row = std::vector<uint16_t>;
using ColorRow = std::array<Row, 3>;

constexpr int kWhite = kDevelopedLevels - 1;
constexpr int kBlack = kMostBelowBlack;  // of the colours ahead of the matrix, so that none is negative
constexpr int kCellFractionBits = 8;

uint16_t Clamp(int32_t value) { return std::clamp(value, 0, kWhite); }

WIDEST_VECTORS void Unpack(Mosaic::Packing packing, const std::byte* __restrict from, int count,
                           uint16_t* __restrict to) {
  const auto byte = [from](int index) { return std::to_integer<int>(from[index]); };
  if (packing == Mosaic::Packing::k16Bit) {
    std::memcpy(to, from, count * sizeof(uint16_t));
    for (int i = 0; i < count; ++i) to[i] = std::min<uint16_t>(to[i], kWhite) + kBlack;
  } else if (packing == Mosaic::Packing::kSigned16Bit) {
    std::memcpy(to, from, count * sizeof(uint16_t));
    for (int i = 0; i < count; ++i) to[i] += kBlack;
  } else if (packing == Mosaic::Packing::kRaw10) {
    for (int i = 0; i < count; ++i)
      to[i] = (byte(i + i / 4) << 6 | (byte(i / 4 * 5 + 4) >> 2 * (i % 4) & 0x3) << 4) + kBlack;
  } else {
    for (int i = 0; i < count; ++i)
      to[i] = (byte(i + i / 2) << 6 | (byte(i / 2 * 3 + 2) >> 4 * (i % 2) & 0xF) << 2) + kBlack;
  }
}

// Keeps the three latest rows of a mosaic, continued beyond its edges by the nearest pixels of the same colour.
class MosaicRows {
 public:
  explicit MosaicRows(const Mosaic& mosaic) : mosaic_(mosaic) { rows_.fill(Row(mosaic.width + 2)); }

  const uint16_t* Get(int y) {
    y = y < 0 ? 1 : y >= mosaic_.height ? mosaic_.height - 2 : y;
    uint16_t* const row = rows_[y % 3].data() + 1;
    if (held_[y % 3] == y) return row;
    held_[y % 3] = y;
    Unpack(mosaic_.packing, mosaic_.data + y * mosaic_.stride, mosaic_.width, row);
    row[-1] = row[1];
    row[mosaic_.width] = row[mosaic_.width - 2];
    return row;
  }

 private:
  const Mosaic& mosaic_;
  std::array<Row, 3> rows_;
  std::array<int, 3> held_ = {-1, -1, -1};
};

// Without an overflow.
uint16_t MeanOf(uint16_t a, uint16_t b) { return (a & b) + ((a ^ b) >> 1); }

// `own` is the colour that this row has beside green, at the positions of parity `own_x`; `other` the one it lacks.
WIDEST_VECTORS void Demosaic(const uint16_t* __restrict above, const uint16_t* __restrict row,
                             const uint16_t* __restrict below, uint16_t own_x, int count, uint16_t* __restrict own,
                             uint16_t* __restrict green, uint16_t* __restrict other) {
  for (int x = 0; x < count; ++x) {
    const uint16_t here = row[x];
    const uint16_t beside = row[x - 1] + row[x + 1];
    const uint16_t upright = above[x] + below[x];
    const uint16_t falling = above[x - 1] + below[x + 1];
    const uint16_t rising = above[x + 1] + below[x - 1];
    const bool at_own = (x & 1) == own_x;
    own[x] = at_own ? here : beside / 2;
    green[x] = at_own ? MeanOf(beside, upright) / 2 : here;
    other[x] = at_own ? MeanOf(falling, rising) / 2 : upright / 2;
  }
}

WIDEST_VECTORS void JoinTiles(const uint16_t* __restrict red_row, const uint16_t* __restrict blue_row, bool red_is_odd,
                              int count, uint16_t* __restrict red, uint16_t* __restrict green,
                              uint16_t* __restrict blue) {
  for (int x = 0; x < count; ++x) {
    const uint16_t a = red_row[2 * x], b = red_row[2 * x + 1], c = blue_row[2 * x], d = blue_row[2 * x + 1];
    red[x] = red_is_odd ? b : a;
    green[x] = (red_is_odd ? a + d : b + c) / 2;
    blue[x] = red_is_odd ? c : d;
  }
}

void ReadColors(MosaicRows& rows, const Mosaic& mosaic, const DevelopWindow& window, int row, ColorRow& rgb) {
  const int count = static_cast<int>(rgb[0].size());
  const auto at = [&](int y) { return rows.Get(y) + window.x; };
  if (window.one_pixel_per_tile) {
    const int y = window.y + 2 * row;
    return JoinTiles(at(y + mosaic.red_y), at(y + 1 - mosaic.red_y), mosaic.red_x == 1, count, rgb[0].data(),
                     rgb[1].data(), rgb[2].data());
  }
  const int y = window.y + row;
  const bool has_red = y % 2 == mosaic.red_y;
  Demosaic(at(y - 1), at(y), at(y + 1), has_red ? mosaic.red_x : 1 - mosaic.red_x, count, rgb[has_red ? 0 : 2].data(),
           rgb[1].data(), rgb[has_red ? 2 : 0].data());
}

// Where a position lies among the centres of `cells` cells, with kCellFractionBits.
int32_t CellPosition(int position, int size, int cells) {
  const int64_t from_edge = (int64_t{2 * position + 1} * cells << kCellFractionBits) / (2 * size);
  return std::clamp<int64_t>(from_edge - (1 << (kCellFractionBits - 1)), 0, (cells - 1) << kCellFractionBits);
}

int32_t Between(const int32_t* values, int step, int32_t cell_position) {
  const int32_t* const lower = values + (cell_position >> kCellFractionBits) * step;
  const int32_t fraction = cell_position & ((1 << kCellFractionBits) - 1);
  return fraction == 0 ? lower[0] : lower[0] + ((lower[step] - lower[0]) * fraction >> kCellFractionBits);
}

void FindGains(const ToneGrid& grid, int32_t row_position, const std::vector<int32_t>& column_positions, Row& gains) {
  std::vector<int32_t> at_columns(grid.columns);
  for (int x = 0; x < grid.columns; ++x) at_columns[x] = Between(&grid.gains[x], grid.columns, row_position);
  for (size_t x = 0; x < gains.size(); ++x) {
    gains[x] = std::clamp(Between(at_columns.data(), 1, column_positions[x]), 0, int{UINT16_MAX});
  }
}

WIDEST_VECTORS void ApplyGains(const uint16_t* __restrict gains, int count, uint16_t* __restrict values) {
  for (int x = 0; x < count; ++x) {
    const int32_t value = (values[x] - kBlack) * gains[x] >> ToneGrid::kFractionBits;
    values[x] = std::clamp(value, -kBlack, kWhite) + kBlack;
  }
}

WIDEST_VECTORS void ApplyMatrix(const ColorMatrix& matrix, int black, int count, uint16_t* __restrict first,
                                uint16_t* __restrict second, uint16_t* __restrict third) {
  const auto [m, offsets, bits] = matrix;
  const int32_t half = 1 << (bits - 1);
  for (int x = 0; x < count; ++x) {
    const int32_t a = first[x] - black, b = second[x] - black, c = third[x] - black;
    first[x] = Clamp(((m[0] * a + m[1] * b + m[2] * c + half) >> bits) + offsets[0]);
    second[x] = Clamp(((m[3] * a + m[4] * b + m[5] * c + half) >> bits) + offsets[1]);
    third[x] = Clamp(((m[6] * a + m[7] * b + m[8] * c + half) >> bits) + offsets[2]);
  }
}

void ApplySteps(const DevelopSteps& steps, const Row& gains, ColorRow& colors) {
  const int count = static_cast<int>(colors[0].size());
  if (steps.tone) {
    for (Row& channel : colors) ApplyGains(gains.data(), count, channel.data());
  }
  if (steps.color) {
    ApplyMatrix(*steps.color, kBlack, count, colors[0].data(), colors[1].data(), colors[2].data());
  } else {
    for (Row& channel : colors) {
      for (uint16_t& value : channel) value = Clamp(value - kBlack);
    }
  }
  for (int channel = 0; steps.gamma != nullptr && channel < 3; ++channel) {
    const uint16_t* const table = (*steps.gamma)[channel].data();
    for (uint16_t& value : colors[channel]) value = table[value];
  }
  if (steps.to_yuv)
    ApplyMatrix(*steps.to_yuv, /*black=*/0, count, colors[0].data(), colors[1].data(), colors[2].data());
}

WIDEST_VECTORS void StoreLuma(const uint16_t* __restrict luma, int count, uint16_t* __restrict to) {
  for (int x = 0; x < count; ++x) to[x] = std::min<uint16_t>(luma[x] + 8, kWhite) >> 4;
}

WIDEST_VECTORS void StoreChroma(const uint16_t* __restrict upper_u, const uint16_t* __restrict lower_u,
                                const uint16_t* __restrict upper_v, const uint16_t* __restrict lower_v, int count,
                                uint16_t* __restrict to) {
  for (int x = 0; x < count; x += 2) {
    to[x] = std::min((upper_u[x] + upper_u[x + 1] + lower_u[x] + lower_u[x + 1] + 32) >> 6, 1023);
    to[x + 1] = std::min((upper_v[x] + upper_v[x + 1] + lower_v[x] + lower_v[x + 1] + 32) >> 6, 1023);
  }
}

}  // namespace

void DevelopRows(const Mosaic& mosaic, const DevelopWindow& window, const DevelopSteps& steps, int first_row,
                 int end_row, const YuvRows<uint16_t>& to) {
  const int step = window.one_pixel_per_tile ? 2 : 1;
  const size_t width = to.width;
  std::vector<int32_t> column_positions;
  for (int x = 0; steps.tone && x < to.width; ++x) {
    column_positions.push_back(CellPosition(window.x + x * step, mosaic.width, steps.tone->columns));
  }

  MosaicRows rows(mosaic);
  Row gains(column_positions.size());
  std::array<ColorRow, 2> pair;
  pair.fill({Row(width), Row(width), Row(width)});
  for (int row = first_row; row < end_row; row += 2) {
    if (steps.tone) {
      const int32_t row_position = CellPosition(window.y + row * step, mosaic.height, steps.tone->rows);
      FindGains(*steps.tone, row_position, column_positions, gains);
    }
    for (const int k : {0, 1}) {
      ReadColors(rows, mosaic, window, row + k, pair[k]);
      ApplySteps(steps, gains, pair[k]);
      StoreLuma(pair[k][0].data(), to.width, to.y + (row + k) * width);
    }
    StoreChroma(pair[0][1].data(), pair[1][1].data(), pair[0][2].data(), pair[1][2].data(), to.width,
                to.uv + row / 2 * width);
  }
}

}  // namespace imaging_driver
