// "BlcTuning": the black level, and the gain that restores the full range behind it, for the raw pre-processor and for
// the statistics engine. The frame's digital gain is part of that gain.
#pragma once

#include <array>
#include <cstdint>

#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_block.h"
#include "rezaz_iq/z3_shared/protos/common.pb.h"

namespace rezaz {

class BlcConfigValue;
class DgConfigValue;

struct BlcInputs {
  zeruzeve::BayerPattern bayer_pattern = zeruzeve::RGGB;
  zeruzeve::SensorType sensor_type = zeruzeve::SENSOR_TYPE_BAYER;
  int32_t sensor_bit_depth = 0;
  float digital_gain = 1;
};

// Entry s of a table is for row s / 4 and column s % 4 of a period of 4 x 4 pixels. Two entries a register.
struct IppBlcRegisters {
  uint32_t blc_bypass = 0;
  uint32_t blc_config = 0;
  uint32_t blc_periodic_gain_shift = 0;
  std::array<uint16_t, 16> blc_periodic_offsets_before_gain{};  // at 14 bits, negated; 15-bit two's complement
  std::array<uint16_t, 16> blc_periodic_gains{};                // with 14 - shift fractional bits
};

// A total gain above 32 is logged and limited. Offsets that leave no range are refused.
Status TranslateBlc(const TuningBlock& block, const BlcInputs& inputs, IppBlcRegisters* out);

// A black level of 64 at 10 bits.
Status GetDefaultBlc(IppBlcRegisters* out);

// The statistics engine subtracts in one block and multiplies in the next.
Status TranslateBlc(const TuningBlock& block, const BlcInputs& inputs, BlcConfigValue* out);
Status TranslateBlc(const TuningBlock& block, const BlcInputs& inputs, DgConfigValue* out);

// The levels of the 2 x 2 cell in raster order, in the sensor's codes. Without such a tuning: 64, and an error log.
std::array<float, 4> GetBlcBlackLevel(const TuningBlock& block, zeruzeve::BayerPattern bayer_pattern);

}  // namespace rezaz
