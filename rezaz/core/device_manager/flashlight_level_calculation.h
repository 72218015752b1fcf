// Limits the torch while the lens may be covered, where its heat could hurt a finger or a table.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "rezaz/api/sensor/flash_device_spec.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

struct RangingResults;

enum class LensCoveredState : uint32_t { kLensNotCovered = 0, kLensCovered = 1, kUnknown = 2 };
std::string_view LensCoveredStateToString(LensCoveredState state);

// Covered when the ranging sensor is confident of a target right before it. Null is unknown.
LensCoveredState ClassifyLensCoveredState(const RangingResults* results);

// The level to use when `requested_level` is asked for. An unknown state counts as covered, an absent one does not.
StatusOr<uint32_t> CalculateFlashlightLevel(const rezaz_api::FlashDeviceSpec& spec, uint32_t requested_level,
                                            std::optional<LensCoveredState> lens_covered_state);

}  // namespace rezaz
