// By how many stops the exposure should move, judged from one frame's statistics. For the built-in exposure control.
// Any content of the statistics gives an answer from -abs_max_delta_stops to +abs_max_delta_stops.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "platform/algorithms/z3a/parsed_inputs.h"

namespace rezaz {

// The levels below and above which the grid counts a pixel as dark or saturated.
inline constexpr uint32_t kAeStatsDarkLevel = 1024;
inline constexpr uint32_t kAeStatsSaturationLevel = 30000;

// Steers the mean toward `target_mean`; lower when more than `max_saturated_fraction` (below 1) of the pixels are
// saturated, else higher for the dark ones. Looks at the whole grid unless `region_index` names a region of it.
double AnalyzeAeGridStats(const ParsedSpatialStats& stats, uint32_t target_mean, std::optional<uint32_t> region_index,
                          bool enable_logs, float max_saturated_fraction, double abs_max_delta_stops);

class SimpleHistogramExposureAnalyzer {
 public:
  // Steers the median toward `target_fraction` of the bins.
  static double AnalyzeHistogram(std::span<const uint32_t> luma_bins, float target_fraction, double abs_max_delta_stops,
                                 bool enable_logs);
};

// Write every value to the log.
void DumpAeStats(const ParsedSpatialStats& stats);
void DumpAeStats(const ParsedRgbyHistogram& histogram);

}  // namespace rezaz
