// The lens-shading statistics of a grey wall, as the golden module sees it.
#pragma once

#include <cmath>

#include "rezaz/api/statistics/pixel_grid_statistics.h"

namespace rezaz {

class TintedStats : public rezaz_api::CommonPixelGridStatistics {
 public:
  // Red is less by exp(-tint) in the corners.
  explicit TintedStats(float tint) : CommonPixelGridStatistics(64 * 48, {rezaz_api::RegionStatsType::kRggbV2}) {
    for (int i = 0; i < 64 * 48; ++i) {
      const float x = ((i % 64 + 0.5f) / 32 - 1) * 0.8f;
      const float y = ((i / 64 + 0.5f) / 24 - 1) * 0.6f;
      const float r2 = x * x + y * y;
      const auto sum = [&](float level, float steepness) -> uint32_t { return level * 1e6f / (1 + steepness * r2); };
      cells.push_back({sum(0.5f * std::exp(-tint * r2), 1.1f), sum(1, 0.8f), sum(1, 0.8f), sum(0.6f, 0.65f), 100});
    }
    fence_.Signal(OkStatus());
  }

  rezaz_api::RggbRegionStatsV2 GetRggbRegionStatsV2(size_t region) const override { return cells[region]; }
  int GetDataBitDepth() const override { return 15; }

  std::vector<rezaz_api::RggbRegionStatsV2> cells;
};

}  // namespace rezaz
