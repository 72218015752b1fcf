#include "rezaz/api/statistics/grid_statistics.h"

namespace rezaz_api {

BgsRegionStatsV1 BgsStatistics::GetBgsRegionStatsV1(size_t, size_t) const { internal::FailNotImplemented(__func__); }

}  // namespace rezaz_api
