// The translators of the image pipe's demosaicing, denoising and sharpening.
#include <span>
#include <string>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz_iq/z3_shared/ruz/protos/prc_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/clut_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/dmsc_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/edgedet_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/hqdns_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/nfltr_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/nsmix_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/prc_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/register_words.h"
#include "rezaz_iq/z3_shared/ruz/translators/sharp_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/skind_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/snadd_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/stk_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/test_support/sample_tuning.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_test_util.h"

namespace rezaz {
namespace {

using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::ElementsAreArray;
using ::testing::FieldsAre;
using ::testing::IsEmpty;

TEST(NfltrTest, InvertsTheWhiteBalance) {
  NfltrGainRegisters out;
  ASSERT_OK(TranslateNfltr(*SampleBlock("NfltrTuning"), {zeruzeve::BGGR, {1.9f, 1, 1.1f, 0}}, &out));
  EXPECT_THAT(RecordWords(out), ElementsAre(0, 17, 30, 32, 2));
}

TEST(EdgedetTest, TakesItsTwoFlags) {
  EdgedetRegisters out;
  ASSERT_OK(
      TranslateEdgedet(*SampleBlock("EdgedetTuning", "enable: false static_param { enable_low_power: true }"), &out));
  EXPECT_THAT(RecordWords(out), ElementsAre(1, 1));
}

TEST(SharpTest, Words) {
  SharpRegisters out;
  SharpDetailRegisters detail;
  ASSERT_OK(GetDefaultSharpB0(&out, &detail));
  EXPECT_THAT(RecordWords(out), ElementsAre(0, 0, 0x63e100, 0x6080, 1));
  EXPECT_EQ(detail.sharp_gfsharp_luma_gain, 0x800004);
  ASSERT_OK(TranslateSharpB0(
      *SampleBlock("SharpTuning", "dynamic_param { lc_threshold: 0.5 lc_power: 2 lc_suppression: 0.6 }"),
      zeruzeve::GBRG, &out));
  EXPECT_THAT(RecordWords(out), ElementsAre(0, 0, 0x3e100 | 512 << 21 | 63 << 1, 128 | 461 << 10, 3));
}

TEST(SkindTest, Words) {
  SkindRegisters out;
  SkindFilterTaps taps;
  ASSERT_OK(GetDefaultSkind(&out, &taps));
  EXPECT_EQ(out.skind_control_config, 0x2222);
  EXPECT_THAT(out.classes[0], FieldsAre(2018 | 75 << 16, 128 | 460 << 16, 450 | 1023 << 16, 0x070707));

  const auto block = SampleBlock("SkindTuning", R"(
    static_param { enable_sky: true }
    dynamic_param {
      skin_hue_min: -15 skin_hue_max: 40 skin_sat_min: 0.5 skin_val_max: 1.5
      extra_hue_min: -400 extra_hue_max: 400 extra_sat_smooth_shift: 0.44 extra_val_smooth_shift: 2
    })");
  ASSERT_OK(TranslateSkind(*block, &out));
  EXPECT_EQ(out.skind_control_config, 0x1ddfdd);
  EXPECT_THAT(out.classes[0], FieldsAre(2016 | 85 << 16, 512, 1023 << 16, 0));
  EXPECT_THAT(out.classes[4], FieldsAre(1280 | 768 << 16, 0, 0, 0x080400));
}

TEST(PrcTest, Codes) {
  const auto block = EditedSampleBlock("PrcTuning", [](auto& message) {
    auto& lists = *static_cast<zeruzeve::brackenfold::PrcTuning&>(message).mutable_dynamic_param();
    lists.set_outer_hue_low(19, 180);
    lists.set_outer_hue_high(19, 360);
    lists.set_outer_sat_low(19, -0.1f);
    lists.set_outer_sat_high(19, 1);
    for (int i = 0; const float distance : {0.001f, 1.0f, 10.0f, -1.0f})
      lists.set_inner_distance_sat_low(i++, distance);
    lists.set_shift_vector_hue(19, -10);
    lists.set_shift_vector_sat(19, 0.75f);
  });
  PrcRegisters out;
  ASSERT_OK(TranslatePrc(*block, &out, true));
  EXPECT_EQ(out.prc_bypass, 1);
  EXPECT_THAT((std::array{out.prc_ch1_low[19], out.prc_ch1_high[19], out.prc_ch2_low[19], out.prc_ch2_high[19],
                          out.prc_ch3_high[19], out.prc_d_ch1[19], out.prc_d_ch2[19]}),
              ElementsAre(24576, 49153, 0, 16383, 2, 0xfaab, 8191));
  EXPECT_THAT(PackWords<8>(out.prc_b_ch2_low), ElementsAre(0x0fd3, 0, 0));
}

TEST(SnaddTest, Words) {
  SnaddRegisters out;
  SnaddConfigRegisters config;
  ASSERT_OK(GetDefaultSnadd(&out, &config));
  const auto words = RecordWords(out);
  EXPECT_THAT(std::span(words).first(11),
              ElementsAre(0, 0, 0x07a00734, 0x070a060c, 0x000c077a, 6, 0x08c10761, 0x0909, 0x074b071b, 0x070a, 0x37bd));
  EXPECT_EQ(out.snadd_skin_face_brightness_gain, 256);

  const auto block = SampleBlock("SnaddTuning",
                                 "static_param { enable_face_beautification_sharp_level_control: true } "
                                 "dynamic_param { face_sharp_level: 1 face_noise_level: 2 }");
  std::vector<Rect> faces(12, Rect(10, 10, 4030, 110));
  faces[0] = Rect(100, 200, 300, 400);
  ASSERT_OK(TranslateSnadd({faces, {4032, 3024}}, *block, &out, true));
  const auto region = [&](int i) {
    return Rect(out.snadd_roi_region_x1[i], out.snadd_roi_region_y1[i], out.snadd_roi_region_x2[i],
                out.snadd_roi_region_y2[i]);
  };
  EXPECT_EQ(region(0), Rect(60, 140, 340, 460));
  EXPECT_EQ(region(9), Rect(0, 0, 4032, 140));
  EXPECT_EQ(out.snadd_action_on_skin, 0x070a0600);
  EXPECT_EQ(out.snadd_content_dependent_cont_config, 0x437bd);
  EXPECT_THAT(out.snadd_face_sharp_level, Each(32));
  EXPECT_THAT(out.snadd_face_noise_level, Each(64));

  ASSERT_OK(TranslateSnadd({std::span(faces).first(1), {4032, 3024}}, *block, &out, true));
  EXPECT_EQ(region(1), Rect());
  EXPECT_THAT(TranslateSnadd({}, *block, &out, true), IsRefused("resolution is zero"));
}

TEST(DmscTest, Words) {
  DmscRegisters out;
  DmscConfigRegisters config;
  ASSERT_OK(GetDefaultDmsc(&out, &config));
  EXPECT_THAT(
      RecordWords(out),
      ElementsAreArray({0x0,        0x0,        0x0,        0xa,        0x06001040, 0x00080010, 0x00140040, 0x8,
                        0x8014,     0xc,        0x00063228, 0x14,       0x220,      0x01000100, 0x01000100, 0x01000100,
                        0x01000100, 0x01000100, 0x01000100, 0x01000100, 0x01000100, 0x01000100, 0x100,      0x00c000c0,
                        0x00400040, 0x00c000c0, 0x00400040, 0x0c000080, 0x100,      0x1,        0xfc0}));
  EXPECT_EQ(RecordWords(config)[6], 0x1eef0008);

  const auto block = SampleBlock(
      "DmscTuning", "dynamic_param { hpf_power: nan merge_dir_contrast_threshold: 1.2 clean_f_gain_e_hl_neg: 1 }");
  ASSERT_OK(TranslateDmsc(*block, {zeruzeve::GBRG, zeruzeve::SENSOR_TYPE_MONO, 40000}, &out));
  EXPECT_THAT((std::array{out.dmsc_hpf_power, out.dmsc_merge_dir, out.dmsc_clean_f_gain_e_hl, out.dmsc_bw_input_en,
                          out.dmsc_pixel_order, out.dmsc_image_width}),
              ElementsAre(0, 0x80100, 0x03ff0100, 1, 3, 7232));
}

TEST(HqdnsTest, TheSampleTuningRepeatsTheDefaults) {
  HqdnsRegisters defaults;
  HqdnsConfigRegisters config;
  ASSERT_OK(GetDefaultHqdnsB0({4000, 3000}, zeruzeve::RGGB, &defaults, &config));
  EXPECT_EQ(defaults.hqdns_radial_center, 30768 | 31268 << 15);
  EXPECT_EQ(defaults.hqdns_binning >> 28, 6);
  EXPECT_EQ(defaults.hqdns_std_factors, 0x161610);
  EXPECT_EQ(defaults.hqdns_slope_residual_limit, 128 | 64 << 12);
  EXPECT_THAT(defaults.hqdns_std_lut_rb.slope, ElementsAre(128, 64, 48, 27, 21, 16, 11, 11));

  HqdnsRegisters out = {.hqdns_controls = defaults.hqdns_controls, .hqdns_support_sizes = 0x80880};
  ASSERT_OK(
      TranslateHqdnsB0(*SampleBlock("HqdnsTuning"), {.image_resolution = {4000, 3000}, .wb = {{1, 1, 1, 1}}}, &out));
  EXPECT_EQ(RecordWords(out), RecordWords(defaults));
}

TEST(HqdnsTest, Codes) {
  const auto block = SampleBlock("HqdnsTuning", R"(
    dynamic_param {
      shading_param_a: 9 std_factor_r: 0.75 std_factor_b: 1 return_noise_g_factor: 16.9 thres_low_g: 16.5
      std_lut_y: [0, 1, 1, 1, 1, 1, 1, 1]
    })");
  HqdnsRegisters out;
  ASSERT_OK(TranslateHqdnsB0(*block, {.image_resolution = {1920, 1080}, .wb = {{2, 1, 1, 1.5f}}}, &out));
  EXPECT_THAT((std::array{out.hqdns_binning >> 28, out.hqdns_biquad_factor_a_uv_high, out.hqdns_std_factors,
                          out.hqdns_return_noise_g, out.hqdns_radthrs_thrs_green}),
              ElementsAre(3, 131071, 0x181810, 16 | 64 << 11, 17 | 16 << 16));
  EXPECT_EQ(out.hqdns_std_lut_g.slope[0], 65504);
  EXPECT_THAT(TranslateHqdnsB0(*block, {.image_resolution = {1920, 1080}}, &out), IsRefused("WB info"));
  EXPECT_THAT(TranslateHqdnsB0(*block, {.image_resolution = {1920, 31}}, &out), IsRefused("Invalid resolution"));
}

TEST(NsmixTest, Words) {
  NsmixRegisters out;
  NsmixConfigRegisters config;
  ASSERT_OK(GetDefaultNsmixB0(&out, &config));
  const std::array<uint32_t, 54> words = RecordWords(out);
  EXPECT_THAT(
      std::span(words).first(38),
      ElementsAreArray({0,          0,          0x0bd00fc0, 0x00400020, 0x00a00140, 0x00820064, 0x02ee03e8, 0x00110011,
                        0x00550055, 0x000c000c, 0x003c003c, 0x00040014, 0x00160070, 0x00050016, 0x000a0023, 0x000d2800,
                        0x00000e05, 0x002d0050, 0x00001407, 0x00001606, 0x01a90055, 0x0dac0dac, 0x00042816, 0x0830460e,
                        0x04580003, 0x0800000a, 0x00080004, 0x01180118, 0x0003001c, 0x0000000a, 0x00000004, 0x18202824,
                        0x191c5050, 0x001e0000, 0x003c0000, 0x00410000, 0x0000001e, 0}));
  EXPECT_THAT(out.nsmix_noise_gain_lut_y_pnts_tbl, Each(0));
  const std::array<uint32_t, 37> fixed = RecordWords(config);
  EXPECT_THAT((std::array{fixed[2], fixed[7], fixed[8], fixed[10], fixed[35]}),
              ElementsAre(0x00404006, 0x20000000, 0x00c80064, 0x000a0fc8, 3584 | 512 << 16));

  ASSERT_OK(TranslateNsmixB0(
      *SampleBlock("NsmixTuning", "dynamic_param { radial_noise_add_power: 0 noise_shape_thresholds: [0, 1, 0] }"), {},
      &out));
  EXPECT_EQ(out.nsmix_radial_noise, 0x08000200);
  EXPECT_EQ(out.nsmix_wide_noise_shape, 0x003c03ff);
}

StkFrameInputs StkInputs(const ColorMatrixArray& ccm) {
  constexpr std::string_view kIdentity =
      "static_param { rgb2yuv_coefficients: [1, 0, 0, 0, 1, 0, 0, 0, 1] "
      "yuv2rgb_coefficients: [1, 0, 0, 0, 1, 0, 0, 0, 5] }";
  return {.sensor_resolution = {4000, 3000},
          .sensor_crop = {8, 6},
          .bayer_crop = {2, 2},
          .bds_scale_y = 100000,
          .rgb_yuv_conversion = SampleBlock("RgbYuvConversionTuning", kIdentity),
          .ccm = ccm};
}

// Norms and shifts for the first and the other two of three channels.
auto HasStrengths(uint32_t first_norm, uint32_t other_norm, uint32_t shifts) {
  const uint32_t norms = first_norm | other_norm << 6 | other_norm << 12;
  return FieldsAre(norms, norms, shifts);
}

TEST(StkTest, DefaultWords) {
  StkRegisters out;
  StkConfigRegisters config;
  ASSERT_OK(GetDefaultStkB0(StkInputs({3, -0.5f, -0.5f, 0.5f, 1, 0, 0, 0, 1}), &out, &config));
  EXPECT_THAT(out.stk_ccm_to_rgb, ElementsAre(512, 0, 0, 128, 256, 0, 0, 0, 1023));
  EXPECT_THAT(out.stk_ccm_from_rgb, ElementsAre(128, 0, 0, -64, 256, 0, 0, 0, 256));
  EXPECT_THAT((std::array{out.stk_cropx, out.stk_cropy, out.stk_xbin, out.stk_ybin}), ElementsAre(10, 8, 1024, 16383));
  EXPECT_THAT(std::span(out.stk_wluma_y_pnts_tbl).first(6), ElementsAre(48, 48, 52, 56, 60, 64));
  EXPECT_THAT(out.stk_h_level1_dn, HasStrengths(60, 63, 0x553553));
  EXPECT_THAT(out.stk_h_level1_up, HasStrengths(60, 63, 0x664664));
  EXPECT_THAT(out.stk_v_dn, HasStrengths(60, 48, 0x555555));
  EXPECT_THAT(
      (std::array{out.stk_radial_gain, out.stk_radial_gain_shifter, out.stk_center_circle_squared,
                  out.stk_vertfilterlength_dn, out.stk_vertfilterlength_up, out.stk_output_param1, out.stk_add_uvw}),
      ElementsAre(120, 3, 172225, 6, 5, 9, 7));
  EXPECT_THAT(
      (std::array{out.stk_fgammatable[1], out.stk_fgammatable[32], out.stk_igammatable[1], out.stk_igammatable[32]}),
      ElementsAre(273, 898, 1057, 327));
  EXPECT_EQ(RecordWords(config).size(), 68);
}

TEST(StkTest, TheEndsOfItsScales) {
  StkFrameInputs inputs = StkInputs({1, 0, 0, 0, 1, 0, 0, 0, 1});
  StkRegisters out;
  ASSERT_OK(TranslateStkB0(
      inputs, *SampleBlock("StkTuning", "dynamic_param { vertical_nr: [0, 6, 0, 6] radial_gain: 1 }"), &out));
  EXPECT_THAT(out.stk_v_dn, HasStrengths(63, 0, 0xaa0aa0));
  EXPECT_THAT(out.stk_v_up, HasStrengths(63, 0, 0xaa1aa1));
  EXPECT_THAT((std::array{out.stk_radial_gain, out.stk_radial_gain_shifter}), ElementsAre(0, 5));
  ASSERT_OK(TranslateStkB0(inputs, *SampleBlock("StkTuning", "dynamic_param { radial_gain: 0 }"), &out));
  EXPECT_THAT((std::array{out.stk_radial_gain, out.stk_radial_gain_shifter}), ElementsAre(127, 0));

  const auto block = SampleBlock("StkTuning");
  inputs.unit_scale_value = 0;
  EXPECT_THAT(TranslateStkB0(inputs, *block, &out), IsRefused("Unit scale value cannot be 0."));
  inputs.ccm.reset();
  EXPECT_THAT(TranslateStkB0(inputs, *block, &out), IsRefused("Input is null pointer!"));
}

// As in a black-and-white picture.
TEST(StkTest, LeavesTheColoursThatACorrectionHasMerged) {
  StkRegisters out;
  ASSERT_OK(TranslateStkB0(StkInputs({0.3f, 0.6f, 0.1f, 0.3f, 0.6f, 0.1f, 0.3f, 0.6f, 0.1f}), *SampleBlock("StkTuning"),
                           &out));
  EXPECT_THAT(out.stk_ccm_from_rgb, ElementsAre(256, 0, 0, 0, 256, 0, 0, 0, 256));
  EXPECT_THAT(out.stk_ccm_to_rgb, ElementsAre(256, 0, 0, 0, 256, 0, 0, 0, 1023));
}

// Their low bits would be some other number.
TEST(PipeTranslatorsTest, NumbersBeyondARegisterBecomeItsLimits) {
  StkRegisters stk;
  ASSERT_OK(TranslateStkB0(StkInputs({1, 0, 0, 0, 1, 0, 0, 0, 1}),
                           *SampleBlock("StkTuning",
                                        "dynamic_param { y_addback_gain: 2.5 c_addback_gain: -1 "
                                        "y_addback_th: 7 vertical_nr_filter_length: 17 }"),
                           &stk));
  EXPECT_THAT((std::array{stk.stk_output_param5, stk.stk_output_param6, stk.stk_output_param3,
                          stk.stk_vertfilterlength_dn, stk.stk_vertfilterlength_up}),
              ElementsAre(16383 | 511 << 14, 8191, 16383, 15, 14));

  HqdnsRegisters hqdns;
  ASSERT_OK(TranslateHqdnsB0(*SampleBlock("HqdnsTuning",
                                          "dynamic_param { thres_low_g: 5000 thres_high_g: -1 "
                                          "return_noise_g_factor: 3000 g_lpf_for_g_denoise: 9 }"),
                             {.image_resolution = {1920, 1080}, .wb = {{2, 1, 1, 1.5f}}}, &hqdns));
  EXPECT_THAT(
      (std::array{hqdns.hqdns_radthrs_thrs_green, hqdns.hqdns_return_noise_g & 2047, hqdns.hqdns_lpf_green_config & 7}),
      ElementsAre(4095, 2047, 7));

  SharpRegisters sharp;
  ASSERT_OK(
      TranslateSharpB0(*SampleBlock("SharpTuning", "dynamic_param { lc_suppression: -1 }"), zeruzeve::GBRG, &sharp));
  EXPECT_EQ(sharp.sharp_curve_params, 128 | 255 << 10);

  NfltrGainRegisters nfltr;
  ASSERT_OK(TranslateNfltr(*SampleBlock("NfltrTuning"), {zeruzeve::BGGR, {0.3f, 1, 1, 0}}, &nfltr));
  EXPECT_EQ(RecordWords(nfltr)[1], 63);
}

TEST(PipeTranslatorsTest, ABlockThatIsNotAppliedIsBypassedWithoutTheTuning) {
  const auto other = SampleBlock("BlcTuning");
  LogCapture log;
  ClutRegisters clut;
  HqdnsRegisters hqdns;
  NsmixRegisters nsmix;
  PrcRegisters prc;
  SnaddRegisters snadd;
  StkRegisters stk;
  EXPECT_OK(TranslateClut(*other, &clut, false));
  EXPECT_OK(TranslateHqdnsB0(*other, {.image_resolution = {64, 64}, .apply_tuning = false}, &hqdns));
  EXPECT_OK(TranslateNsmixB0(*other, {.apply_tuning = false}, &nsmix));
  EXPECT_OK(TranslatePrc(*other, &prc, false));
  EXPECT_OK(TranslateSnadd({}, *other, &snadd, false));
  EXPECT_OK(TranslateStkB0({.apply_tuning = false}, *other, &stk));
  EXPECT_THAT((std::array{clut.clut_bypass, hqdns.hqdns_bypass, nsmix.nsmix_bypass, prc.prc_bypass, snadd.snadd_bypass,
                          stk.stk_bypass}),
              Each(1));
  EXPECT_THAT(log.text(), IsEmpty());
}

}  // namespace
}  // namespace rezaz
