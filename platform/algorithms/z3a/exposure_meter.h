// Says how bright a frame came out, from its exposure grid and its histogram.
#pragma once

#include <cstdint>
#include <limits>
#include <optional>

#include "platform/algorithms/z3a/parsed_inputs.h"

namespace rezaz::z3a {

// The mean levels, of 15 bits, of a well-exposed frame: at least the first, and where its white parts allow it the
// 18 % grey of a photographer's card.
inline constexpr double kTargetLevel = 4000;
inline constexpr double kGreyLevel = 6000;

// The hardware does not sum what lies below its dark threshold. In a dim scene that would be the noisy lower half of
// every colour, and of the weaker ones more: the mean would be too high, and grey no longer grey. So nothing is dark.
inline constexpr int16_t kDarkThreshold = std::numeric_limits<int16_t>::min();

struct MeterReading {
  double mean_level = 0;  // at least 1

  // By how many stops the frame should have been brighter. The longer its exposure was, the less: so there is one
  // exposure only that suits a scene, whatever it saturates, and a loop that follows this settles there from any other.
  double shortfall = 0;
};

struct MeterSettings {
  RectF shown;              // what the picture shows, in sensor-output pixels; without an area, all
  double compensation = 0;  // stops, by which it is to be brighter than usual
};

// Only what the picture shows counts, and of that a head four times as much. Where a region was touched, that alone
// counts, and is to become middle grey. Nothing when no pixel was counted.
std::optional<MeterReading> ReadMeter(const AeAlgoInput& input, const MeterSettings& settings);

}  // namespace rezaz::z3a
