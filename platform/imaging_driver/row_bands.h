// Spreads the rows of an image over the processors, for the scene and for the models that work on pixels.
//
//   ForEachRowBand(width, height, [&](int first_row, int end_row) { DevelopRows(in, first_row, end_row, out); });
//
// The loops themselves belong in row_loops/, which is built without the thread sanitizer.
#pragma once

#include <cstddef>
#include <span>

#include "absl/functional/function_ref.h"

namespace imaging_driver {

inline constexpr int kRowBandAlignment = 16;  // every band starts at a multiple of it

// Calls `work` for bands that together cover the rows 0 to `height`, on this thread and those of the one pool, and
// returns when all are done. The size alone decides the cuts, so results do not depend on the workstation. From any
// thread, also from `work`.
void ForEachRowBand(int width, int height, absl::FunctionRef<void(int first_row, int end_row)> work);

// Shows the thread sanitizer that a plane is in use, before or after row loops that it does not see: a read of the
// first and last byte, and a write of them for a plane that can be written.
void TouchEnds(std::span<const std::byte> plane);
void TouchEnds(std::span<std::byte> plane);

}  // namespace imaging_driver
