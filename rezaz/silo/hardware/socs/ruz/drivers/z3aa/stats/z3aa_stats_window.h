// What all statistics objects need to read their window safely. The headers in a window come from the device, so
// nothing here trusts them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "rezaz/api/status/status.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/z3aa_stats_layout.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_dma_buffer.h"

namespace rezaz {

// Zero where the window has no such bytes, as when it could not be mapped.
template <typename T>
T ReadStatsValue(std::span<const uint8_t> window, size_t offset) {
  return offset + sizeof(T) <= window.size() ? LoadStatsValue<T>(window.data(), offset) : T{};
}

struct StatsHeaderSize {
  uint16_t width = 0;
  uint16_t height = 0;
};

// Null when the grid width in the header, at `grid_size_offset`, puts the region outside `cells`.
inline const uint8_t* FindRegion(std::span<const uint8_t> window, const CellArray& cells, size_t grid_size_offset,
                                 uint32_t region) {
  const uint32_t columns = ReadStatsValue<StatsHeaderSize>(window, grid_size_offset).width;
  if (!cells.HoldsRegions(size_t{region} + 1, columns)) return nullptr;
  if (columns == cells.max_columns) return window.data() + cells.Offset(region, 0);  // spares most frames a division
  return window.data() + cells.Offset(region % columns, region / columns);
}

// These fail with InvalidArgument.
Status CheckWindowSize(size_t size, size_t required);
Status CheckGridFits(std::string_view name, const CellArray& cells, int64_t width, int64_t height);

}  // namespace rezaz
