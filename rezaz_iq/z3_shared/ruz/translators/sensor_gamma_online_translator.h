// "SensorGammaTuning": the curve that undoes the sensor's companding, for the raw pre-processor and for the
// linearization block of the statistics engine. A tuning without a curve is logged and counts as linear.
#pragma once

#include <array>
#include <cstdint>

#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_block.h"
#include "rezaz_iq/z3_shared/protos/common.pb.h"

namespace rezaz {

class LinearizationConfigValue;

// The tables have 128 points at 14 bits, and then the step to the last point. Two entries a register.
struct IppSensorGammaRegisters {
  uint32_t sensor_gamma_bypass = 0;
  std::array<uint16_t, 129> sensor_gamma_r_gamma_tbl{};
};

struct IppSensorGammaFixedRegisters {
  uint32_t sensor_gamma_pedestal = 0;
  uint32_t sensor_gamma_pedestal_en = 0;
  std::array<uint16_t, 129> sensor_gamma_x_pnts_tbl{};
};

// As it lies in the engine: 129 points at 15 bits, each for the four channels.
struct LinearizationLut {
  std::array<std::array<uint16_t, 4>, 129> entries{};
  std::array<uint16_t, 4> padding{};

  friend bool operator==(const LinearizationLut&, const LinearizationLut&) = default;
};
static_assert(sizeof(LinearizationLut) == 1040);

// The table of a block that is off stays as it is.
Status TranslateSensorGammaPro(const TuningBlock& block, IppSensorGammaRegisters* out, bool apply_tuning);
Status GetDefaultSensorGammaPro(IppSensorGammaFixedRegisters* fixed);

Status TranslateSensorGamma(const TuningBlock& block, zeruzeve::BayerPattern bayer_pattern,
                            LinearizationConfigValue* out, LinearizationLut* lut, bool apply_tuning);

}  // namespace rezaz
