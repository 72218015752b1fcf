// The noise of a sensor at the gains of one frame, from its tuning.
#pragma once

#include <array>

#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_block.h"

namespace rezaz {

struct NoiseModelGains {
  double sensor_analog_gain = 1;
  double sensor_digital_gain = 1;
  double isp_digital_gain = 1;
};

// For each Bayer channel, variance = slope x signal + intercept.
struct NoiseModelCoefficients {
  std::array<float, 4> slope{};
  std::array<float, 4> intercept{};
};

// InvalidArgument unless the block is an enabled zeruzeve::NoiseProfileTuning with values for all four channels.
StatusOr<NoiseModelCoefficients> ComputeNoiseModel(const TuningBlock& tuning_block, const NoiseModelGains& gains);

}  // namespace rezaz
