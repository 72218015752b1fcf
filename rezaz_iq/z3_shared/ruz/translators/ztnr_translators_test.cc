// The translators of the temporal noise reduction.
#include <span>
#include <string>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz_iq/z3_shared/isp_lsc_tuning_block.h"
#include "rezaz_iq/z3_shared/ruz/translators/register_words.h"
#include "rezaz_iq/z3_shared/ruz/translators/test_support/sample_tuning.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_test_util.h"
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_align_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_geometry.h"
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_gpyr_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_merge_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_noise_map_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_sharpener_online_translator.h"

namespace rezaz {
namespace {

using ::testing::AnyOf;
using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::ElementsAreArray;
using ::testing::FieldsAre;

constexpr Size kImage = {4032, 3024};
constexpr Rect kWhole(0, 0, 4032, 3024);

uint32_t Pair(int low, int high) { return FieldPair(16, low, high); }

// `changes` is message text laid over the sample block. A list given there replaces the sample's
// list and is not appended to it, so it must have its full length wherever the translator checks
// that.
std::shared_ptr<const TuningBlock> Ztnr(std::string_view changes = "") { return SampleBlock("ZtnrTuning", changes); }

// The downscaling of the crop is split into a scale for each axis and a count of halvings. 3000 /
// 1500 = 2 needs no halving, 3000 / 1200 = 2.5 becomes 1.25 after one, and 3000 / 750 = 4 becomes
// 2 after one.
TEST(ZtnrGeometryTest, LevelsAndDownscaling) {
  LogCapture log;
  EXPECT_EQ(ComputeZtnrPyramidLevels(kImage, 5), 5);
  EXPECT_EQ(ComputeZtnrPyramidLevels({1000, 500}, 5), 3);
  EXPECT_EQ(ComputeZtnrPyramidLevels({200, 100}, 5), 1);
  const Rect crop(0, 0, 3000, 3080);
  EXPECT_THAT(ComputeItscDownscaling(crop, {1500, 1540}, 5), IsOkAndHolds(FieldsAre(2, 2, 0)));
  EXPECT_THAT(ComputeItscDownscaling(crop, {1200, 1232}, 5), IsOkAndHolds(FieldsAre(1.25, 1.25, 1)));
  EXPECT_THAT(ComputeItscDownscaling(crop, {750, 770}, 5), IsOkAndHolds(FieldsAre(2, 2, 1)));
  // One halving is accepted with five levels but not with four. The next case, 3000 / 600 = 5,
  // would take two halvings and is refused even with five levels.
  EXPECT_THAT(ComputeItscDownscaling(crop, {750, 770}, 4), IsRefused("is invalid! 1"));
  EXPECT_THAT(ComputeItscDownscaling(crop, {600, 616}, 5), IsRefused("is invalid! 2"));
  // Both axes must shrink alike: here 3000 / 2000 is 1.5, but 3080 / 2000 is 1.54.
  EXPECT_THAT(ComputeItscDownscaling(crop, {2000, 2000}, 5), IsRefused("height = 1.5  1.54"));
  EXPECT_THAT(ComputeItscDownscaling(crop, {0, 2}, 5), IsRefused("height = 0  2"));
}

TEST(ZtnrGpyrTest, FollowsThePreScaler) {
  ZtnrGpyrFrameInputs inputs = {{4000, 3000}, Rect(0, 0, 4000, 3000),    {}, zeruzeve::BGGR,
                                14,           std::vector<float>(128, 1)};
  // A step of 32768 stands for a ratio of 1, so 4000 / 3200 = 1.25 gives 40960. The sizes are
  // halves of the scaled height and width. The ratio 4 of the last case still gives a step for 2,
  // so it expects the same words as the case before it.
  const struct {
    Size output;
    uint32_t enable;
    uint32_t step;
    uint32_t size;
  } cases[] = {
      {{4000, 3000}, 0, 32768, 0},
      {{3200, 2400}, 1, 40960, Pair(1200, 1600)},
      {{2000, 1500}, 1, 65536, Pair(750, 1000)},
      {{1000, 750}, 1, 65536, Pair(750, 1000)},
  };
  ZtnrGpRegisters out;
  for (const auto& c : cases) {
    inputs.pre_scaler_output_size = c.output;
    ASSERT_OK(TranslateZtnr(*Ztnr(), inputs, &out));
    const auto words = RecordWords(out);
    EXPECT_THAT(std::span(words).first(14),
                ElementsAre(0, 5, 14, 3, Pair(1500, 2000), 0, c.enable, 0, c.step, c.step, c.size, 1, 5, 30));
  }
  // Each spoiled input stays spoiled for the later calls, so each new message also shows that its
  // check runs before the earlier ones: first the input size, then the output size of the
  // pre-scaler, then the count of gains.
  inputs.gtm_gains.pop_back();
  EXPECT_THAT(TranslateZtnr(*Ztnr(), inputs, &out), IsRefused("GTM gain size should be 128"));
  inputs.pre_scaler_output_size.width = 2017;
  EXPECT_THAT(TranslateZtnr(*Ztnr(), inputs, &out), IsRefused("% 2 = 0:2017"));
  inputs.gp_input_resolution.width = 4030;
  EXPECT_THAT(TranslateZtnr(*Ztnr(), inputs, &out), IsRefused("% 4 = 0:4030"));
}

TEST(ZtnrGpyrTest, ToneCurve) {
  ZtnrGpRegisters out;
  ZtnrGpFixedRegisters fixed;
  ASSERT_OK(GetDefaultZtnr(&out, &fixed));
  // These entries are the curve for gain 1, rounded. Entry 64 lies at x = 64 / 127 = 0.504, so it
  // is (sqrt(0.514) - 0.1) / 0.905 x 255 = 173.8, stored as 174.
  EXPECT_THAT(
      out.gp_gamm_tab,
      ElementsAreArray({0,   9,   17,  23,  29,  34,  39,  44,  48,  52,  56,  59,  63,  66,  70,  73,  76,  79,  82,
                        84,  87,  90,  92,  95,  98,  100, 102, 105, 107, 109, 112, 114, 116, 118, 120, 122, 124, 126,
                        129, 130, 132, 134, 136, 138, 140, 142, 144, 146, 147, 149, 151, 153, 154, 156, 158, 159, 161,
                        163, 164, 166, 168, 169, 171, 172, 174, 175, 177, 178, 180, 181, 183, 184, 186, 187, 189, 190,
                        192, 193, 194, 196, 197, 199, 200, 201, 203, 204, 205, 207, 208, 209, 211, 212, 213, 215, 216,
                        217, 218, 220, 221, 222, 223, 225, 226, 227, 228, 230, 231, 232, 233, 234, 236, 237, 238, 239,
                        240, 241, 243, 244, 245, 246, 247, 248, 249, 251, 252, 253, 254, 255}));
  EXPECT_EQ(fixed.gp_gaussian_coefficien, 0x112234);

  // Both inputs must lead to the curve for gain 2, with the exponent 1/4, whose entry 1 is 18.4.
  // The second has gains of 9, which would give a much steeper start, so the match shows that the
  // three exposure values take precedence over the gains.
  const ZtnrGpyrFrameInputs by_gains = {kImage, kWhole, kImage, zeruzeve::RGGB, 14, std::vector<float>(128, 2)};
  const ZtnrGpyrFrameInputs by_exposures = {kImage, kWhole, kImage, zeruzeve::RGGB, 14, std::vector<float>(128, 9),
                                            10,     10,     40};
  for (const auto& inputs : {by_gains, by_exposures}) {
    ASSERT_OK(TranslateZtnr(*Ztnr(), inputs, &out));
    EXPECT_THAT(std::span(out.gp_gamm_tab).first(8), ElementsAre(0, 18, 31, 42, 50, 58, 64, 70));
  }
}

class ZtnrNoiseMapTest : public ::testing::Test {
 protected:
  ZtnrNoiseMapTest() {
    IspLscTuningBlock shading;
    EXPECT_OK(shading.ResizeLscTables({33, 25}));
    // The red gain rises from 1 in the first column to 2 in the last, alike in all 25 rows. The
    // remainder is taken before the division by a float, so the steps are 1 / 32.
    for (int node = 0; node < 825; ++node) shading.MutableLscTables()->set_lsc_grid_gain_r(node, 1 + node % 33 / 32.0f);
    inputs_.lsc_tables = std::make_shared<zeruzeve::LscTables>(shading.GetLscTables());
  }

  // Member initializers run before the constructor body, so the shading tables, left out here, can
  // be filled in there. The two gamma points map to themselves, so this curve adds no gain to the
  // noise.
  ZtnrNmapFrameInputs inputs_ = {
      .ccm = {{1, 0, 0, 0, 1, 0, 0, 0, 1}},
      .gamma =
          SampleBlock("GammaTuning", "static_param { gamma_x: [0.25, 0.5] } dynamic_param { gamma_g: [0.25, 0.5] }"),
      .wb = {{2, 1, 1.2f, 1.5f}},
      .rgb2yuv = SampleBlock("RgbYuvConversionTuning"),
      .gtm_gain = std::vector<float>(256, 1),
      .pre_scaler_crop = kWhole,
      .pre_scaler_output_size = kImage,
      .gp_input_resolution = kImage,
      .noise_model = {0.0001, 0.00002},
  };
  ZtnrNoiseMapRegisters out_;
};

TEST_F(ZtnrNoiseMapTest, PlainFrame) {
  ASSERT_OK(TranslateZtnr(*Ztnr(), inputs_, &out_));
  const auto words = RecordWords(out_);
  // White balance is in units of 1 / 256, with the two greens averaged: (1 + 1.2) / 2 x 256 =
  // 281.6, stored as 282. The words 23, 88 and 3 are the squares of the luma weights 0.299, 0.587
  // and 0.114, times 256. The noise model is stored as a number and a downshift: 419 / 2 ^ 14 is
  // about 256 times the slope 0.0001, and 336 / 2 ^ 16 about 256 times the offset 0.00002.
  EXPECT_THAT(std::span(words).first(16), ElementsAre(0, 4, Pair(2080, 2080), 0, 512 | 282 << 10 | 384 << 20, 23, 88, 3,
                                                      23, 88, 3, 256, 419, 14, 336, 16));
  const auto& lut = out_.msa_nm_noise_lut_sram_data;
  for (const uint32_t entry : lut) EXPECT_EQ(entry & 0xffff, 1);
  // The high half undoes the tone curve for gain 1. Entry 128 is 0.502 of full scale: 0.502 x
  // 0.905 + 0.1 = 0.554, and its square less 0.01 is 0.297, which times 255 gives 76. Entry 0 is
  // 1, not 0.
  EXPECT_THAT((std::array{lut[0] >> 16, lut[128] >> 16, lut[255] >> 16}), ElementsAre(1, 76, 255));
  // The 17 columns are every second one of the 33. Index 15 has the gain 1 + 30 / 32, times 4096 =
  // 7936; index 16 ends the row at 2, and index 17 starts the next row at 1.
  EXPECT_THAT(std::span(out_.msa_nm_lsc_gain_sram_data_r).subspan(15, 3), ElementsAre(7936, 8192, 4096));
  EXPECT_THAT(out_.msa_nm_lsc_gain_sram_data_g, Each(4096));
}

TEST_F(ZtnrNoiseMapTest, BlackAndWhite) {
  // Each output is now the mean of the three inputs, so the inputs contribute equally: (0.299 ^ 2
  // + 0.587 ^ 2 + 0.114 ^ 2) / 9 x 256 = 12.7, stored as 13.
  inputs_.ccm->fill(1 / 3.0f);
  ASSERT_OK(TranslateZtnr(*Ztnr(), inputs_, &out_));
  const auto words = RecordWords(out_);
  EXPECT_THAT(std::span(words).subspan(5, 6), Each(13));
}

TEST_F(ZtnrNoiseMapTest, ZoomedAndToneMapped) {
  inputs_.pre_scaler_crop = Rect(1008, 756, 3024, 2268);
  inputs_.pre_scaler_output_size = {1344, 1008};
  inputs_.ccm = {2, -1, 0, 0, 1, 0, 0, 0, 2};
  inputs_.gamma = SampleBlock("GammaTuning");
  inputs_.gtm_gain.assign(256, 3);
  inputs_.noise_model = {3, 0};
  ASSERT_OK(TranslateZtnr(*Ztnr("dynamic_param { radial_gain: 0.5 }"), inputs_, &out_));
  const auto words = RecordWords(out_);
  EXPECT_THAT(std::span(words).subspan(2, 2), ElementsAre(Pair(3121, 3121), Pair(1008, 756)));
  // Noise adds up in squares, so the sign of the -1 in the matrix is lost: red gives (2 x 0.299) ^
  // 2 x 256 = 91.5, and green (0.299 ^ 2 + 0.587 ^ 2) x 256 = 111.1. The slope 3 would need 768,
  // so it is held at 511 with no downshift, while the offset 0 comes with a downshift of 30.
  EXPECT_THAT(std::span(words).subspan(5, 11), ElementsAre(92, 111, 13, 92, 111, 7, 256, 511, 0, 0, 30));
  EXPECT_EQ(out_.msa_nm_noise_lut_sram_data[64] & 0xffff, 41);  // (3 x 0.5325 / 0.25) ^ 2
  // The crop runs from a quarter to three quarters of the width, where the red gains are 1.25 and
  // 1.75. The radial gain of 0.5 halves what exceeds 1: 1.125 x 4096 = 4608, and 1.375 x 4096 =
  // 5632.
  EXPECT_EQ(out_.msa_nm_lsc_gain_sram_data_r[0], 4608);
  EXPECT_EQ(out_.msa_nm_lsc_gain_sram_data_r[16], 5632);
}

TEST_F(ZtnrNoiseMapTest, RefusesBadInputs) {
  const struct {
    std::function<void(ZtnrNmapFrameInputs&)> spoil;
    std::string error;
  } cases[] = {
      {[](auto& in) { in.wb.reset(); }, "Inputs contain nullptr!"},
      {[](auto& in) { in.gtm_gain.resize(128); }, "gtm_gain has 128 values, but needs 256."},
      {[](auto& in) { in.gamma = in.rgb2yuv; }, "gamma can't be parsed"},
      {[](auto& in) {
         in.gamma = SampleBlock("GammaTuning", "static_param { gamma_x: 2 } dynamic_param { gamma_g: 1 }");
       },
       "outside 0 to 1"},
      {[](auto& in) { in.lsc_tables = std::make_shared<zeruzeve::LscTables>(); }, "wrong to use! width height: 0 0"},
      {[](auto& in) { in.pre_scaler_crop = Rect(0, 0, 4040, 3024); },
       "input width: 4032 itsc crop left0 itsc crop width4040"},
      {[](auto& in) { in.pre_scaler_crop = Rect(-4032, 0, 0, 3024); }, "misses the image"},
  };
  LogCapture log;
  for (const auto& [spoil, error] : cases) {
    // A fresh copy for each case keeps the faults apart, so a message can only come from the input
    // spoiled in that case.
    ZtnrNmapFrameInputs inputs = inputs_;
    spoil(inputs);
    EXPECT_THAT(TranslateZtnr(*Ztnr(), inputs, &out_), IsRefused(error));
  }
}

TEST(ZtnrAlignTest, Words) {
  ZtnrMsaRegisters defaults;
  ZtnrMsaRegisters out;
  ZtnrMsaFixedRegisters fixed;
  ASSERT_OK(GetDefaultZtnrPro(&defaults, &fixed));
  EXPECT_THAT(RecordWords(fixed), ElementsAre(0x0c0c1010, 2, 0x04040403, 0x03060606, 29491, 0xff00ff, 1, 1));
  ASSERT_OK(TranslateZtnrB0(*Ztnr(), {kImage, kWhole, kImage}, &out));
  EXPECT_EQ(RecordWords(out), RecordWords(defaults));

  ASSERT_OK(TranslateZtnrB0(*Ztnr(), {kImage, kWhole, {1008, 756}}, &out));
  // The ratio 4032 / 1008 = 4 is split as in the geometry test, into a scale of 2 and one halving,
  // so the image here is 2016 x 1512 and not 1008 x 756.
  EXPECT_EQ(out.msa_image_size, Pair(2016, 1512));
  EXPECT_EQ(out.msa_last_process_level, 3);
  EXPECT_THAT(GetZtnrAllocationConfig(*Ztnr(), {1008, 756}, kWhole), IsOkAndHolds(FieldsAre(false, false, 5)));
  EXPECT_THAT(GetZtnrAllocationConfig(*Ztnr("enable: false"), {}, kWhole), IsOkAndHolds(FieldsAre(true, true, 4)));
}

TEST(ZtnrAlignTest, ReturnsToTheTuningAfterAChangeOfBrightness) {
  const auto block = Ztnr(
      "dynamic_param { motion_sigmoid_theta: 0.5 motion_sigmoid_slope_denominator: 0.5 motion_penalty_strength: 0.25 "
      "}");
  const auto rejection = [&](Size size, std::optional<int32_t> frames) {
    ZtnrMsaRegisters out;
    EXPECT_OK(TranslateZtnrB0(*block, {size, Rect(0, 0, size.width, size.height), size, frames}, &out));
    return std::array{out.msa_motion_sigmoid_slope_denom, out.msa_motion_sigmoid_theta,
                      out.msa_motion_penalty_strength};
  };
  // Right after a change the words are far from the tuning. Five frames later they have reached
  // it: 0.5 gives 8 and 128, and 0.25 gives 64. Without a frame count the slope and the strength
  // also follow the tuning, but the larger image raises theta to 255.
  EXPECT_THAT(rejection({1920, 1080}, 0), ElementsAre(15, 10, 255));
  EXPECT_THAT(rejection({1920, 1080}, 5), ElementsAre(8, 128, 64));
  EXPECT_THAT(rejection(kImage, std::nullopt), ElementsAre(8, 255, 64));
}

TEST(ZtnrAlignTest, FilterAndIlk) {
  ZtnrMvlpfValues filter;
  ASSERT_OK(
      TranslateZtnr(*Ztnr("dynamic_param { mvlpf_strength: 1.9 mvlpf_diff_thresholds: [3.4, 70, -1] }"), &filter));
  // The thresholds are rounded and held to the range from 0 to 63, so 3.4, 70 and -1 become 3, 63
  // and 0.
  EXPECT_THAT(filter, FieldsAre(true, 16, ElementsAre(3, 63, 0), false));
  ASSERT_OK(
      TranslateZtnr(*Ztnr("static_param { enable_mvlpf: false } dynamic_param { mvlpf_diff_thresholds: 1 }"), &filter));
  // The record is reused on purpose: with the filter off, only the enable flag changes and the
  // values of the first call stay. The list with a single threshold causes no error then.
  EXPECT_THAT(filter, FieldsAre(false, 16, ElementsAre(3, 63, 0), false));

  ZtnrIlkValues ilk;
  ASSERT_OK(
      TranslateZtnr(*Ztnr("dynamic_param { ilk60_global_regularization_strength: 3 }"), {kImage, {2016, 1512}}, &ilk));
  EXPECT_THAT(ilk, FieldsAre(false, 0, 3, 1496));
  LogCapture log;
  // An image of 200 x 100 has a single pyramid level, as the geometry test shows, which is one too
  // few here.
  EXPECT_THAT(TranslateZtnr(*Ztnr(), {{200, 100}, {200, 100}}, &ilk),
              IsRefused("level is 1, but it should not be less than 2"));
}

TEST(ZtnrMergeTest, Words) {
  ZtnrMergeRegisters defaults;
  ZtnrMergeRegisters out;
  ZtnrMergeFilterRegisters filter;
  ASSERT_OK(GetDefaultZtnrMerge(&defaults, &filter));
  EXPECT_THAT(RecordWords(filter), ElementsAre(0x08342211, 0x80808080, 0x80808080));
  ASSERT_OK(TranslateZtnrB0(*Ztnr(), {10, 10, kImage}, &out));
  EXPECT_EQ(RecordWords(out), RecordWords(defaults));

  const auto block = Ztnr(
      "static_param { enable_luma_levels: [true, true, false] enable_low_power: true } "
      "dynamic_param { c_middle: 70 alignment_error_shift: 0.5 }");
  ASSERT_OK(TranslateZtnrB0(*block, {8, 10, {1000, 500}}, &out));
  EXPECT_THAT((std::array{out.ztnr_merge_bypass, out.ztnr_merge_data_bit, out.ztnr_merge_padding,
                          out.ztnr_merge_wiener_1, out.ztnr_merge_align_error}),
              ElementsAre(0x91000000, 0x10, 1, Pair(1024, 255), Pair(4, 819)));
  EXPECT_THAT(TranslateZtnrB0(*block, {12, 10, kImage}, &out), IsRefused("itp out bit depth is 12, but"));
}

TEST(ZtnrMergeTest, TheCoarsestLevelWaitsForTheBrightness) {
  const auto factor = [](int32_t frames, std::optional<Point> motion, std::string changes = "") {
    ZtnrMergeRegisters out;
    EXPECT_OK(TranslateZtnrB0(*Ztnr(changes + "dynamic_param { noise_factors: [1, 1, 1, 1, 0.5] }"),
                              {10, 10, kImage, frames, motion}, &out));
    return out.ztnr_merge_noise_factor_1 & 0xff;
  };
  // The tuned factor 0.5 is 128 in the register. It is 0 right after a change and 128 after twelve
  // frames; after two frames with motion it is 26, about a fifth of the full value. A motion of
  // zero, or the ilk60 alignment, raises the factor at two frames to 64, half of the full value.
  EXPECT_EQ(factor(0, std::nullopt), 0);
  EXPECT_EQ(factor(2, Point{1, 0}), 26);
  EXPECT_EQ(factor(12, std::nullopt), 128);
  EXPECT_EQ(factor(2, Point{0, 0}), 64);
  EXPECT_EQ(factor(2, std::nullopt, "static_param { enable_ilk60_align: true }"), 64);
}

// Undoes `Pack` by shifts of 0, 10 and 20 bits. It does not fit the first word of
// `noise_model_lut_lv1y`, whose second and third points sit one bit higher, so that word is
// compared as a whole.
std::array<uint32_t, 9> Points(const ZsharpTuningParams::Lut& lut) {
  std::array<uint32_t, 9> points;
  for (int i = 0; i < 9; ++i) points[i] = lut[i / 3] >> i % 3 * 10 & 1023;
  return points;
}

TEST(ZtnrSharpenerTest, Words) {
  ZsharpTuningParams defaults;
  ZsharpFixedTuningParams fixed;
  ASSERT_OK(GetDefaultZtnrSharpener(&defaults, &fixed));
  EXPECT_THAT(RecordWords(fixed),
              ElementsAreArray({0x100, 0x101, 0x10, 1, 0x384201, 0x40012c, 0x2003212c, 0x21c201, 0x4000c8, 0x2001912c,
                                0x4ec201, 0x4000c8, 0x2001912c, 0, 0, 0x10040100, 0x10040100, 0x10040100}));
  EXPECT_EQ(defaults.soft_clip_conf, 0x0200830d);
  EXPECT_EQ(defaults.noise_model_lut_lv1y[0], 136 | 199 << 11 | 234 << 21);

  const auto block = SampleBlock(
      "ZtnrSharpenerTuning",
      "static_param { select_ink_mode_disable_soft_clip: 0x123 } dynamic_param { soft_clip_strength: 0.1 }");
  ZsharpTuningParams out;
  ASSERT_OK(TranslateZtnrSharpener(*block, std::vector<float>(257, 1), &out));
  EXPECT_EQ(out.ink_mode, 0x23);
  EXPECT_EQ(out.soft_clip_conf, 0x02008000 | 10 << 1 | 16 << 6);
  EXPECT_EQ(out.eval_curve_lut_spec, defaults.eval_curve_lut_spec);
  EXPECT_EQ(out.radial_gain_lut_lv2, defaults.radial_gain_lut_lv2);
  // With unit gains the points stay in place, but float errors in the inversion can bring a noise
  // of 128 just below it, and truncation then makes it 127.
  EXPECT_THAT(Points(out.noise_model_lut_lv2y), Each(AnyOf(127, 128)));

  // The refused calls get the filled `defaults` as their output, so that the last check can show
  // that they wrote nothing.
  EXPECT_THAT(TranslateZtnrSharpener(*block, {}, &defaults), IsRefused("LUT is null"));
  EXPECT_THAT(TranslateZtnrSharpener(*block, std::vector<float>(256, 1), &defaults), IsRefused("LUT size is wrong"));
  EXPECT_EQ(defaults.soft_clip_conf, 0x0200830d);
}

TEST(ZtnrSharpenerTest, ToneMappingMovesAndScalesTheNoise) {
  const auto block =
      SampleBlock("ZtnrSharpenerTuning",
                  "dynamic_param { noise_model_lut_level_2_y: [0.1, 0.1, 0.1, 0.1, 0.1, 0.2, 0.2, 0.4, 0.4] "
                  "noise_model_lut_level_3_y: [0.5, 0.5, 0.5, 0.5, 0.5, 0.5, 0.5, 0.5, 0.5] }");
  ZsharpTuningParams out;
  ASSERT_OK(TranslateZtnrSharpener(*block, std::vector<float>(257, 2), &out));
  // White came from 0.5, which lies between the points 5 and 6; the point 5 came from below the point 4.
  EXPECT_NEAR(Points(out.noise_model_lut_lv2y)[8], 2 * 205, 1);
  EXPECT_NEAR(Points(out.noise_model_lut_lv2y)[5], 2 * 102, 1);
  // Point 0 is not scaled and keeps 512. The others would be 2 x 512 = 1024 and are held at 1023.
  EXPECT_THAT(Points(out.noise_model_lut_lv3y), ElementsAre(512, 1023, 1023, 1023, 1023, 1023, 1023, 1023, 1023));
}

}  // namespace
}  // namespace rezaz
