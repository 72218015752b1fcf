// "RgbYuvConversionTuning": the conversion from RGB to YUV, for the image pipe and for the statistics engine. The
// default is full-range BT.601.
#pragma once

#include <array>
#include <cstdint>

#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_block.h"

namespace rezaz {

class CscConfigValue;

struct CscFrameInputs {
  int32_t rgb2yuv_input_bit_depth = 0;
  int32_t rgb2yuv_output_bit_depth = 0;  // dithered if below the input's; never above
  uint32_t yuv_format = 0;               // 0: U first; 1: V first
};

struct CscRegisters {
  uint32_t m_rgb2yuv420_bypass = 0;
  std::array<uint32_t, 9> m_rgb2yuv420_coeff{};   // R to Y, U and V, then G, then B; × 16384, 15-bit two's complement
  std::array<uint32_t, 3> m_rgb2yuv420_offset{};  // Y, U, V; × 16384, 16-bit two's complement
  uint32_t m_rgb2yuv420_uv_order = 0;
  uint32_t m_rgb2yuv420_dither_bypass = 0;
  uint32_t m_rgb2yuv420_dither_unbiased_dither_en = 0;
};

struct CscLimitRegisters {
  std::array<uint32_t, 6> m_rgb2yuv420_limits{};  // lower and upper, of Y, U and V
  uint32_t m_rgb2yuv420_lshift = 0;
  uint32_t m_rgb2yuv420_uv_coeff = 0;
  uint32_t m_rgb2yuv420_ver_sampling_position = 0;
};

Status TranslateCsc(const TuningBlock& block, const CscFrameInputs& inputs, CscRegisters* out);
Status GetDefaultCsc(CscRegisters* out, CscLimitRegisters* limits);

// The tuning gives the enable and the matrix; the defaults also the offsets and the horizontal chroma kernel.
Status TranslateCsc(const TuningBlock& block, CscConfigValue* out);
Status GetDefaultCsc(CscConfigValue* out);

}  // namespace rezaz
