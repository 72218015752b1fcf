#include "rezaz/silo/hardware/socs/ruz/drivers/itp/blocks/detail_blocks.h"

#include <array>

#include "rezaz/api/memory/image.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/blocks/block_translation.h"
#include "rezaz_iq/z3_shared/isp_tuning_block.h"
#include "rezaz_iq/z3_shared/ruz/protos/rgb_yuv_conversion_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/bayer_pattern_util.h"
#include "rezaz_iq/z3_shared/ruz/translators/built_in_tunings.h"
#include "rezaz_iq/z3_shared/ruz/translators/edgedet_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/sharp_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/skind_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/snadd_online_translator.h"

namespace rezaz {
namespace {

// Every block below takes a Bayer image only.
StatusOr<zeruzeve::BayerPattern> GetBayerPattern(const ItpBlockInputs& frame) {
  const auto& arrangement = frame.image.GetSideband().color_filter_arrangement;
  if (!arrangement) return InvalidArgumentError("Input image does not specify its CFA");
  return ColorFilterArrangementToBayerPattern(*arrangement);
}

bool ReducesNoise(const ItpBlockInputs& frame) { return frame.settings.noise_reduction_mode != ProcessingMode::kOff; }
bool SharpensEdges(const ItpBlockInputs& frame) { return frame.settings.edge_mode != ProcessingMode::kOff; }

// The one that the conversion itself runs on.
std::shared_ptr<const TuningBlock> GetConversionTuning(const ItpBlockInputs& frame) {
  if (auto tuned = frame.FindTuning(CscOpaqueMetadata::kName)) return tuned;
  return MakeTuningBlock(MakeDefaultRgbYuvConversionTuning());
}

std::array<uint32_t, 5> PackStkMatrix(const std::array<int16_t, 9>& matrix) {
  std::array<uint32_t, 5> words = PackWords<2>(matrix);
  words.back() = Field(0, 11, matrix.back());
  return words;
}

void WriteStk(const StkRegisters& r, const StkConfigRegisters& f, BlockWriter w) {
  w.At(0x2C00, r.stk_bypass, f.stk_add_en, f.stk_tuning_param1);
  w.At(0x2C34, f.stk_tuning_param2, f.stk_tuning_param3);
  w.At(0x2C64, r.stk_multiscale_hcoring_l1_0, r.stk_multiscale_hcoring_l1_1, r.stk_multiscale_hcoring_l2_0,
       r.stk_multiscale_hcoring_l2_1);
  w.At(0x2C90, r.stk_output_param1, f.stk_output_config, r.stk_output_param2, r.stk_output_param3, r.stk_output_param4,
       r.stk_output_param5, r.stk_output_param6, r.stk_add_uvw, r.stk_hf_y_coring_th, f.stk_hf_u_coring_th,
       f.stk_hf_v_coring_th, f.stk_filters_config, f.stk_filtersweights_param0, f.stk_filterweights_param1,
       f.stk_filterweights_param2, f.stk_filterweights_param3);
  w.At(0x2CD0, r.stk_radial_gain, f.stk_radial_cfg, r.stk_radial_gain_shifter, r.stk_center_circle_squared,
       r.stk_x_image_size, r.stk_y_image_size, r.stk_xbin, r.stk_ybin, r.stk_cropx, r.stk_cropy, r.stk_prepostgamma);
  w.At(0x2DF4, f.stk_gain_config);
  w.At(0x2C0C, PackStkMatrix(r.stk_ccm_from_rgb), PackStkMatrix(r.stk_ccm_to_rgb));
  w.At(0x2CFC, PackWords<2>(r.stk_fgammatable), PackWords<2>(r.stk_igammatable));
  w.At(0x2C74, f.stk_v_nr_en, r.stk_vertfilterlength_dn, RecordWords(r.stk_v_dn), f.stk_v_guided_eps_0,
       f.stk_v_guided_eps_1);
  w.At(0x2F00, f.stk_iir_two_coef_en, f.stk_vert_filter_length);
  w.At(0x2F78, r.stk_vertfilterlength_up, RecordWords(r.stk_v_up));
  w.At(0x2C3C, f.stk_h_nr_en, RecordWords(r.stk_h_level2_dn), RecordWords(r.stk_h_level1_dn),
       RecordWords(r.stk_h_level0_dn));
  w.At(0x2F40, RecordWords(r.stk_h_level2_up), RecordWords(r.stk_h_level1_up), RecordWords(r.stk_h_level0_up));
  w.At(0x2DF8, PackWords<2>(f.stk_wluma_x_pnts_tbl), PackWords<2>(r.stk_wluma_y_pnts_tbl),
       PackWords<2>(f.stk_drc_gain_x_pnts_tbl), PackWords<2>(f.stk_drc_gain_y_pnts_tbl));
}

}  // namespace

Status ConfigureHqdns(const ItpBlockInputs& frame, IoEntryBuilder& io) {
  ASSIGN_OR_RETURN(const zeruzeve::BayerPattern pattern, GetBayerPattern(frame));
  const HqdnsFrameInputs inputs{.bayer_pattern = pattern,
                                .image_resolution = frame.image.GetSize(),
                                .digital_gain = frame.tuning.digital_gain,
                                .wb = frame.tuning.white_balance_gains.value_or(WhiteBalanceGainArray{1, 1, 1, 1}),
                                .apply_tuning = ReducesNoise(frame)};
  HqdnsRegisters r;
  HqdnsConfigRegisters f;
  RETURN_IF_ERROR(GetDefaultHqdnsB0(inputs.image_resolution, pattern, &r, &f));
  RETURN_IF_ERROR(
      Tune<HqdnsOpaqueMetadata>(frame, inputs, [&](auto& block) { return TranslateHqdnsB0(block, inputs, &r); }));

  BlockWriter w(io, kDnsBlock, "hqdns");
  w.At(0x2400, r.hqdns_bypass, r.hqdns_low_power_en, r.hqdns_controls, r.hqdns_support_sizes);
  w.At(0x2418, PackWords<2, 13>(r.hqdns_std_lut_g.x), PackWords<2, 12>(r.hqdns_std_lut_g.y),
       PackWords<2, 13>(r.hqdns_std_lut_g.slope), f.hqdns_std_lut_shift_g);
  w.At(0x244C, PackWords<2, 13>(r.hqdns_std_lut_rb.x), PackWords<2, 12>(r.hqdns_std_lut_rb.y),
       PackWords<2, 13>(r.hqdns_std_lut_rb.slope), f.hqdns_std_lut_shift_rb);
  w.At(0x2480, r.hqdns_std_factors, f.hqdns_radthrs_radial_config, f.hqdns_pattern_type, r.hqdns_lpf_green_config,
       r.hqdns_radthrs_thrs_green, f.hqdns_min_snr_green_config, r.hqdns_lpf_color_config, r.hqdns_radthrs_thrs_red,
       r.hqdns_radthrs_thrs_blue, f.hqdns_min_snr_rb_config, r.hqdns_return_noise_r, r.hqdns_return_noise_g,
       r.hqdns_return_noise_b, r.hqdns_radthrs_max_slope);
  w.At(0x24BC, r.hqdns_radthrs_slope_thresh);
  w.At(0x24C4, r.hqdns_binning, r.hqdns_biquad_factor_a_g_low, f.hqdns_biquad_factor_b_g_low,
       r.hqdns_biquad_factor_a_uv_low, f.hqdns_biquad_factor_b_uv_low, r.hqdns_biquad_factor_a_g_high,
       f.hqdns_biquad_factor_b_g_high, r.hqdns_biquad_factor_a_uv_high, f.hqdns_biquad_factor_b_uv_high,
       f.hqdns_radial_thresh_limit_g, f.hqdns_radial_thresh_limit_rb, r.hqdns_radial_center);
  w.At(0x24F4, f.hqdns_wwsharp_sum_coeff, f.hqdns_wwsharp_filter_coeff, f.hqdns_wwsharp_filter_coeff_1,
       f.hqdns_wwsharp_filter_coeff_3, f.hqdns_wwsharp_filter_coeff_4, f.hqdns_wwsharp_filter_coeff_5,
       f.hqdns_lc_sq_norm_shifter, f.hqdns_lc_limit_contrast);
  w.At(0x2524, r.hqdns_pixel_order);
  w.At(0x252C, r.hqdns_image_size, r.hqdns_slope_residual, r.hqdns_slope_residual_limit, f.hqdns_slope_residual_post,
       f.hqdns_slope_residual_post_limit);
  w.At(0x24C0, f.hqdns_radial);
  return OkStatus();
}

Status ConfigureStk(const ItpBlockInputs& frame, IoEntryBuilder& io) {
  const StkFrameInputs inputs{
      .sensor_resolution = frame.sensor_resolution,
      .sensor_crop = frame.sensor_crop,
      .rgb_yuv_conversion = GetConversionTuning(frame),
      .ccm = frame.tuning.color_matrix.value_or(rezaz_api::ColorCorrectionTransformParams()).matrix,
      .apply_tuning = ReducesNoise(frame)};
  StkRegisters r;
  StkConfigRegisters f;
  RETURN_IF_ERROR(GetDefaultStkB0(inputs, &r, &f));
  RETURN_IF_ERROR(
      Tune<StkOpaqueMetadata>(frame, inputs, [&](auto& block) { return TranslateStkB0(inputs, block, &r); }, "Stk"));
  WriteStk(r, f, {io, kItpBlock, "stk"});
  return OkStatus();
}

Status ConfigureNsmix(const ItpBlockInputs& frame, IoEntryBuilder& io) {
  const NsmixFrameInputs inputs{.sensor_width = static_cast<uint16_t>(frame.image.GetWidth()),
                                .sensor_height = static_cast<uint16_t>(frame.image.GetHeight()),
                                .apply_tuning = SharpensEdges(frame)};
  ASSIGN_OR_RETURN(auto values, GetDefaults(GetDefaultNsmixB0));
  RETURN_IF_ERROR(Tune<NsmixOpaqueMetadata>(
      frame, inputs, [&](auto& block) { return TranslateNsmixB0(block, inputs, &values.tuned); }));

  const auto& [r, f] = values;
  BlockWriter w(io, kItpBlock, "nsmix");
  w.At(0x3900, r.nsmix_bypass, r.nsmix_low_power_en);
  w.At(0x390C, f.nsmix_sharp_config_1_noise_config, f.nsmix_chroma_edge_detect_fsharp_rgb_power);
  w.At(0x391C, r.nsmix_medge_thresh_low, r.nsmix_medge_thresh_high, r.nsmix_fedge_thresh_low,
       r.nsmix_fedge_thresh_high);
  w.At(0x3934, r.nsmix_mtxtr_thresh_low, r.nsmix_mtxtr_thresh_high, r.nsmix_ftxtr_thresh_low,
       r.nsmix_ftxtr_thresh_high);
  w.At(0x3948, r.nsmix_medge_power, r.nsmix_fedge_power);
  w.At(0x3954, r.nsmix_mtxtr_power, r.nsmix_ftxtr_power);
  w.At(0x3960, f.nsmix_wmf_edge_limit_1, f.nsmix_wmf_edge_limit_2);
  w.At(0x396C, f.nsmix_wmf_txtr_limit_1, f.nsmix_wmf_txtr_limit_2, r.nsmix_limit_parameters, r.nsmix_limit_parameters_1,
       r.nsmix_edge_limit, r.nsmix_txtr_limit, r.nsmix_grass_txtr_lc_power, r.nsmix_fine_noise_power,
       r.nsmix_fine_noise_limit, r.nsmix_fine_noise_shape, r.nsmix_wide_noise_power, r.nsmix_wide_noise_shape,
       r.nsmix_wide_wide_noise_power, r.nsmix_wide_wide_noise_shape, f.nsmix_wluma_pedestal);
  w.At(0x39A8, r.nsmix_sharp_hf_detector, f.nsmix_noise_hf_detector, r.nsmix_sharp_and_noise_hf_detector,
       r.nsmix_sharp_mag_thresh, f.nsmix_noise_mag_thresh, r.nsmix_noise_mag_min,
       r.nsmix_sharp_and_noise_mag_slope_antihalo, r.nsmix_edge_antihalo, f.nsmix_sat, r.nsmix_sensor,
       f.nsmix_start_crop, f.nsmix_step, r.nsmix_radial_sharp, r.nsmix_radial_noise, f.nsmix_radial_sharp_and_noise,
       f.nsmix_edge_local_limit);
  w.At(0x3A00, f.nsmix_sharp_drc_gf_config, f.nsmix_drc_gain_powercurve, r.nsmix_gf_sharp_thresh_low,
       r.nsmix_gf_sharp_thresh_high, r.nsmix_gf_sharp_power, f.nsmix_gf_sharp_limit, f.nsmix_gf_sharp_limit_interp);
  w.At(0x3AA0, f.nsmix_strip);
  w.At(0x3908, f.nsmix_sharp_config);
  w.At(0x3A1C, f.nsmix_noise_gain_lut_x_pnts_tbl, r.nsmix_noise_gain_lut_y_pnts_tbl, f.nsmix_noise_gain_delta_sign);
  return OkStatus();
}

Status ConfigureSnadd(const ItpBlockInputs& frame, IoEntryBuilder& io) {
  static constexpr std::array<Rect, kSnaddFaces> kNoFaces{};
  ASSIGN_OR_RETURN(auto values, GetDefaults(GetDefaultSnadd));
  RETURN_IF_ERROR(Tune<SnaddOpaqueMetadata>(frame, {}, [&](auto& block) {
    return TranslateSnadd({kNoFaces, frame.sensor_resolution}, block, &values.tuned, SharpensEdges(frame));
  }));

  const auto& [r, f] = values;
  const auto upright_margins = PackWords<8>(f.snadd_face_margin_up);  // the same above and below a face
  BlockWriter w(io, kItpBlock, "snadd");
  w.At(0x3B00, r.snadd_bypass, r.snadd_low_power_en, f.snadd_rgb_sharp_adder_config, f.snadd_multiplier, f.snadd_offset,
       f.snadd_clamp, f.snadd_noise_power, f.snadd_noise_linear_gain_weight, f.snadd_content_dependent_config,
       r.snadd_content_for_skin, r.snadd_action_on_skin, r.snadd_action_on_skin_1,
       r.snadd_content_dependent_cont_config, Field(0, 6, r.snadd_skin_b_reduce_noise));
  w.At(0x3B38, r.snadd_content_for_sky, r.snadd_action_on_sky, r.snadd_content_for_grass, r.snadd_action_on_grass,
       f.snadd_content_for_extra, f.snadd_action_on_extra, f.snadd_thr_skinsky_shift, r.snadd_skin_face_brightness_gain,
       f.snadd_skin_b_face_brightness_gain);
  w.At(0x3B5C, PackWords<2, 14>(r.snadd_face_region_x1), PackWords<2, 14>(r.snadd_face_region_y1),
       PackWords<2, 14>(r.snadd_face_region_x2), PackWords<2, 14>(r.snadd_face_region_y2));
  w.At(0x3BAC, PackWords<8>(f.snadd_face_margin_left), PackWords<8>(f.snadd_face_margin_right), upright_margins,
       upright_margins);
  w.At(0x3BCC, PackWords<4, 7>(r.snadd_face_sharp_level), PackWords<4, 7>(r.snadd_face_noise_level),
       PackWords<4, 6>(r.snadd_face_brightness_level));
  w.At(0x3BF0, f.snadd_strip_params, f.snadd_radial_gain_params, f.snadd_weight_val_params);
  w.At(0x3BFC, PackWords<2, 14>(r.snadd_roi_region_x1), PackWords<2, 14>(r.snadd_roi_region_y1),
       PackWords<2, 14>(r.snadd_roi_region_x2), PackWords<2, 14>(r.snadd_roi_region_y2));
  w.At(0x3C4C, PackWords<1, 20>(r.snadd_invsxi), PackWords<1, 20>(r.snadd_invsyi));
  return OkStatus();
}

Status ConfigureDmsc(const ItpBlockInputs& frame, IoEntryBuilder& io) {
  ASSIGN_OR_RETURN(const zeruzeve::BayerPattern pattern, GetBayerPattern(frame));
  const DmscFrameInputs inputs{.bayer_pattern = pattern, .bayer_width = frame.image.GetWidth()};
  ASSIGN_OR_RETURN(auto values, GetDefaults(GetDefaultDmsc));
  // The defaults are those of one image; with another order the colours would be wrong.
  values.tuned.dmsc_pixel_order = BayerPatternToPixelOrder(pattern);
  values.tuned.dmsc_image_width = inputs.bayer_width;
  RETURN_IF_ERROR(Tune<DmscOpaqueMetadata>(frame, inputs,
                                           [&](auto& block) { return TranslateDmsc(block, inputs, &values.tuned); }));

  const auto& [r, f] = values;
  BlockWriter w(io, kItpBlock, "dmsc");
  w.At(0x2000, r.dmsc_bypass);
  if (IsBypassed(r.dmsc_bypass)) return OkStatus();
  w.At(0x2004, r.dmsc_low_power_en, r.dmsc_bw_input_en, f.dmsc_base_config);
  w.At(0x2014, f.dmsc_pre_demosaicing_1, f.dmsc_pre_demosaicing_2, f.dmsc_pre_demosaicing_3, r.dmsc_hpf_power,
       f.dmsc_ignore_rb, f.dmsc_ignore_rb_1, r.dmsc_dir_detect, f.dmsc_dir_detect_hv_linear, f.dmsc_contrast_minimum,
       r.dmsc_merge_dir, f.dmsc_extract_colors_config, r.dmsc_alias_detect_norm, r.dmsc_desat_limit,
       r.dmsc_extract_sat);
  w.At(0x204C, r.dmsc_green_detect, f.dmsc_green_hue, f.dmsc_green_sat, f.dmsc_green_selectivity,
       f.dmsc_post_process_config, r.dmsc_extract_dir_grid, r.dmsc_extract_dir_hv_thr, f.dmsc_dir_detect_selection,
       r.dmsc_add_colors, f.dmsc_add_colors_green, f.dmsc_false_colors, f.dmsc_sharpening_config, r.dmsc_pixel_order);
  w.At(0x2088, r.dmsc_image_width, f.dmsc_clean_fsharp_en, r.dmsc_clean_f_gain_t_lh, r.dmsc_clean_f_gain_t_hl,
       r.dmsc_clean_f_gain_t_hh, r.dmsc_clean_f_gain_e_lh, r.dmsc_clean_f_gain_e_hl, r.dmsc_clean_f_gain_e_hh,
       r.dmsc_clean_f_thr_lh, r.dmsc_clean_f_thr_hl, r.dmsc_clean_f_thr_hh, f.dmsc_clean_f_post_gain,
       f.dmsc_clean_f_limit, r.dmsc_clean_f_grid_dir, f.dmsc_clean_f_limit_grid_dir);
  w.At(0x20C4, f.dmsc_near_edge_desat_en, r.dmsc_edge_desat_fsharp_gain, r.dmsc_edge_desat_fsharp_thres,
       r.dmsc_edge_desat_ozsharp_gain, r.dmsc_edge_desat_ozsharp_thres, r.dmsc_edge_desat_limit,
       f.dmsc_edge_desat_red_preserve_en, r.dmsc_edge_desat_red_preserve_gain, f.dmsc_edge_desat_red_preserve_thres,
       f.dmsc_edge_desat_red_preserve_limit, f.dmsc_desat_luma_gain);
  return OkStatus();
}

Status ConfigureEdgedet(const ItpBlockInputs& frame, IoEntryBuilder& io) {
  ASSIGN_OR_RETURN(auto values, GetDefaults(GetDefaultEdgedet, "Edgedet"));
  RETURN_IF_ERROR(Tune<EdgedetOpaqueMetadata>(
      frame, {}, [&](auto& block) { return TranslateEdgedet(block, &values.tuned); }, "Edgedet"));
  BlockWriter(io, kItpBlock, "edgedet").At(0x3800, RecordWords(values.tuned), values.fixed.edgedet_magnitude_control);
  return OkStatus();
}

Status ConfigureNfltr(const ItpBlockInputs& frame, IoEntryBuilder& io) {
  NfltrFrameInputs inputs;
  ASSIGN_OR_RETURN(inputs.bayer_pattern, GetBayerPattern(frame));
  inputs.wb = frame.tuning.white_balance_gains.value_or(inputs.wb);
  ASSIGN_OR_RETURN(auto values, GetDefaults(GetDefaultNfltr));
  RETURN_IF_ERROR(Tune<NfltrOpaqueMetadata>(frame, inputs,
                                            [&](auto& block) { return TranslateNfltr(block, inputs, &values.tuned); }));

  const auto& [r, f] = values;
  BlockWriter w(io, kItpBlock, "nfltr");
  w.At(0x3700, r.nfltr_bypass, f.nfltr_config, r.nfltr_r_inv_gain, r.nfltr_g_inv_gain, r.nfltr_b_inv_gain,
       f.nfltr_disparity_thrsh, f.nfltr_slash_fix_thrsh, f.nfltr_w_add_weight, r.nfltr_pixel_order);
  w.At(0x3730, f.nfltr_minus_noise_pro, f.nfltr_minus_noise_weight, f.nfltr_minus_noise_shift, f.nfltr_minus_noise_max);
  return OkStatus();
}

Status ConfigureSharp(const ItpBlockInputs& frame, IoEntryBuilder& io) {
  ASSIGN_OR_RETURN(const zeruzeve::BayerPattern pattern, GetBayerPattern(frame));
  ASSIGN_OR_RETURN(auto values, GetDefaults(GetDefaultSharpB0, "Sharp"));
  RETURN_IF_ERROR(Tune<SharpOpaqueMetadata>(
      frame, pattern, [&](auto& block) { return TranslateSharpB0(block, pattern, &values.tuned); }, "Sharp"));

  const auto& [r, f] = values;
  BlockWriter w(io, kItpBlock, "sharp");
  w.At(0x3600, r.sharp_bypass);
  if (IsBypassed(r.sharp_bypass)) return OkStatus();
  w.At(0x3604, r.sharp_low_power_en, r.sharp_local_contrast_control, f.sharp_local_contrast, r.sharp_curve_params,
       r.sharp_pixel_order, f.sharp_sharpening_config, f.sharp_dir_multiplier, f.sharp_dirlum_detect_thresh,
       f.sharp_dirlum_detect_power, f.sharp_generate_gf_sharp_en);
  w.At(0x3630, f.sharp_gfsharp_epsilon, f.sharp_gfsharp_luma_th, f.sharp_gfsharp_luma_gain);
  return OkStatus();
}

Status ConfigureSkind(const ItpBlockInputs& frame, IoEntryBuilder& io) {
  ASSIGN_OR_RETURN(auto values, GetDefaults(GetDefaultSkind));
  RETURN_IF_ERROR(
      Tune<SkindOpaqueMetadata>(frame, {}, [&](auto& block) { return TranslateSkind(block, &values.tuned); }));

  const SkindRegisters& r = values.tuned;
  const auto& taps = values.fixed.taps;
  const uint32_t filter = Field(0, 4, taps[0]) | Field(4, 4, taps[1]) | Field(8, 5, taps[2]) | Field(16, 4, taps[3]) |
                          Field(20, 4, taps[4]);
  BlockWriter(io, kItpBlock, "skind")
      .At(0x3300, r.skind_bypass, r.skind_low_power_en, r.skind_control_config, filter, RecordWords(r.classes));
  return OkStatus();
}

}  // namespace rezaz
