// What exposure and white balance ask the statistics engine to measure, unless they know better.
#pragma once

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/statistics/stats_config.h"

namespace rezaz {

// Grids of 64 x 48 cells from the image's top left corner, before and after lens shading, and three histograms of the
// whole image.
AeStatsConfig BuildDefaultAeStatsConfig(Size image_size);

// The same grid with a higher dark threshold, since noise would tint the darkest pixels.
AwbStatsConfig BuildDefaultAwbStatsConfig(Size image_size);

}  // namespace rezaz
