#include "rezaz/api/statistics/pixel_grid_statistics.h"

#include <utility>

namespace rezaz_api {

using internal::FailNotImplemented;

CommonPixelGridStatistics::CommonPixelGridStatistics(size_t num_regions, absl::flat_hash_set<RegionStatsType> types)
    : num_regions_(num_regions), types_(std::move(types)) {}

RggbRegionStatsV1 CommonPixelGridStatistics::GetRggbRegionStatsV1(size_t) const { FailNotImplemented(__func__); }
RggbRegionStatsV2 CommonPixelGridStatistics::GetRggbRegionStatsV2(size_t) const { FailNotImplemented(__func__); }
void CommonPixelGridStatistics::ReadRggbRegionStatsV2(size_t first, std::span<RggbRegionStatsV2> regions) const {
  for (RggbRegionStatsV2& region : regions) region = GetRggbRegionStatsV2(first++);
}
RggbRegionStatsV2Extended CommonPixelGridStatistics::GetRggbRegionStatsV2Extended(size_t) const {
  FailNotImplemented(__func__);
}
AeStatsMetadata CommonPixelGridStatistics::GetAeStatsMetadata() const { FailNotImplemented(__func__); }
AwbLscStatsMetadata CommonPixelGridStatistics::GetAwbLscStatsMetadata() const { FailNotImplemented(__func__); }
rezaz::Status CommonPixelGridStatistics::WaitUntilDone() { FailNotImplemented(__func__); }
StatsBuffer CommonPixelGridStatistics::GetAeStatsBuffer() const { FailNotImplemented(__func__); }
StatsBuffer CommonPixelGridStatistics::GetAwbLscStatsBuffer() const { FailNotImplemented(__func__); }

}  // namespace rezaz_api
