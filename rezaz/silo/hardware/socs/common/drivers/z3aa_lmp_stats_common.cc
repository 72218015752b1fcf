/*
 * Brings a requested statistics grid into a form that an image of the given size can hold, and
 * offers the range checks this rests on. The two public adjusters choose the cell limits and hand
 * over to one shared routine, which treats both directions alike. Starts are corrected first, then
 * cell sizes, and the fit into the image comes last because it relies on both results.
 */
#include "rezaz/silo/hardware/socs/common/drivers/z3aa_lmp_stats_common.h"

#include <algorithm>
#include <string_view>

#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/silo/hardware/socs/common/drivers/z3aa_lmp_constants.h"

namespace rezaz {
namespace {

constexpr int32_t kAeMinCellSize = 6;
constexpr int32_t kAeMaxCellSize = 256;

// One direction of a grid, with the words for its warnings.
struct Axis {
  // These two refer to fields of the caller's grid, so a const Axis still lets the corrections
  // through.
  int32_t& start;
  int32_t& cell_size;
  int32_t cell_count;
  int32_t image_size;
  std::string_view coordinate;
  std::string_view dimension;
  std::string_view far_edge;
};

// Bounds are in units of 1/2^fractional_bits pixel, like the cell size. Both must be even, or
// rounding down after a clamp could fall below the minimum.
struct CellLimits {
  int32_t min;
  int32_t max;
  int fractional_bits;
};

int32_t RoundDownToEven(int32_t value) { return value & ~1; }

void AdjustStart(std::string_view block, const Axis& axis) {
  // The conversion to unsigned keeps the lowest bit, so a start of -3 is still found odd. It
  // becomes -4 here and 0 in the range step below.
  if (const Status even = CheckDivisibleByPowerOfTwo(axis.start, 1); !even.ok()) {
    LOG(WARNING) << block << " Stats: grid start_" << axis.coordinate << ": " << even;
    axis.start = RoundDownToEven(axis.start);
  }
  const int32_t last = axis.image_size - 1;
  if (axis.start < 0 || axis.start > last) {
    LOG(WARNING) << fmt::format("{} Stats: grid start_{} {} is out of range. Expected range is [{},{}]", block,
                                axis.coordinate, axis.start, 0, last);
    // The outer max keeps the start at 0 for an empty image, where last is -1. Rounding is needed
    // again because last is odd for an even size: 5000 in 4000 pixels gives 3999, then 3998.
    axis.start = RoundDownToEven(std::max(0, std::min(axis.start, last)));
  }
}

void AdjustCellSize(std::string_view block, const Axis& axis, const CellLimits& limits) {
  const Status status = CheckStatsCellSize(axis.cell_size, limits.min, limits.max, 1);
  if (status.ok()) return;
  LOG(WARNING) << block << " Stats: grid cell_" << axis.dimension << ": " << status;
  axis.cell_size = RoundDownToEven(std::clamp(axis.cell_size, limits.min, limits.max));
}

void FitIntoImage(std::string_view block, const Axis& axis, const CellLimits& limits) {
  const int64_t unit = int64_t{1} << limits.fractional_bits;
  // A count of zero or less covers nothing and must not reach the division below. Both sides are
  // in cell units and 64 bits wide, since count times size can exceed 32 bits.
  if (axis.cell_count <= 0 || axis.start * unit + int64_t{axis.cell_count} * axis.cell_size <= axis.image_size * unit)
    return;
  LOG(WARNING) << fmt::format("{} Stats: ROI is outside {} boundary with start_{} {}, grid_{} {}, cell_{} {}.", block,
                              axis.far_edge, axis.coordinate, axis.start, axis.dimension, axis.cell_count,
                              axis.dimension, axis.cell_size);
  // Dividing before multiplying by the unit gives whole pixels: 48 cells in 3000 rows get 62, not
  // 62.5, which is 7936 with 7 fractional bits. The start then moves so that the grid ends near
  // the far edge, here 3000 - 2976 = 24.
  const int64_t fitting = (axis.image_size - axis.start) / axis.cell_count * unit;
  axis.cell_size = RoundDownToEven(std::clamp<int64_t>(fitting, limits.min, limits.max));
  // Even the smallest cells may be too many; the start register has no sign.
  axis.start =
      RoundDownToEven(std::max<int64_t>(0, axis.image_size - int64_t{axis.cell_size} * axis.cell_count / unit));
}

void AdjustGrid(std::string_view block, StatsGrid& grid, const CellLimits& limits, int32_t width, int32_t height) {
  const Axis axes[] = {{grid.start_x, grid.cell_width, grid.grid_width, width, "x", "width", "right"},
                       {grid.start_y, grid.cell_height, grid.grid_height, height, "y", "height", "bottom"}};
  for (const Axis& axis : axes) AdjustStart(block, axis);
  for (const Axis& axis : axes) AdjustCellSize(block, axis, limits);
  for (const Axis& axis : axes) FitIntoImage(block, axis, limits);
}

}  // namespace

Status CheckDivisibleByPowerOfTwo(uint32_t value, int log2) {
  const uint64_t divisor = uint64_t{1} << log2;
  if (value % divisor == 0) return OkStatus();
  return OutOfRangeError(fmt::format("Value of {} is invalid. It must be divisible by {}", value, divisor));
}

Status CheckScalerOutputSize(int32_t width, int32_t height, int32_t min_width, int32_t max_width) {
  // Range goes before parity, so a width that fails both is OutOfRange.
  if (width < min_width || width > max_width) {
    return OutOfRangeError(
        fmt::format("Scaler output width:{} is out of range of {} to {}.", width, min_width, max_width));
  }
  if (width % 2 == 0 && height % 2 == 0) return OkStatus();
  return InvalidArgumentError(fmt::format("Scaler output size: {}x{} must be even numbers.", width, height));
}

Status CheckBinLog2Range(int32_t bin_log2, int32_t min, int32_t max) {
  if (min <= bin_log2 && bin_log2 <= max) return OkStatus();
  return OutOfRangeError(fmt::format("Bin log2:{} is out of range of {} to {}.", bin_log2, min, max));
}

Status CheckGridDimensions(const StatsGrid& grid, uint16_t min_width, uint16_t max_width, uint16_t min_height,
                           uint16_t max_height) {
  if (min_width <= grid.grid_width && grid.grid_width <= max_width && min_height <= grid.grid_height &&
      grid.grid_height <= max_height) {
    return OkStatus();
  }
  return OutOfRangeError(
      fmt::format("Grid dimensions {},{} are out of range. Expected width in range [{},{}] and height in range [{},{}]",
                  grid.grid_width, grid.grid_height, min_width, max_width, min_height, max_height));
}

Status CheckStatsCellSize(int32_t value, int32_t min, int32_t max, int log2) {
  // With a minimum of zero or more, the range test keeps negative values from the unsigned
  // parameter.
  if (min <= value && value <= max) return CheckDivisibleByPowerOfTwo(value, log2);
  return OutOfRangeError(
      fmt::format("Stats cell size of {} is out of range. Expected range is [{},{}]", value, min, max));
}

void AdjustAwbStatsGrid(StatsGrid& grid, int32_t image_width, int32_t image_height) {
  const Z3aaLmpConstants& chip = GetZ3aaLmpConstants();
  const CellLimits limits = {static_cast<int32_t>(chip.awb_stats_min_cell_size),
                             static_cast<int32_t>(chip.awb_stats_max_cell_size), 0};
  AdjustGrid("AWB", grid, limits, image_width, image_height);
}

void AdjustAeStatsGrid(StatsGrid& grid, int fractional_cell_bits, int32_t image_width, int32_t image_height) {
  // The pixel limits are shifted into the unit of the cells: 7 bits turn 6 and 256 into 768 and
  // 32768.
  const CellLimits limits = {kAeMinCellSize << fractional_cell_bits, kAeMaxCellSize << fractional_cell_bits,
                             fractional_cell_bits};
  AdjustGrid("AE", grid, limits, image_width, image_height);
}

}  // namespace rezaz
