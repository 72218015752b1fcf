// The translators of tone curves and colours.
#include <cmath>
#include <span>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/android/utils.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/silo/hardware/socs/ruz/registers/ruz_z3aa_generic_regvals.h"
#include "rezaz_iq/z3_shared/ruz/protos/clut_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/gamma_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/clut_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/csc_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/gamma_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/ltm_gamma_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/ltm_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/register_words.h"
#include "rezaz_iq/z3_shared/ruz/translators/test_support/sample_tuning.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_test_util.h"

namespace rezaz {
namespace {

using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::ElementsAreArray;
using ::testing::FieldsAre;

using zeruzeve::brackenfold::ClutTuning;
using zeruzeve::brackenfold::GammaTuning;

TEST(CscTest, ImagePipe) {
  CscRegisters out;
  CscLimitRegisters limits;
  ASSERT_OK(GetDefaultCsc(&out, &limits));
  EXPECT_THAT(RecordWords(out), ElementsAre(0, 0x1323, 0x7534, 0x2000, 0x2591, 0x6acc, 0x6534, 0x074c, 0x2000, 0x7acc,
                                            0, 8192, 8192, 0, 1, 0));
  EXPECT_THAT(RecordWords(limits), ElementsAre(0, 16383, 0, 16383, 0, 16383, 1, 0x02010201, 8));

  const auto block = SampleBlock("RgbYuvConversionTuning",
                                 "enable: false static_param { rgb2yuv_offsets: [-0.25, 0, 0] "
                                 "rgb2yuv_coefficients: [1.5, -1, 0, 0, 0, 0, 0, 0, 0] }");
  ASSERT_OK(TranslateCsc(*block, {14, 10, 1}, &out));
  EXPECT_THAT(RecordWords(out), ElementsAre(1, 0x3fff, 0, 0, 0x4000, 0, 0, 0, 0, 0, 0xf000, 0, 0, 1, 0, 1));
  EXPECT_THAT(TranslateCsc(*block, {8, 10}, &out), IsRefused("input bit depth: 108"));
  EXPECT_THAT(TranslateCsc(*block, {14, 10, 2}, &out), IsRefused("format is wrong: 2"));
}

TEST(CscTest, StatisticsEngine) {
  CscConfigValue out;
  ASSERT_OK(GetDefaultCsc(&out));
  EXPECT_TRUE(out.GetSwCscEnable());
  EXPECT_THAT((std::array{out.GetSwCscParamMatrixRY(), out.GetSwCscParamMatrixGY(), out.GetSwCscParamMatrixBY(),
                          out.GetSwCscParamMatrixRU(), out.GetSwCscParamMatrixGU(), out.GetSwCscParamMatrixBU(),
                          out.GetSwCscParamMatrixRV(), out.GetSwCscParamMatrixGV(), out.GetSwCscParamMatrixBV()}),
              ElementsAre(1225, 2404, 467, -691, -1357, 2048, 2048, -1715, -333));
}

std::shared_ptr<const TuningBlock> Gamma(const std::function<void(GammaTuning&)>& edit) {
  return EditedSampleBlock("GammaTuning", [&](auto& message) { edit(static_cast<GammaTuning&>(message)); });
}

TEST(GammaTest, TunedCurve) {
  GammaRgbRegisters defaults;
  GammaRgbPedestalRegisters pedestal;
  ASSERT_OK(GetDefaultGamma(&defaults, &pedestal));
  const auto& green = defaults.gamma_rgb_g_gamma_tbl;
  EXPECT_THAT(std::span(green).first(5), ElementsAre(0, 2474, 3390, 4077, 4646));
  EXPECT_THAT((std::array{green[16], green[32], green[48], green[63], green[64]}),
              ElementsAre(8725, 11956, 14376, 16267, 117));
  EXPECT_THAT(std::span(defaults.gamma_rgb_x_pnts_tbl).last(2), ElementsAre(63 * 256, 256));

  const auto block = Gamma([](GammaTuning& tuning) {
    auto& red = *tuning.mutable_dynamic_param()->mutable_gamma_r();
    red[0] = -0.01f;
    red[61] = 2.01f;
    red[62] = 1.5f;
    red[63] = 1;
    red[64] = 0.99f;
  });
  GammaRgbRegisters out;
  TonemapCurveData applied;
  ASSERT_OK(TranslateGamma(*block, {}, &out, &applied));
  EXPECT_EQ(out.gamma_rgb_r_gamma_tbl[0], 0);
  EXPECT_THAT(std::span(out.gamma_rgb_r_gamma_tbl).last(4), ElementsAre(16384, 16384, 16384, 164));
  EXPECT_EQ(out.gamma_rgb_r_delta_sign, 1);
  EXPECT_EQ(out.gamma_rgb_b_delta_sign, 0);
  ASSERT_EQ(applied.green.size(), 64);
  EXPECT_NEAR(applied.green[21].y, std::pow(1 / 3.0, 1 / 2.2), 1e-4);
  EXPECT_THAT(applied.red.back(), FieldsAre(1, 0.99f));

  const auto falling = Gamma([](GammaTuning& tuning) {
    tuning.mutable_static_param()->set_gamma_x(63, 0.99f);
    tuning.mutable_static_param()->set_gamma_x(64, 0.98f);
  });
  EXPECT_THAT(TranslateGamma(*falling, {}, &out, &applied),
              IsRefused("gamma_x[64] must be larger than [63] in tuning data. 0.98 0.99"));
}

TEST(GammaTest, ContrastCurveReplacesTheTuning) {
  const auto other = SampleBlock("BlcTuning");
  TonemapConfig config = {
      TonemapMode::kContrastCurve,
      {.red = {{0, 0}, {1, 1}}, .green = {{0, 1}, {1, 0}}, .blue = {{0.2f, 0.4f}, {0.4f, 0.8f}, {0.6f, 0.9f}}}};
  GammaRgbRegisters out;
  TonemapCurveData applied;
  ASSERT_OK(TranslateGamma(*other, config, &out, &applied));
  EXPECT_EQ(applied, config.curve);
  EXPECT_EQ(out.gamma_rgb_r_gamma_tbl, out.gamma_rgb_x_pnts_tbl);
  EXPECT_THAT(std::span(out.gamma_rgb_r_gamma_tbl).first(3), ElementsAre(0, 252, 504));
  EXPECT_THAT((std::array{out.gamma_rgb_g_gamma_tbl[0], out.gamma_rgb_g_gamma_tbl[64]}), ElementsAre(16384, 252));
  EXPECT_EQ(out.gamma_rgb_g_delta_sign, 1);
  const auto& blue = out.gamma_rgb_b_gamma_tbl;
  EXPECT_THAT((std::array{blue[1], blue[26], blue[52], blue[63]}), ElementsAre(504, 13107, 16384, 16384));

  config.curve.red.push_back({0.5f, 0.5f});
  EXPECT_THAT(TranslateGamma(*other, config, &out, &applied),
              IsRefused("tonemap_curve.red[2].x must be larger than [1].x in tuning data. 0.5 1"));
  config.curve.blue.resize(1);
  EXPECT_THAT(TranslateGamma(*other, config, &out, &applied), IsRefused("at least 2 data"));
}

TEST(GammaTest, StatisticsEngineSamplesTheGreenCurve) {
  GammaConfigValue config;
  Z3aaGammaLut lut;
  ASSERT_OK(
      TranslateGamma(*SampleBlock("GammaTuning", "static_param { gamma_x: [0, 1] } dynamic_param { gamma_g: [0, 1] }"),
                     {}, &config, &lut));
  EXPECT_TRUE(config.GetSwGammaEnable());
  const auto& e = lut.entries;
  EXPECT_THAT((std::array{e[0], e[1], e[32], e[33], e[48], e[49], e[64], e[65], e[80], e[81]}),
              ElementsAre(0, 128, 4096, 4352, 8192, 8704, 16384, 17408, 32767, 0));
}

TEST(LtmGammaTest, FollowsTheGreenCurve) {
  LtmGammaRegisters out;
  LtmGammaStkRegisters stk;
  ASSERT_OK(GetDefaultLtmGamma(&out, &stk));
  EXPECT_THAT(out.ltm_gamma_sharp_gain_y_pnts_tbl,
              ElementsAreArray({4096,  4096,  4096,  6639,  7581,  8286,  8871,  9381,  9838,  10254, 10640,
                                10999, 11338, 11659, 11964, 12255, 12535, 12804, 13063, 13314, 13556, 13792,
                                14020, 14243, 14460, 14671, 14878, 15080, 15277, 15471, 15660, 724}));
  EXPECT_THAT(std::span(out.ltm_gamma_noise_gain_x_pnts_tbl).last(2), ElementsAre(61440, 4096));

  const auto short_line = Gamma([](GammaTuning& tuning) {
    tuning.set_enable(false);
    for (float& x : *tuning.mutable_static_param()->mutable_gamma_x()) x /= 2;
    *tuning.mutable_dynamic_param()->mutable_gamma_g() = tuning.static_param().gamma_x();
  });
  ASSERT_OK(TranslateLtmGamma(*SampleBlock("LtmTuning"), *short_line, &out));
  EXPECT_EQ(out.ltm_gamma_noise_gain_y_pnts_tbl[26], 4096 + 12288 * 3 / 4);
  EXPECT_EQ(out.ltm_gamma_bypass, 0);
  EXPECT_EQ(out.ltm_gamma_isp_ltm_gamma_config, 0);
  ASSERT_OK(TranslateLtmGamma(*SampleBlock("LtmTuning", "enable: false"), *short_line, &out));
  EXPECT_EQ(out.ltm_gamma_bypass, 1);
}

class LtmTest : public ::testing::Test {
 protected:
  using GridDesc = LocalToneMappingDataV1::GridDesc;

  void MakeIdentity(const GridDesc& desc) {
    ASSERT_OK_AND_ASSIGN(data_, HeapAllocateLocalToneMappingDataV1({.grid_dimensions_descriptor = desc}));
    data_->SetIdentity();
  }

  void Set(int x, int y, int bin, float slope, float bias) {
    const auto& strides = data_->grid().GetDesc().strides;
    auto* entry =
        static_cast<android::half*>(data_->grid().GetData()) + x * strides[0] + y * strides[1] + bin * strides[2];
    entry[0] = slope;
    entry[strides[3]] = bias;
  }

  Status Translate(const Rect& roi = Rect(0, 0, 4032, 3024)) {
    return TranslateLtm(*SampleBlock("LtmTuning"), roi, *data_, &out_);
  }

  std::unique_ptr<LocalToneMappingDataV1> data_;
  LtmRegisters out_;
};

TEST_F(LtmTest, DefaultIsTheIdentity) {
  LtmToneColorRegisters tone_color;
  ASSERT_OK(GetDefaultLtm(&out_, &tone_color));
  const auto words = RecordWords(out_);
  EXPECT_THAT(std::span(words).first(14), ElementsAre(0, 0, 0, 14, 0, 0, 0, 8, 16, 12, 260, 130, 260, 130));
  EXPECT_THAT(std::span(out_.ltm_slcgrid_lut).subspan(955, 6),
              ElementsAre(0x40004000, 0x40004000, 0x40004000, 0x40004000, 0, 0));
  EXPECT_EQ(PackWords<2>(tone_color.ltm_toneadj_lut).back(), 16384);
}

TEST_F(LtmTest, PacksEveryLayout) {
  const GridDesc layouts[] = {
      {{16, 9, 8, 2}, {2, 32, 288, 1}, 2},
      {{16, 9, 8, 2}, {2, 256, 32, 1}, 2},
      {{12, 9, 8, 2}, {1, 12, 108, 864}, 2},
  };
  for (const GridDesc& layout : layouts) {
    MakeIdentity(layout);
    Set(3, 2, 4, 1, 0.5f);
    Set(3, 2, 5, -1, 2.5f);
    Set(3, 2, 6, NAN, -INFINITY);
    out_.ltm_slcgrid_lut.fill(~0u);
    ASSERT_OK(Translate());
    const auto cell = [&](int start) { return std::span(out_.ltm_slcgrid_lut).subspan(start + 5 * (2 * 16 + 3), 5); };
    EXPECT_THAT(cell(0), ElementsAre(0x40004000, 0x40004000, 0xc0004000, 0x40000000, 0));
    EXPECT_THAT(cell(960), ElementsAre(0, 0, 0x7fff2000, 0x8000, 0));
    EXPECT_EQ(out_.ltm_slcgrid_lut[5 * 12], layout.sizes[0] == 16 ? 0x40004000 : 0);
  }
}

TEST_F(LtmTest, TheLargestSlopeChoosesThePrecision) {
  MakeIdentity(GridDesc::FromXyl(16, 12, 8));
  for (const auto& [slope, bits] :
       {std::pair{0.5f, 14}, {1.99f, 14}, {-2.0f, 13}, {100.0f, 8}, {8188.0f, 2}, {8192.0f, 1}, {INFINITY, 1}}) {
    Set(15, 11, 7, slope, 0);
    ASSERT_OK(Translate());
    EXPECT_EQ(out_.ltm_trans_slope_frac_bit, bits) << slope;
  }
}

TEST_F(LtmTest, Geometry) {
  MakeIdentity(GridDesc::FromXyl(16, 12, 8));
  ASSERT_OK(Translate(Rect(5000, 7, 5016, 7)));
  const auto words = RecordWords(out_);
  EXPECT_THAT(std::span(words).subspan(5, 9), ElementsAre(4095, 7, 8, 16, 12, 65535, 32768, 65535, 32768));
  for (const GridDesc& unhandled :
       {GridDesc::FromXyl(17, 12, 8), GridDesc::FromXyl(16, 13, 8), GridDesc::FromXyl(16, 12, 3)}) {
    MakeIdentity(unhandled);
    EXPECT_THAT(Translate(), IsRefused("Unhandled affine grid size"));
  }
}

TEST_F(LtmTest, StatisticsEngineGetsTheMeanGain) {
  MakeIdentity(GridDesc::FromXyl(2, 1, 4));
  for (int bin = 0; bin < 4; ++bin) Set(1, 0, bin, 2, 0);
  GtmConfigValue config;
  GtmLutValues lut;
  ASSERT_OK(TranslateLtm(*SampleBlock("LtmTuning"), *data_, &config, &lut));
  EXPECT_TRUE(config.GetSwGtmEnable());
  EXPECT_THAT(std::span(lut.entries).first(257), Each(3072));
  EXPECT_THAT(std::span(lut.entries).subspan(257), Each(0));
}

TEST(LtmDeltaYTest, CopiesItsTable) {
  LtmDeltaYConfig out;
  ASSERT_OK(TranslateLtm(*SampleBlock("LtmDeltaYTuning",
                                      "static_param { input_space: LINEAR post_ltm_curve: HLG_WITH_CONTRAST_CURVE } "
                                      "dynamic_param { lut: [1, 2, 3, 4, 5, 6, 7, 8] }"),
                         &out));
  EXPECT_TRUE(out.enable);
  EXPECT_EQ(out.input_space_code, LtmDeltaYConfig::InputSpace::kLinear);
  EXPECT_EQ(out.post_ltm_curve_code, LtmDeltaYConfig::PostLtmCurve::kHlgWithContrast);
  EXPECT_EQ(out.lut_size, 2);
  EXPECT_EQ(out.lut[7], 8);
}

TEST(ClutTest, DefaultWords) {
  ClutRegisters out;
  ASSERT_OK(GetDefaultClut(&out));
  const std::array<uint32_t, 3349> words = RecordWords(out);
  EXPECT_THAT(std::span(words).first(8), ElementsAre(0, 1, 0x400, 0x0400059c, 0x1d251ea0, 0x07170400, 0, 0x02004000));
  EXPECT_THAT((std::array{words[28], words[72], words[73], words[3348]}),
              ElementsAre(0x43f0, 0x43f0, 0x22a80200, 0x20080200));
}

TEST(ClutTest, PacksItsTables) {
  const auto block = EditedSampleBlock("ClutTuning", [](auto& message) {
    auto& tuning = static_cast<ClutTuning&>(message);
    auto& u = *tuning.mutable_dynamic_param()->mutable_lut_u();
    auto& v = *tuning.mutable_dynamic_param()->mutable_lut_v();
    std::tie(u[0], v[0], u[1]) = std::tuple(0.1f, -0.1f, 0.0f);
    std::tie(v[1], u[2], v[2]) = std::tuple(0.5f, -1023 / 2048.0f, NAN);
    v[4912] = 0.25f;
    tuning.mutable_static_param()->mutable_yuv2rgb()->set_matrix(0, 4);
    tuning.mutable_static_param()->mutable_yuv2rgb()->set_matrix(1, -5);
    tuning.mutable_static_param()->mutable_input_lut(1)->set_enable(true);
    tuning.mutable_static_param()->mutable_input_lut(1)->set_lut(63, 1);
  });
  ClutRegisters out;
  ASSERT_OK(TranslateClut(*block, &out, true));
  EXPECT_EQ(out.clut_en_config, 0b101);
  EXPECT_EQ(out.clut_matrix_yuv2rgb[0], 0x10000fff);
  EXPECT_EQ(out.clut_1dlut_u.back(), 1023 | 1 << 10);
  EXPECT_THAT(std::span(out.clut_3dlut_uv).first(2), ElementsAre(0x20066a66, 1023 | 1 << 10));
  EXPECT_EQ(out.clut_3dlut_uv.back(), 0x300c0300);
}

}  // namespace
}  // namespace rezaz
