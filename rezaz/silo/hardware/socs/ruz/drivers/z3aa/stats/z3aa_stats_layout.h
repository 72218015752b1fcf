// Where the statistics engine puts its results in memory, for each chip revision. The statistics objects and the 3A
// input parsers both decode by these tables. Offsets are bytes from the start of a window; values are little-endian
// and not always aligned.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "rezaz/api/statistics/cdaf_statistics.h"
#include "rezaz/api/statistics/pixel_grid_statistics.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_types.h"

namespace rezaz {

template <typename T>
T LoadStatsValue(const uint8_t* bytes, size_t offset) {
  static_assert(std::endian::native == std::endian::little);
  T value;
  std::memcpy(&value, bytes + offset, sizeof(T));
  return value;
}

// Cells in rows of a fixed length, however many of them a grid uses.
struct CellArray {
  size_t origin;
  size_t cell_size;
  size_t max_columns;
  size_t max_rows;

  constexpr size_t Offset(size_t column, size_t row) const { return origin + (row * max_columns + column) * cell_size; }
  constexpr size_t End() const { return Offset(0, max_rows); }
  constexpr bool Holds(size_t columns, size_t rows) const { return columns <= max_columns && rows <= max_rows; }

  // Whether that many regions, counted row by row in a grid of that width, all lie inside.
  constexpr bool HoldsRegions(size_t regions, size_t columns) const {
    return columns > 0 && columns <= max_columns && regions <= columns * max_rows;
  }

  // Calls visit(region, cell). Requires HoldsRegions().
  template <typename Visitor>
  void ForEachRegion(const uint8_t* window, size_t regions, size_t columns, Visitor visit) const {
    for (size_t region = 0, row = 0; region < regions; ++row) {
      const uint8_t* cell = window + Offset(0, row);
      for (const size_t end = std::min(region + columns, regions); region < end; cell += cell_size)
        visit(region++, cell);
    }
  }
};

struct Z3aaStatsLayout {
  using PerChannel = std::array<size_t, 4>;  // r, gr, gb, b

  Z3aaChipRevision revision;

  // What StatsBuffer::layout says.
  int32_t grid_code;  // AE, AWB and LSC, flicker, CDAF
  int32_t motion_code;
  int32_t pdaf_code;

  // In the headers: a 32-bit value, then pairs of 16-bit values (width, height).
  size_t frame_id;
  size_t grid_size;
  size_t cell_size;
  size_t cdaf_grid_size;

  CellArray ae_cells;
  PerChannel ae_sum;  // 32 bits; the counts have 16
  PerChannel ae_pixel_count;
  PerChannel ae_dark_count;
  PerChannel ae_saturated_count;

  CellArray awb_cells;

  // Of the first plane; the others follow it directly.
  CellArray cdaf_cells;
  CellArray cdaf_windows;

  CellArray pdaf_full_frame;
  CellArray pdaf_first_window;

  constexpr bool is_pro() const { return revision == Z3aaChipRevision::kPro; }
};

inline constexpr Z3aaStatsLayout kB0StatsLayout = {
    .revision = Z3aaChipRevision::kB0,
    .grid_code = 1,
    .motion_code = 0,
    .pdaf_code = 0,
    .frame_id = 0,
    .grid_size = 12,
    .cell_size = 8,
    .cdaf_grid_size = 16,
    .ae_cells = {32, 64, 64, 48},
    .ae_sum = {0, 10, 20, 32},
    .ae_pixel_count = {4, 14, 24, 36},
    .ae_dark_count = {6, 16, 26, 38},
    .ae_saturated_count = {8, 18, 28, 40},
    .awb_cells = {32, 32, 64, 48},
    .cdaf_cells = {96, 8, 16, 12},
    .cdaf_windows = {13920, 8, 8, 1},
    .pdaf_full_frame = {0, 192, 32, 24},
    .pdaf_first_window = {147456, 192, 8, 12},
};

inline constexpr Z3aaStatsLayout kProStatsLayout = {
    .revision = Z3aaChipRevision::kPro,
    .grid_code = 2,
    .motion_code = 1,
    .pdaf_code = 1,
    .frame_id = 20,
    .grid_size = 40,
    .cell_size = 44,
    .cdaf_grid_size = 40,
    .ae_cells = {64, 96, 64, 48},
    .ae_sum = {0, 4, 8, 12},
    .ae_pixel_count = {16, 18, 20, 22},
    .ae_dark_count = {40, 42, 44, 46},
    .ae_saturated_count = {64, 66, 68, 70},
    .awb_cells = {64, 64, 64, 48},
    .cdaf_cells = {64, 8, 16, 12},
    .cdaf_windows = {16960, 8, 8, 1},
    .pdaf_full_frame = {0, 512, 32, 24},
    .pdaf_first_window = {393216, 512, 5, 6},
};

inline const Z3aaStatsLayout& GetZ3aaStatsLayout() {
  return GetZ3aaChipRevision() == Z3aaChipRevision::kPro ? kProStatsLayout : kB0StatsLayout;
}

// The same on all revisions.
inline constexpr CellArray kMotionCells = {64, 2, 256, 192};
inline constexpr CellArray kUaeCells = {32, 12, 128, 96};
inline constexpr CellArray kBgsCells = {0, 64, 16, 12};
inline constexpr CellArray kHistogramBins = {32, 4, 512, 4};  // rows: red, green, blue, luma
inline constexpr int32_t kHistogramLayoutCode = 1;
inline constexpr size_t kFlickerValuesOffset = 32;

// In the header of a B0 white-balance grid, 16 bits each.
namespace b0_awb_header {
inline constexpr size_t kStartX = 4;
inline constexpr size_t kStartY = 6;
inline constexpr size_t kDarkThreshold = 16;
inline constexpr size_t kSaturationThreshold = 18;
}  // namespace b0_awb_header

// A B0 white-balance cell is a RggbRegionStatsV2 as it stands. A Pro cell begins with the same four sums.
namespace pro_awb_cell {
inline constexpr size_t kDarkSums = 16;
inline constexpr size_t kSaturatedSums = 32;
inline constexpr size_t kPixelCount = 48;  // the counts have 16 bits
inline constexpr size_t kDarkCount = 50;
inline constexpr size_t kSaturatedCount = 52;
inline constexpr size_t kDiffSums = 56;
}  // namespace pro_awb_cell

namespace pro_ae_cell {
inline constexpr size_t kDarkSums = 24;
inline constexpr size_t kSaturatedSums = 48;
}  // namespace pro_ae_cell

inline rezaz_api::RggbRegionStatsV1::Channel DecodeAeChannel(const Z3aaStatsLayout& layout, const uint8_t* cell,
                                                             size_t k) {
  return {.sum = LoadStatsValue<uint32_t>(cell, layout.ae_sum[k]),
          .pixel_count = LoadStatsValue<uint16_t>(cell, layout.ae_pixel_count[k]),
          .saturated_count = LoadStatsValue<uint16_t>(cell, layout.ae_saturated_count[k]),
          .dark_count = LoadStatsValue<uint16_t>(cell, layout.ae_dark_count[k])};
}

inline rezaz_api::RggbRegionStatsV1 DecodeAeCell(const Z3aaStatsLayout& layout, const uint8_t* cell) {
  rezaz_api::RggbRegionStatsV1 stats;
  for (size_t k = 0; k < stats.channels.size(); ++k) {
    stats.channels[k] = DecodeAeChannel(layout, cell, k);
    if (!layout.is_pro()) continue;
    stats.extension[2 * k] = LoadStatsValue<uint32_t>(cell, pro_ae_cell::kSaturatedSums + k * sizeof(uint32_t));
    stats.extension[2 * k + 1] = LoadStatsValue<uint32_t>(cell, pro_ae_cell::kDarkSums + k * sizeof(uint32_t));
  }
  stats.has_extension = layout.is_pro();
  return stats;
}

inline rezaz_api::RggbRegionStatsV2 DecodeAwbCell(const Z3aaStatsLayout& layout, const uint8_t* cell) {
  auto stats = LoadStatsValue<rezaz_api::RggbRegionStatsV2>(cell, 0);
  if (layout.is_pro()) {
    stats.pixel_count = LoadStatsValue<uint16_t>(cell, pro_awb_cell::kPixelCount);
    stats.saturated_pixel_count = LoadStatsValue<uint16_t>(cell, pro_awb_cell::kSaturatedCount);
    stats.dark_pixel_count = LoadStatsValue<uint16_t>(cell, pro_awb_cell::kDarkCount);
  }
  return stats;
}

inline rezaz_api::RggbRegionStatsV2Extended DecodeProAwbExtension(const uint8_t* cell) {
  return {.saturated_sums = LoadStatsValue<std::array<uint32_t, 4>>(cell, pro_awb_cell::kSaturatedSums),
          .dark_sums = LoadStatsValue<std::array<uint32_t, 4>>(cell, pro_awb_cell::kDarkSums),
          .diff_sums = LoadStatsValue<std::array<uint32_t, 2>>(cell, pro_awb_cell::kDiffSums)};
}

// `entry` lies in the first plane of `cells`. Pro has two planes more, with the luma.
inline rezaz_api::CdafStatsV1 DecodeCdafEntry(const Z3aaStatsLayout& layout, const CellArray& cells,
                                              const uint8_t* entry) {
  const size_t plane_size = cells.End() - cells.origin;
  rezaz_api::CdafStatsV1 stats;
  size_t plane = 0;
  for (uint64_t& value : stats.values) value = LoadStatsValue<uint64_t>(entry, plane++ * plane_size);
  if (layout.is_pro()) {
    stats.extended[0] = LoadStatsValue<uint64_t>(entry, plane * plane_size);
    stats.extended[1] = LoadStatsValue<uint64_t>(entry, (plane + 1) * plane_size);
  }
  return stats;
}

}  // namespace rezaz
