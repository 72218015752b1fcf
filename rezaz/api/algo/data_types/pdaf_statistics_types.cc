#include "rezaz/api/algo/data_types/pdaf_statistics_types.h"

namespace rezaz_api {

PdafStatisticsPerWindowsSetV2::PdafStatisticsPerWindowsSetV2(
    const std::vector<PdafGridSize>& grid_sizes, const std::vector<PdafRoi>& original_grids,
    const std::optional<std::vector<uint32_t>>& numerator, const std::optional<std::vector<uint32_t>>& denominator_left,
    const std::optional<std::vector<uint32_t>>& denominator_right, int32_t disparity_range_base,
    int32_t disparity_range_extent)
    : WindowedGridStatistics(grid_sizes, original_grids, numerator, denominator_left, denominator_right,
                             disparity_range_base, disparity_range_extent) {}

PdafMetaData PdafCommonStatistics::GetPdafMetaData() const {
  const PdafStatisticsPerWindowsSetV2* stats = GetPdafStats().stats;
  if (stats == nullptr) return {};
  return {.num_windows = stats->GetNumWindows(),
          .disparity_range_base = stats->GetDisparityRangeBase(),
          .disparity_range_extent = stats->GetDisparityRangeExtent(),
          .rois = stats->original_grids()};
}

StatsBuffer PdafCommonStatistics::GetHwBuffer() const { internal::FailNotImplemented(__func__); }

int PdafCommonStatistics::GetHwBufferFd() const { internal::FailNotImplemented(__func__); }

}  // namespace rezaz_api
