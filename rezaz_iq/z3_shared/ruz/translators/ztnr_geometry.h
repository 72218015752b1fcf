// What all translators of the temporal noise reduction agree on: the pyramid and the sizes that follow from it.
#pragma once

#include <cstdint>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

inline constexpr int32_t kMaxZtnrPyramidLevels = 5;

// The pyramid level of the noise map, unless the pyramid absorbs a downscaling.
inline constexpr int32_t kZtnrNoiseMapLevel = 4;

// After a change of brightness, the tuning holds again when so many frames in a row were steady.
inline constexpr float kZtnrBrightnessConvergingFrames = 5;

// The 3 x 3 kernel between the levels of a pyramid.
struct ZtnrPyramidFilter {
  uint32_t corner;
  uint32_t edge;
  uint32_t center;
  uint32_t shift;
};
inline constexpr ZtnrPyramidFilter kZtnrPyramidFilter = {.corner = 17, .edge = 34, .center = 52, .shift = 8};
static_assert(4 * (kZtnrPyramidFilter.corner + kZtnrPyramidFilter.edge) + kZtnrPyramidFilter.center ==
                  1 << kZtnrPyramidFilter.shift,
              "Ztnr filter coefficients are invalid!");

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

// The same, but fewer than two are InvalidArgument.
StatusOr<int32_t> RequireZtnrPyramidLevels(const Size& resolution, int32_t max_levels);

}  // namespace rezaz
