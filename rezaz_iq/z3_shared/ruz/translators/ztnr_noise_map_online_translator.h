// "ZtnrTuning" for the noise map of the align block: the sensor's noise, carried through the frame's white balance,
// colour matrix, tone curves and shading correction.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_block.h"
#include "rezaz_iq/z3_shared/ruz/translators/color_inputs.h"

namespace zeruzeve {
class LscTables;
}  // namespace zeruzeve

namespace rezaz {

inline constexpr int kZtnrNoiseLutSize = 256;
inline constexpr int kZtnrShadingWidth = 17;
inline constexpr int kZtnrShadingHeight = 13;

// All are needed.
struct ZtnrNmapFrameInputs {
  std::optional<ColorMatrixArray> ccm;
  std::shared_ptr<const TuningBlock> gamma;               // "GammaTuning"
  std::shared_ptr<const zeruzeve::LscTables> lsc_tables;  // 33 x 25 or 17 x 13, over the whole Bayer image
  std::optional<WhiteBalanceGainArray> wb;
  std::shared_ptr<const TuningBlock> rgb2yuv;  // "RgbYuvConversionTuning"
  std::vector<float> gtm_gain;                 // at least kZtnrNoiseLutSize gains of the global tone mapping
  Rect pre_scaler_crop;                        // in the Bayer image
  Size pre_scaler_output_size;
  Size gp_input_resolution;             // of the Bayer image
  std::array<double, 2> noise_model{};  // slope and offset
};

// Every array holds words for a data register.
struct ZtnrNoiseMapRegisters {
  using ShadingGains = std::array<uint32_t, kZtnrShadingWidth * kZtnrShadingHeight>;  // × 4096, over the crop

  uint32_t msa_nm_bypass = 0;
  uint32_t msa_nm_target_level = 0;
  uint32_t msa_nm_lsc_scale = 0;
  uint32_t msa_nm_lsc_offset = 0;
  uint32_t msa_nm_wb_gains = 0;
  uint32_t msa_nm_color_coef_r = 0;
  uint32_t msa_nm_color_coef_g = 0;
  uint32_t msa_nm_color_coef_b = 0;
  uint32_t msa_nm_total_coef_r = 0;
  uint32_t msa_nm_total_coef_g = 0;
  uint32_t msa_nm_total_coef_b = 0;
  uint32_t msa_nm_noise_scale = 0;
  uint32_t msa_nm_slope_int = 0;
  uint32_t msa_nm_slope_downshift = 0;
  uint32_t msa_nm_offset_int = 0;
  uint32_t msa_nm_offset_downshift = 0;
  std::array<uint32_t, kZtnrNoiseLutSize> msa_nm_noise_lut_sram_data{};  // squared gain; from bit 16 the inverse tone
  ShadingGains msa_nm_lsc_gain_sram_data_r{};
  ShadingGains msa_nm_lsc_gain_sram_data_g{};
  ShadingGains msa_nm_lsc_gain_sram_data_b{};
};
static_assert(sizeof(ZtnrNoiseMapRegisters) == 935 * sizeof(uint32_t));

struct ZtnrNoiseMapFixedRegisters {
  uint32_t msa_nm_lsc_size = 0;
  uint32_t msa_nm_lsc_stride = 0;
};

Status TranslateZtnr(const TuningBlock& block, const ZtnrNmapFrameInputs& inputs, ZtnrNoiseMapRegisters* out);
Status GetDefaultZtnr(ZtnrNoiseMapRegisters* out, ZtnrNoiseMapFixedRegisters* fixed);

}  // namespace rezaz
