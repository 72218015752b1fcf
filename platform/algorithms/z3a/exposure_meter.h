// Says how bright a frame came out, from its exposure grid and its histogram.
#pragma once

#include <cstdint>
#include <limits>
#include <optional>

#include "platform/algorithms/z3a/parsed_inputs.h"

namespace rezaz::z3a {

// The mean level, of 15 bits, to which the light of scenes is compared.
inline constexpr double kTargetLevel = 4000;

// The hardware does not sum what lies below its dark threshold. In a dim scene that would be the noisy lower half of
// every colour, and of the weaker ones more: the mean would be too high, and grey no longer grey. So nothing is dark.
inline constexpr int16_t kDarkThreshold = std::numeric_limits<int16_t>::min();

struct MeterReading {
  double mean_level = 0;  // at least 1
  double contrast = 0;    // of the picture: its root mean square level by its mean, at least 1

  // By how many stops the frame should have been brighter, whatever compensation is asked for. The meter asks how the
  // picture would look with other exposures, so it hardly matters which one the frame had: all want the same.
  //
  // Only washed-out parts do not show how bright they are. So a frame that should have been darker knows no more than
  // that the shortfall is between these. But whether it should have been, it sees in itself: more exposure makes the
  // mean brighter and more of the picture white, never less. So one exposure alone suits a scene, and whoever goes
  // where the frames point ends there, from wherever they come.
  double least_shortfall = 0;
  double most_shortfall = 0;
};

// Only what `shown` holds counts, in sensor-output pixels, or all if that is empty; and of it a head four times as
// much. Where a region was touched, that alone counts, and is to become middle grey. Nothing when no pixel was counted.
std::optional<MeterReading> ReadMeter(const AeAlgoInput& input, const RectF& shown);

}  // namespace rezaz::z3a
