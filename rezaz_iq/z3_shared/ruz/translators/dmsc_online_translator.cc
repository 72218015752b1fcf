#include "rezaz_iq/z3_shared/ruz/translators/dmsc_online_translator.h"

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz_iq/z3_shared/ruz/protos/dmsc_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/bayer_pattern_util.h"
#include "rezaz_iq/z3_shared/ruz/translators/built_in_tunings.h"
#include "rezaz_iq/z3_shared/ruz/translators/register_words.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_util.h"

namespace rezaz {
namespace {

using zeruzeve::brackenfold::DmscTuning;
using Param = zeruzeve::brackenfold::DmscDynamicParam;
using Words = DmscRegisters;

// A fraction of the tuning, and the field that holds it × full_scale.
struct ScaledField {
  float (Param::*fraction)() const;
  int32_t full_scale;
  uint32_t Words::* word;
  int offset;
};

constexpr ScaledField kScaledFields[] = {
    {&Param::hpf_power, 31, &Words::dmsc_hpf_power, 0},
    {&Param::gradient_weight, 127, &Words::dmsc_dir_detect, 0},
    {&Param::mono_weight, 127, &Words::dmsc_dir_detect, 8},
    {&Param::diagonal_weight, 127, &Words::dmsc_dir_detect, 16},
    {&Param::merge_dir_contrast_threshold, 256, &Words::dmsc_merge_dir, 0},
    {&Param::desat_strength, 127, &Words::dmsc_alias_detect_norm, 0},
    {&Param::alias_detect_threshold, 4095, &Words::dmsc_alias_detect_norm, 16},
    {&Param::desat_limit, 16, &Words::dmsc_desat_limit, 0},
    {&Param::extract_sat_power, 255, &Words::dmsc_extract_sat, 0},
    {&Param::green_detect_power, 255, &Words::dmsc_green_detect, 0},
    {&Param::extract_grid_hv, 255, &Words::dmsc_extract_dir_grid, 0},
    {&Param::extract_grid_hv_protect, 255, &Words::dmsc_extract_dir_grid, 8},
    {&Param::extract_dir_hv, 255, &Words::dmsc_extract_dir_grid, 16},
    {&Param::extract_dir_hv_threshold, 4095, &Words::dmsc_extract_dir_hv_thr, 0},
    {&Param::add_colors_saturation_power, 255, &Words::dmsc_add_colors, 0},
    {&Param::clean_f_gain_t_lh_pos, 1023, &Words::dmsc_clean_f_gain_t_lh, 0},
    {&Param::clean_f_gain_t_lh_neg, 1023, &Words::dmsc_clean_f_gain_t_lh, 16},
    {&Param::clean_f_gain_t_hl_pos, 1023, &Words::dmsc_clean_f_gain_t_hl, 0},
    {&Param::clean_f_gain_t_hl_neg, 1023, &Words::dmsc_clean_f_gain_t_hl, 16},
    {&Param::clean_f_gain_t_hh_pos, 1023, &Words::dmsc_clean_f_gain_t_hh, 0},
    {&Param::clean_f_gain_t_hh_neg, 1023, &Words::dmsc_clean_f_gain_t_hh, 16},
    {&Param::clean_f_gain_e_lh_pos, 1023, &Words::dmsc_clean_f_gain_e_lh, 0},
    {&Param::clean_f_gain_e_lh_neg, 1023, &Words::dmsc_clean_f_gain_e_lh, 16},
    {&Param::clean_f_gain_e_hl_pos, 1023, &Words::dmsc_clean_f_gain_e_hl, 0},
    {&Param::clean_f_gain_e_hl_neg, 1023, &Words::dmsc_clean_f_gain_e_hl, 16},
    {&Param::clean_f_gain_e_hh_pos, 1023, &Words::dmsc_clean_f_gain_e_hh, 0},
    {&Param::clean_f_gain_e_hh_neg, 1023, &Words::dmsc_clean_f_gain_e_hh, 16},
    {&Param::clean_f_thr_lh_pos, 4095, &Words::dmsc_clean_f_thr_lh, 0},
    {&Param::clean_f_thr_lh_neg, 4095, &Words::dmsc_clean_f_thr_lh, 16},
    {&Param::clean_f_thr_hl_pos, 4095, &Words::dmsc_clean_f_thr_hl, 0},
    {&Param::clean_f_thr_hl_neg, 4095, &Words::dmsc_clean_f_thr_hl, 16},
    {&Param::clean_f_thr_hh_pos, 4095, &Words::dmsc_clean_f_thr_hh, 0},
    {&Param::clean_f_thr_hh_neg, 4095, &Words::dmsc_clean_f_thr_hh, 16},
    {&Param::edge_desat_fsharp_gain_p, 1023, &Words::dmsc_edge_desat_fsharp_gain, 0},
    {&Param::edge_desat_fsharp_gain_m, 1023, &Words::dmsc_edge_desat_fsharp_gain, 16},
    {&Param::edge_desat_fsharp_thres_p, 4095, &Words::dmsc_edge_desat_fsharp_thres, 0},
    {&Param::edge_desat_fsharp_thres_m, 4095, &Words::dmsc_edge_desat_fsharp_thres, 16},
    {&Param::edge_desat_ozsharp_gain_p, 1023, &Words::dmsc_edge_desat_ozsharp_gain, 0},
    {&Param::edge_desat_ozsharp_gain_m, 1023, &Words::dmsc_edge_desat_ozsharp_gain, 16},
    {&Param::edge_desat_ozsharp_thres_p, 4095, &Words::dmsc_edge_desat_ozsharp_thres, 0},
    {&Param::edge_desat_ozsharp_thres_m, 4095, &Words::dmsc_edge_desat_ozsharp_thres, 16},
    {&Param::edge_desat_limit_p, 4096, &Words::dmsc_edge_desat_limit, 0},
    {&Param::edge_desat_limit_m, 4096, &Words::dmsc_edge_desat_limit, 16},
    {&Param::clean_f_gain_grid_dir, 1023, &Words::dmsc_clean_f_grid_dir, 0},
    {&Param::edge_desat_red_preserve_gain, 1023, &Words::dmsc_edge_desat_red_preserve_gain, 0},
};

// All others are 0.
constexpr DmscConfigRegisters kConfigRegisters = {
    .dmsc_base_config = 0x36a,
    .dmsc_pre_demosaicing_2 = 0x00200320,
    .dmsc_pre_demosaicing_3 = 0x280,
    .dmsc_ignore_rb = 0x00115400,
    .dmsc_ignore_rb_1 = 0x00280008,
    .dmsc_dir_detect_hv_linear = 0x1eef0008,
    .dmsc_contrast_minimum = 0x100,
    .dmsc_extract_colors_config = 0x7f,
    .dmsc_green_hue = 0x00d500b4,
    .dmsc_green_sat = 0x0dac0046,
    .dmsc_post_process_config = 0xfff,
    .dmsc_dir_detect_selection = 0x508,
    .dmsc_add_colors_green = 0x000600a0,
    .dmsc_false_colors = 0x120,
    .dmsc_sharpening_config = 0x3,
    .dmsc_clean_fsharp_en = 0x1,
    .dmsc_clean_f_post_gain = 0x01000100,
    .dmsc_clean_f_limit = 0x0fff0fff,
    .dmsc_clean_f_limit_grid_dir = 0xfff,
    .dmsc_near_edge_desat_en = 0x1,
    .dmsc_edge_desat_red_preserve_en = 0x1,
    .dmsc_edge_desat_red_preserve_limit = 0x800,
};

}  // namespace

Status TranslateDmsc(const TuningBlock& block, const DmscFrameInputs& inputs, DmscRegisters* out) {
  PerfTrace trace(kTranslatorTraceLevel, "TranslateDmsc");
  ASSIGN_OR_RETURN(const auto* tuning, GetTuning<DmscTuning>(block, kRegionThenStatic));
  *out = {
      .dmsc_bypass = !tuning->enable(),
      .dmsc_low_power_en = tuning->static_param().enable_low_power(),
      .dmsc_bw_input_en = inputs.sensor_type == zeruzeve::SENSOR_TYPE_MONO,
      .dmsc_dir_detect = Field(24, 4, 6),
      .dmsc_merge_dir = Field(16, 4, 8),
      .dmsc_extract_sat = Field(12, 4, 8),
      .dmsc_add_colors = Field(8, 8, 2),
      .dmsc_pixel_order = BayerPatternToPixelOrder(inputs.bayer_pattern),
      .dmsc_image_width = Field(0, 15, inputs.bayer_width),
  };
  for (const ScaledField& field : kScaledFields) {
    out->*field.word |= Quantize((tuning->dynamic_param().*field.fraction)(), field.full_scale) << field.offset;
  }
  return OkStatus();
}

Status GetDefaultDmsc(DmscRegisters* out, DmscConfigRegisters* config) {
  PerfTrace trace(kTranslatorTraceLevel, "GetDefaultDmsc");
  *out = TranslatedOnce<DmscRegisters>([](DmscRegisters* record) {
    return TranslateDmsc(*MakeTuningBlock(MakeDefaultDmscTuning()), {.bayer_width = 4032}, record);
  });
  *config = kConfigRegisters;
  return OkStatus();
}

}  // namespace rezaz
