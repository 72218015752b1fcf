// "LscStatsTuning": the statistics from which the dynamic shading correction works, on a grid of 64 x 48 cells around
// the image's centre.
#pragma once

#include <cstdint>

#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_block.h"
#include "rezaz_iq/z3_shared/protos/common.pb.h"

namespace rezaz {

class LscStatsConfigValue;

struct LscStatsFrameInputs {
  zeruzeve::BayerPattern bayer_pattern = zeruzeve::RGGB;
  uint16_t sensor_width = 0;
  uint16_t sensor_height = 0;
};

// The luma weights stay as they are unless the tuning has all four.
Status TranslateLscStats(const TuningBlock& block, const LscStatsFrameInputs& inputs, LscStatsConfigValue* out);

}  // namespace rezaz
