/*
 * Turns ranging results into a verdict on whether the lens is covered, and turns that verdict into
 * a cap on the torch level. Both result formats are first reduced to one confidence and distance
 * for each zone, so that Classify can judge them alike. CalculateFlashlightLevel then takes the
 * lower of the current limits that apply, converts it to a level and never returns more than was
 * requested.
 */
#include "rezaz/core/device_manager/flashlight_level_calculation.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "rezaz/api/properties/three_a_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/tof/tof_controller.h"

namespace rezaz {
namespace {

// Both bounds are inclusive and are compared after rounding: 15.4 becomes 15 and counts as
// covered, 15.5 becomes 16 and does not.
constexpr float kMinCoveredDistance = 1;
constexpr float kMaxCoveredDistance = 15;

struct ZoneReading {
  float confidence = 0;
  float distance = 0;
};

// The share of the signal in all the light received: 30 against 10 ambient gives 0.75. The floor
// of 1 prevents a division by zero and keeps weak echoes weak: 0.2 with no ambient light gives
// 0.2, not 1.
float GetConfidence(float signal_rate, float ambient_rate) {
  return signal_rate / std::max(1.0f, signal_rate + ambient_rate);
}

// Keeps the most confident target of each zone. A zone without one stays at confidence 0 and so
// has no weight in the average.
std::vector<ZoneReading> ReadZones(const RangingResults::MultiTarget& results) {
  std::vector<ZoneReading> readings(results.zones.size());
  for (size_t index = 0; index < readings.size(); ++index) {
    const auto& zone = results.zones[index];
    const size_t first = index * results.targets_per_zone;
    // Each zone owns targets_per_zone slots in the flat list. With 4 slots, zone 2 starts at 8,
    // and a count of 3 ends it at 11; the two limits keep it out of the next zone's slots and
    // inside the list.
    const size_t end = std::min(first + std::min(zone.target_count, results.targets_per_zone), results.targets.size());
    for (size_t target = first; target < end; ++target) {
      const float confidence = GetConfidence(results.targets[target].signal_rate, zone.ambient_rate);
      if (confidence > readings[index].confidence) readings[index] = {confidence, results.targets[target].distance};
    }
  }
  return readings;
}

std::vector<ZoneReading> ReadZones(const RangingResults::SingleTarget& results) {
  std::vector<ZoneReading> readings;
  for (const auto& zone : results.zones) {
    readings.push_back({GetConfidence(zone.signal_rate, zone.ambient_rate), static_cast<float>(zone.distance)});
  }
  return readings;
}

// Averages the distances by confidence: 0.75 at 10 and 0.25 at 30 give 15, which is covered.
LensCoveredState Classify(const std::vector<ZoneReading>& readings) {
  float confidence = 0, weighted_distance = 0;
  for (const ZoneReading& reading : readings) {
    confidence += reading.confidence;
    weighted_distance += reading.confidence * reading.distance;
  }
  // The test for empty comes first, and a sum near zero must not reach the division below.
  if (readings.empty() || confidence / readings.size() <= FLT_EPSILON) return LensCoveredState::kLensNotCovered;
  const float distance = std::round(weighted_distance / confidence);
  return distance >= kMinCoveredDistance && distance <= kMaxCoveredDistance ? LensCoveredState::kLensCovered
                                                                            : LensCoveredState::kLensNotCovered;
}

}  // namespace

std::string_view LensCoveredStateToString(LensCoveredState state) {
  if (state == LensCoveredState::kLensNotCovered) return "LensNotCovered";
  return state == LensCoveredState::kLensCovered ? "LensCovered" : "Unknown";
}

LensCoveredState ClassifyLensCoveredState(const RangingResults* results) {
  if (results == nullptr) return LensCoveredState::kUnknown;
  // A valid multi-target result decides alone: with no zones it is unknown, and the single-target
  // one is not tried.
  if (results->multi_target.valid) {
    return results->multi_target.zones.empty() ? LensCoveredState::kUnknown
                                               : Classify(ReadZones(results->multi_target));
  }
  return results->single_target.valid ? Classify(ReadZones(results->single_target)) : LensCoveredState::kUnknown;
}

StatusOr<uint32_t> CalculateFlashlightLevel(const rezaz_api::FlashDeviceSpec& spec, uint32_t requested_level,
                                            std::optional<LensCoveredState> lens_covered_state) {
  const bool is_covered = lens_covered_state.has_value() && lens_covered_state != LensCoveredState::kLensNotCovered;
  const std::optional<float> max_current = kMaxTorchCurrent.Find();
  if (!is_covered && !max_current) return requested_level;

  // Infinity lets the minimum below work when only the covered limit applies. With limits of 150
  // and 60, a covered lens gets 60; if that converts to level 3, a request for 5 gives 3 and a
  // request for 2 stays 2.
  float limit = max_current.value_or(INFINITY);
  if (is_covered) limit = std::min(limit, spec.covered_lens_torch_current_limit);
  ASSIGN_OR_RETURN(const uint32_t level_limit, spec.FlashLevelFromTorchCurrent(limit));
  return std::min(level_limit, requested_level);
}

}  // namespace rezaz
