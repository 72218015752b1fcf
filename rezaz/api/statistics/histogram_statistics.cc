#include "rezaz/api/statistics/histogram_statistics.h"

namespace rezaz_api {

using internal::FailNotImplemented;

uint64_t RgbyHistogram::GetRedTotalPixelCount() const { FailNotImplemented(__func__); }
uint64_t RgbyHistogram::GetGreenTotalPixelCount() const { FailNotImplemented(__func__); }
uint64_t RgbyHistogram::GetBlueTotalPixelCount() const { FailNotImplemented(__func__); }
uint64_t RgbyHistogram::GetLumaTotalPixelCount() const { FailNotImplemented(__func__); }
std::vector<uint64_t> RgbyHistogram::GetRedCdf() const { FailNotImplemented(__func__); }
std::vector<uint64_t> RgbyHistogram::GetGreenCdf() const { FailNotImplemented(__func__); }
std::vector<uint64_t> RgbyHistogram::GetBlueCdf() const { FailNotImplemented(__func__); }
std::vector<uint64_t> RgbyHistogram::GetLumaCdf() const { FailNotImplemented(__func__); }
StatsBuffer RgbyHistogram::GetHistogramStatsBuffer() const { FailNotImplemented(__func__); }

}  // namespace rezaz_api
