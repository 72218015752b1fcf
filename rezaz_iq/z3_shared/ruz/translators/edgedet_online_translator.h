// "EdgedetTuning": the image pipe's edge detector.
#pragma once

#include <cstdint>

#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_block.h"

namespace rezaz {

struct EdgedetRegisters {
  uint32_t edgedet_bypass = 0;
  uint32_t edgedet_low_power_en = 0;
};

struct EdgedetMagnitudeRegisters {
  uint32_t edgedet_magnitude_control = 0;
};

Status TranslateEdgedet(const TuningBlock& block, EdgedetRegisters* out);
Status GetDefaultEdgedet(EdgedetRegisters* out, EdgedetMagnitudeRegisters* magnitude);

}  // namespace rezaz
