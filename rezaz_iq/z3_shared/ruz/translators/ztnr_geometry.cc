/*
 * Works out how far the pre-scaler shrinks an image and how deep a pyramid the image allows. The
 * scaling is split into whole halvings and a remaining ratio of at most 2, and the pyramid depth
 * limits how many halvings are accepted. The functions keep no results between calls.
 */
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_geometry.h"

#include <algorithm>
#include <cmath>

#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {

StatusOr<ItscDownscaling> ComputeItscDownscaling(const Rect& crop, const Size& output_size, int32_t pyramid_levels) {
  if (output_size.width == 0 || output_size.height == 0) {
    return InvalidArgumentError(
        StrCat("Width and height is zero! Can't work! width height = ", output_size.width, "  ", output_size.height));
  }
  const float ratio_x = static_cast<float>(crop.width()) / output_size.width;
  const float ratio_y = static_cast<float>(crop.height()) / output_size.height;
  constexpr float kMaxRatioDifference = 0.03463f;
  if (std::abs(ratio_x - ratio_y) > kMaxRatioDifference) {
    LOG_EVERY_N_SEC(ERROR, 1) << "ITSC crop: " << crop << "\nITSC resolution: " << output_size;
    return InvalidArgumentError(StrCat(
        "Width and height downscaling ratio difference is too huge! Ratio of width height = ", ratio_x, "  ", ratio_y));
  }

  const float larger = std::max(ratio_x, ratio_y);
  ItscDownscaling result = {ratio_x, ratio_y, 0};
  // Exactly 4 would give two halvings, which the check below refuses, so it becomes one halving
  // with ratio 2 left. Otherwise a ratio of 3 becomes 1.5 with one halving, and a ratio of 2 stays
  // whole.
  if (larger == 4) {
    result = {2, 2, 1};
  } else if (larger > 2) {
    const int halvings = static_cast<int>(std::log2(larger));
    result = {std::ldexp(ratio_x, -halvings), std::ldexp(ratio_y, -halvings), halvings};
  }
  // Four levels allow no halving, any other depth allows one.
  if (result.downscaling_comp_factor > (pyramid_levels == 4 ? 0 : 1)) {
    return InvalidArgumentError(StrCat("downscaling_comp_factor is invalid! ", result.downscaling_comp_factor));
  }
  return result;
}

int32_t ComputeZtnrPyramidLevels(const Size& resolution, int32_t max_levels) {
  constexpr Size kSmallestLevel = {65, 33};
  constexpr int32_t kLongestShift = 31;
  // Tries the deepest first: 2080 x 1056 just allows 5 levels, as 2080 >> 5 is 65 and 1056 >> 5 is
  // 33. The cap keeps the shift below the width of a 32-bit integer.
  for (int32_t levels = std::min(max_levels, kLongestShift); levels >= 2; --levels) {
    if (resolution.width >> levels >= kSmallestLevel.width && resolution.height >> levels >= kSmallestLevel.height)
      return levels;
  }
  const int32_t levels = std::min(max_levels, 1);
  LOG(ERROR) << "pyramid_level is " << levels << ", which is less than 2";
  return levels;
}

StatusOr<int32_t> RequireZtnrPyramidLevels(const Size& resolution, int32_t max_levels) {
  const int32_t levels = ComputeZtnrPyramidLevels(resolution, max_levels);
  if (levels >= 2) return levels;
  return InvalidArgumentError(
      StrCat("Ztnr number of pyramid level is ", levels, ", but it should not be less than ", 2));
}

}  // namespace rezaz
