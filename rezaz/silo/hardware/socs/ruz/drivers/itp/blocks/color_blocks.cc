#include "rezaz/silo/hardware/socs/ruz/drivers/itp/blocks/color_blocks.h"

#include <array>
#include <cmath>

#include "rezaz/api/memory/image.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/blocks/block_translation.h"
#include "rezaz_iq/z3_shared/ruz/translators/gamma_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/ltm_gamma_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/prc_online_translator.h"

namespace rezaz {
namespace {

// These have no shadow.
constexpr RegisterDescriptor kLtmGridStart{"itp", "ltm_slcgrid_lut_start_add", 0x2448};
constexpr RegisterDescriptor kLtmGridPortA{"itp", "ltm_slcgrid_lut_wr_access", 0x244C};
constexpr RegisterDescriptor kLtmGridPortB{"itp", "ltm_slcgrid_lut_wr_access_setb", 0x2450};

constexpr int32_t kCcmOne = 2048;
constexpr std::array<int32_t, 9> kDefaultCcm = {3039, -907, -84, -345, 2840, -447, 94, -1375, 3329};

// A row that is meant to keep grey grey still does after the rounding.
std::array<int32_t, 9> QuantizeCcm(const std::array<float, 9>& matrix) {
  std::array<int32_t, 9> codes;
  for (size_t k = 0; k < codes.size(); ++k) codes[k] = SaturatingRound<int16_t>(matrix[k] * kCcmOne);
  for (size_t k = 0; k < codes.size(); k += 3) {
    if (!(std::abs(matrix[k] + matrix[k + 1] + matrix[k + 2] - 1) < 0.01f)) continue;
    const int32_t share = (kCcmOne - codes[k] - codes[k + 1] - codes[k + 2]) / 3;
    codes[k] += share;
    codes[k + 1] += share;
    codes[k + 2] = kCcmOne - codes[k] - codes[k + 1];
  }
  return codes;
}

}  // namespace

Status ConfigureLtm(const ItpBlockInputs& frame, bool use_set_b, IoEntryBuilder& io) {
  const Rect region{0, 0, frame.image.GetWidth(), frame.image.GetHeight()};
  ASSIGN_OR_RETURN(const auto* const defaults, GetSharedDefaults(GetDefaultLtm));
  LtmRegisters translated;
  const LtmRegisters* tuned = &defaults->tuned;
  RETURN_IF_ERROR(Tune<LtmOpaqueMetadata>(frame, region, [&](auto& block) {
    if (frame.tuning.tone_mapping == nullptr) return OkStatus();
    tuned = &translated;  // none keeps its default
    return Annotate(TranslateLtm(block, region, *frame.tuning.tone_mapping, &translated), "LtmBlock Translate error.");
  }));
  const LtmRegisters& r = *tuned;
  const LtmToneColorRegisters& f = defaults->fixed;
  if (frame.dump != nullptr) {
    LtmItpOutputMetadata output;
    output.registers = r;
    output.tone_color = f;
    output.uses_second_grid = use_set_b;
    frame.dump->tuning_records.push_back(MakeTuningRecord(std::move(output)));
  }

  BlockWriter w(io, kItpBlock, "ltm");
  w.At(0x2300, r.ltm_bypass, r.ltm_bypass_slice_affine_grid, r.ltm_bypass_sat_ctrl, f.ltm_lumacalc_lightness_weight,
       f.ltm_lumacalc_gray_weight, f.ltm_lumacalc_rgby_coeff_r, f.ltm_lumacalc_rgby_coeff_g,
       f.ltm_lumacalc_rgby_coeff_b, PackWords<2, 15>(r.ltm_gmap_lut));
  w.At(0x24A4, r.ltm_trans_slope_frac_bit, r.ltm_trans_bias_bit_adjust, PackWords<2, 10>(f.ltm_trans_scale_lut));
  w.At(0x24D0, f.ltm_toneadj_use_output_luma, PackWords<2, 15>(f.ltm_toneadj_lut));
  w.At(0x25D8, f.ltm_crecon_input_luma_thres, PackWords<2, 15>(f.ltm_crecon_satctrl_lut),
       PackWords<2, 9>(f.ltm_crecon_luma_lut), PackWords<2, 9>(f.ltm_crecon_gain_lut));
  w.At(0x2420, r.ltm_slcgrid_start_x_pos, r.ltm_slcgrid_start_y_pos, r.ltm_slcgrid_grid_depth, r.ltm_slcgrid_grid_width,
       r.ltm_slcgrid_grid_height, r.ltm_slcgrid_grid_x_scale, r.ltm_slcgrid_grid_x_scale_half,
       r.ltm_slcgrid_grid_y_scale, r.ltm_slcgrid_grid_y_scale_half, uint32_t{use_set_b});

  io.SetBaseOffset(0).Write(kItpBlock, kLtmGridStart, 0);
  io.Write(kItpBlock, use_set_b ? kLtmGridPortB : kLtmGridPortA, r.ltm_slcgrid_lut);
  return OkStatus();
}

Status ConfigureLtmGamma(const ItpBlockInputs& frame, IoEntryBuilder& io) {
  ASSIGN_OR_RETURN(auto values, GetDefaults(GetDefaultLtmGamma, "LTM Gamma"));
  const auto ltm = frame.FindTuning(LtmOpaqueMetadata::kName);
  const auto gamma = frame.FindTuning(GammaOpaqueMetadata::kName);
  if (ltm != nullptr && gamma != nullptr) {
    RETURN_IF_ERROR(TranslateLtmGamma(*ltm, *gamma, &values.tuned)) << "Translate() for LTM Gamma failed";
  }
  AddDebugRecord<LtmGammaOpaqueMetadata>(frame);

  BlockWriter w(io, kItpBlock, "ltm_gamma");
  if (IsBypassed(values.tuned.ltm_gamma_bypass)) {
    w.At(0x2A00, values.tuned.ltm_gamma_bypass);
  } else {
    w.At(0x2A00, RecordWords(values.tuned), RecordWords(values.fixed));
  }
  return OkStatus();
}

Status ConfigureCcm(const ItpBlockInputs& frame, IoEntryBuilder& io) {
  constexpr uint32_t kNotBypassed = 0;
  const auto& transform = frame.tuning.color_matrix;
  std::array<int32_t, 3> offsets{};
  for (size_t k = 0; transform && k < offsets.size(); ++k) offsets[k] = SaturatingCast<int32_t>(transform->offsets[k]);
  BlockWriter(io, kItpBlock, "ccm")
      .At(0x2200, kNotBypassed, PackWords<1, 16>(transform ? QuantizeCcm(transform->matrix) : kDefaultCcm),
          PackWords<1, 15>(offsets));
  return OkStatus();
}

Status ConfigureGammaRgb(const ItpBlockInputs& frame, IoEntryBuilder& io, TonemapConfig& applied) {
  const TonemapConfig& requested = frame.settings.tonemap;
  applied = requested;
  ASSIGN_OR_RETURN(auto values, GetDefaults(GetDefaultGamma, "Gamma RGB"));
  RETURN_IF_ERROR(Tune<GammaOpaqueMetadata>(
      frame, {}, [&](auto& block) { return TranslateGamma(block, requested, &values.tuned, &applied.curve); },
      "Gamma RGB"));

  const GammaRgbRegisters& r = values.tuned;
  BlockWriter w(io, kItpBlock, "gamma_rgb");
  w.At(0x3000, r.gamma_rgb_bypass);
  if (r.gamma_rgb_bypass != 0) return OkStatus();
  w.At(0x3004, RecordWords(values.fixed));
  w.AroundGap(0x300C, PackWords<2>(r.gamma_rgb_r_gamma_tbl), 16, 0x3050).At(0x3094, r.gamma_rgb_r_delta_sign);
  w.AroundGap(0x30A0, PackWords<2>(r.gamma_rgb_g_gamma_tbl), 20, 0x3100).At(0x3134, r.gamma_rgb_g_delta_sign);
  w.At(0x3138, PackWords<2>(r.gamma_rgb_b_gamma_tbl), r.gamma_rgb_b_delta_sign);
  w.AroundGap(0x31C0, PackWords<2>(r.gamma_rgb_x_pnts_tbl), 12, 0x3200);
  return OkStatus();
}

Status ConfigurePrc(const ItpBlockInputs& frame, IoEntryBuilder& io) {
  const bool apply_tuning = frame.settings.tonemap.mode != TonemapMode::kContrastCurve;
  ASSIGN_OR_RETURN(auto values, GetDefaults(GetDefaultPrc));
  RETURN_IF_ERROR(Tune<PrcOpaqueMetadata>(
      frame, {}, [&](auto& block) { return TranslatePrc(block, &values.tuned, apply_tuning); }));

  const PrcRegisters& r = values.tuned;
  BlockWriter w(io, kItpBlock, "prc");
  w.At(0x3400, r.prc_bypass);
  w.At(0x3504, PackWords<8>(r.prc_b_ch1_low), PackWords<8>(r.prc_b_ch1_high), PackWords<8>(r.prc_b_ch2_low),
       PackWords<8>(r.prc_b_ch2_high), PackWords<8>(r.prc_b_ch3_low), PackWords<8>(r.prc_b_ch3_high));
  w.At(0x3408, PackWords<2>(r.prc_ch1_low), PackWords<2>(r.prc_ch1_high), PackWords<2>(r.prc_ch2_low),
       PackWords<2>(r.prc_ch2_high), PackWords<2>(r.prc_ch3_low));
  w.AroundGap(0x34D0, PackWords<2>(r.prc_ch3_high), 9, 0x3500);
  w.At(0x354C, PackWords<2>(r.prc_d_ch1), PackWords<2>(r.prc_d_ch2), PackWords<2>(r.prc_d_ch3));
  w.At(0x3404, values.fixed.prc_configuration);
  return OkStatus();
}

Status ConfigureRgbToYuv(const ItpBlockInputs& frame, IoEntryBuilder& io) {
  constexpr CscFrameInputs kInputs{.rgb2yuv_input_bit_depth = 14, .rgb2yuv_output_bit_depth = 10};
  ASSIGN_OR_RETURN(auto values, GetDefaults(GetDefaultCsc));
  RETURN_IF_ERROR(Tune<CscOpaqueMetadata>(frame, kInputs,
                                          [&](auto& block) { return TranslateCsc(block, kInputs, &values.tuned); }));

  const auto& [r, f] = values;
  BlockWriter w(io, kDnsBlock, "m_rgb2yuv420");
  w.At(0x2B00, r.m_rgb2yuv420_bypass);
  if (IsBypassed(r.m_rgb2yuv420_bypass)) return OkStatus();
  w.At(0x2B04, r.m_rgb2yuv420_coeff, f.m_rgb2yuv420_limits, f.m_rgb2yuv420_lshift, r.m_rgb2yuv420_offset,
       r.m_rgb2yuv420_uv_order, f.m_rgb2yuv420_uv_coeff, f.m_rgb2yuv420_ver_sampling_position,
       r.m_rgb2yuv420_dither_bypass, r.m_rgb2yuv420_dither_unbiased_dither_en);
  return OkStatus();
}

}  // namespace rezaz
