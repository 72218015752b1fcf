/*
 * Turns two bounds checks, one on a window's bytes and one on a grid's cells, into InvalidArgument
 * errors that state both sides of the comparison.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/z3aa_stats_window.h"

#include "rezaz/api/strings/format.h"

namespace rezaz {

Status CheckWindowSize(size_t size, size_t required) {
  if (size >= required) return OkStatus();
  return InvalidArgumentError(
      fmt::format("Minimum required buffer size is {} but the supplied buffer size is {}", required, size));
}

// A width or height of zero passes. With 64x48 cells, 64x48 fits and 65x48 fails.
Status CheckGridFits(std::string_view name, const CellArray& cells, int64_t width, int64_t height) {
  if (width >= 0 && height >= 0 && cells.Holds(width, height)) return OkStatus();
  return InvalidArgumentError(fmt::format("{} grid {}x{} does not fit the hardware's {}x{}", name, width, height,
                                          cells.max_columns, cells.max_rows));
}

}  // namespace rezaz
