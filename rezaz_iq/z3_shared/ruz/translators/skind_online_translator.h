// "SkindTuning": the image pipe's detectors of skin, sky and grass, each a soft-edged box in hue, saturation and value.
#pragma once

#include <array>
#include <cstdint>

#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_block.h"

namespace rezaz {

struct SkindRegisters {
  struct ColorClass {
    uint32_t skind_hue_range = 0;
    uint32_t skind_sat_range = 0;
    uint32_t skind_val_range = 0;
    uint32_t skind_shift = 0;
  };

  uint32_t skind_bypass = 0;
  uint32_t skind_low_power_en = 0;
  uint32_t skind_control_config = 0;
  std::array<ColorClass, 5> classes{};  // skin, second skin, sky, grass, extra
};

// For the register skind_filter, where they begin at the bits 0, 4, 8, 16 and 20.
struct SkindFilterTaps {
  std::array<uint16_t, 5> taps{};
};

Status TranslateSkind(const TuningBlock& block, SkindRegisters* out);
Status GetDefaultSkind(SkindRegisters* out, SkindFilterTaps* taps);

}  // namespace rezaz
