// Hands out many regions of a white-balance or lens-shading grid at once. Users of a CommonPixelGridStatistics that
// read every region of every frame ask whether it is one of these too, which spares them a call for each.
#pragma once

#include <cstddef>
#include <span>

#include "rezaz/api/statistics/pixel_grid_statistics.h"

namespace rezaz_api {

class RggbRegionReader {
 public:
  // What GetRggbRegionStatsV2() returns for `first` and the regions after it.
  virtual void ReadRggbRegionStatsV2(size_t first, std::span<RggbRegionStatsV2> regions) const = 0;

 protected:
  ~RggbRegionReader() = default;
};

}  // namespace rezaz_api
