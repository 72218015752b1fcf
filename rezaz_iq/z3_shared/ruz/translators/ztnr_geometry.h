// Sizes that all translators of the temporal noise reduction derive alike.
#pragma once

#include <cstdint>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

inline constexpr int32_t kMaxZtnrPyramidLevels = 5;

// How far the pre-scaler (ITSC) shrinks a frame: by 2 ^ downscaling_comp_factor, which the pyramid absorbs, and by the
// ratios, of at most 2.
struct ItscDownscaling {
  float ratio_x = 1;
  float ratio_y = 1;
  int32_t downscaling_comp_factor = 0;
};

// InvalidArgument for an output without pixels, for axes that shrink differently, and for more than the pyramid can
// absorb: one halving, or none with four levels.
StatusOr<ItscDownscaling> ComputeItscDownscaling(const Rect& crop, const Size& output_size, int32_t pyramid_levels);

// The most levels whose last has 65 x 33 pixels. Fewer than two are logged as an error.
int32_t ComputeZtnrPyramidLevels(const Size& resolution, int32_t max_levels);

}  // namespace rezaz
