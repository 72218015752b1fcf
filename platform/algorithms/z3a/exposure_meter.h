// Says how bright a frame came out, from its exposure grid.
#pragma once

#include <cstdint>
#include <limits>
#include <optional>

#include "platform/algorithms/z3a/parsed_inputs.h"

namespace rezaz::z3a {

// The mean level, of 15 bits, that a well-exposed frame has at least.
inline constexpr double kTargetLevel = 4000;

// The hardware does not sum what lies below its dark threshold. In a dim scene that would be the noisy lower half of
// every colour, and of the weaker ones more: the mean would be too high, and grey no longer grey. So nothing is dark.
inline constexpr int16_t kDarkThreshold = std::numeric_limits<int16_t>::min();

// With the most, the mean is the 18 % grey of a photographer's card.
inline constexpr int kMostHeadroomSteps = 31;
inline constexpr double kHeadroomStep = 0.6 / 32;  // stops

struct MeterReading {
  double mean_level = 0;  // at least 1

  // The share of the pixels that would be saturated at the target level. Unlike the share that is saturated now, it
  // does not change with the exposure, so a correction that follows from it cannot make the loop swing.
  double highlight_share = 0;

  // By how much the frame could be brighter than the target level before its white parts were washed out, up to
  // kMostHeadroomSteps.
  int headroom_steps = 0;
};

struct MeterSettings {
  RectF shown;  // what the picture shows, in sensor-output pixels; without an area, all

  // Of the frame before. They stay as long as they may, and where the frame is too bright to tell.
  int headroom_steps = 0;

  // How many times full scale a saturated pixel counts. Above 1 it holds for red and blue alone: green is saturated
  // first, and a plain wall, whose greens are all so at once, would make the loop swing.
  double saturated_level = 1;
};

// Only what the picture shows counts, and of that a head four times as much. Where a region was touched, that alone
// counts, and is to become middle grey. Nothing when no pixel was counted.
std::optional<MeterReading> ReadMeter(const AeAlgoInput& input, const MeterSettings& settings);

}  // namespace rezaz::z3a
