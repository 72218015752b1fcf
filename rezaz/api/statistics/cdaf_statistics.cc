#include "rezaz/api/statistics/cdaf_statistics.h"

namespace rezaz_api {

using internal::FailNotImplemented;

CdafCommonStatistics::CdafCommonStatistics(size_t num_regions) : num_regions_(num_regions) {}

CdafStatsV1 CdafCommonStatistics::GetCdafStatsV1(size_t) const { FailNotImplemented(__func__); }
CdafStatsV2 CdafCommonStatistics::GetCdafStatsV2(size_t) const { FailNotImplemented(__func__); }
CdafMetaDataV1 CdafCommonStatistics::GetCdafMetaDataV1() const { FailNotImplemented(__func__); }
StatsBuffer CdafCommonStatistics::GetCdafStatsBuffer() const { FailNotImplemented(__func__); }

}  // namespace rezaz_api
