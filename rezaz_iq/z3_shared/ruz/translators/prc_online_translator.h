// "PrcTuning": the image pipe's correction of chosen colours, in 20 regions of hue, saturation and value (the channels
// 1, 2 and 3).
#pragma once

#include <array>
#include <cstdint>

#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_block.h"

namespace rezaz {

inline constexpr int kPrcRegions = 20;

struct PrcRegisters {
  using Table = std::array<uint16_t, kPrcRegions>;

  uint32_t prc_bypass = 0;

  // The regions' bounds. Two entries a register.
  Table prc_ch1_low{};
  Table prc_ch1_high{};
  Table prc_ch2_low{};
  Table prc_ch2_high{};
  Table prc_ch3_low{};
  Table prc_ch3_high{};

  // The widths of their soft edges, as exponents of two. Eight entries a register.
  Table prc_b_ch1_low{};
  Table prc_b_ch1_high{};
  Table prc_b_ch2_low{};
  Table prc_b_ch2_high{};
  Table prc_b_ch3_low{};
  Table prc_b_ch3_high{};

  // The corrections, in two's complement. Two entries a register.
  Table prc_d_ch1{};
  Table prc_d_ch2{};
  Table prc_d_ch3{};
};

struct PrcConfigRegisters {
  uint32_t prc_configuration = 0;
};

Status TranslatePrc(const TuningBlock& block, PrcRegisters* out, bool apply_tuning);

// Bypassed.
Status GetDefaultPrc(PrcRegisters* out, PrcConfigRegisters* config);

}  // namespace rezaz
