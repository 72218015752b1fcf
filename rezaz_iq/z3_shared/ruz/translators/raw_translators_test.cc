// The translators of the blocks that work on the raw image, in the pre-processor and in the statistics engine.
#include <cmath>
#include <span>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/silo/hardware/socs/ruz/registers/ruz_z3aa_generic_regvals.h"
#include "rezaz_iq/z3_shared/isp_lsc_tuning_block.h"
#include "rezaz_iq/z3_shared/ruz/protos/sensor_gamma_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/translators/bayer_pattern_util.h"
#include "rezaz_iq/z3_shared/ruz/translators/blc_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/disparity_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/dpc_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/lsc_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/lsc_stats_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/register_words.h"
#include "rezaz_iq/z3_shared/ruz/translators/sensor_gamma_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/test_support/sample_tuning.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_test_util.h"

namespace rezaz {
namespace {

using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::ElementsAreArray;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

using zeruzeve::Camera2Api;

// Two hardware numberings of the same four patterns disagree: RGGB is 1 as a pixel order but 0 in
// the statistics engine. The table pins both, so that one can't be used for the other unnoticed.
TEST(BayerPatternTest, EveryNumberingKeepsTheColours) {
  const struct {
    ColorFilterArrangement arrangement;
    zeruzeve::BayerPattern pattern;
    uint32_t pixel_order;
    uint32_t statistics_type;
  } cases[] = {
      {ColorFilterArrangement::kRggb, zeruzeve::RGGB, 1, 0},
      {ColorFilterArrangement::kBggr, zeruzeve::BGGR, 2, 3},
      {ColorFilterArrangement::kGrbg, zeruzeve::GRBG, 0, 1},
      {ColorFilterArrangement::kGbrg, zeruzeve::GBRG, 3, 2},
  };
  for (const auto& c : cases) {
    EXPECT_THAT(ColorFilterArrangementToBayerPattern(c.arrangement), IsOkAndHolds(c.pattern));
    EXPECT_EQ(BayerPatternToPixelOrder(c.pattern), c.pixel_order);
    EXPECT_EQ(BayerPatternToZ3aaBayerType(c.pattern), c.statistics_type);
    // This numbering is expected to equal the statistics engine's, not BayerPatternToPixelOrder's,
    // despite the similar name.
    EXPECT_EQ(BayerPatternToZtnrPixelOrder(c.pattern), c.statistics_type);
  }
  EXPECT_THAT(ColorFilterArrangementToBayerPattern(ColorFilterArrangement::kMono), IsRefused("not convertible"));
  LogCapture log;
  // A pattern outside the enum is logged and becomes 0, which is also the number of GRBG, so only
  // the log tells the two apart.
  EXPECT_EQ(BayerPatternToPixelOrder(static_cast<zeruzeve::BayerPattern>(7)), 0);
  EXPECT_THAT(log.text(), HasSubstr("Invalid bayer_pattern: "));
}

// The tens name the channel, the ones the entry.
std::shared_ptr<const TuningBlock> TellingBlackLevels() {
  return SampleBlock("BlcTuning",
                     "dynamic_param { offsets_r: [10, 11, 12, 13] offsets_gr: [20, 21, 22, 23] "
                     "offsets_gb: [30, 31, 32, 33] offsets_b: [40, 41, 42, 43] }");
}

// 0x7c00 is 32768 - 1024, a black level of 64 at 10 bits scaled by 16. 0x444 is 1092, or 1024 /
// 960 with 10 fractional bits: the gain that stretches the remaining 960 codes back over 1024.
TEST(BlcTest, DefaultWords) {
  IppBlcRegisters out;
  ASSERT_OK(GetDefaultBlc(&out));
  const auto words = RecordWords(out);
  EXPECT_THAT(std::span(words).first(3), ElementsAre(0, 6, 4));
  EXPECT_THAT(out.blc_periodic_offsets_before_gain, Each(0x7c00));
  EXPECT_THAT(out.blc_periodic_gains, Each(0x444));
}

// The 16 slots are a 4x4 tile read row by row. In a plain Bayer tile the entries of a channel are
// its four pixels in that order, so RGGB starts R0 Gr0 R1 Gr1 and its second row Gb0 B0 Gb1 B1. In
// a quad Bayer tile each channel fills a 2x2 corner instead.
TEST(BlcTest, PutsEachLevelAtItsPixels) {
  const struct {
    zeruzeve::BayerPattern pattern;
    zeruzeve::SensorType type;
    std::array<int, 16> levels;
  } cases[] = {
      {zeruzeve::RGGB, zeruzeve::SENSOR_TYPE_BAYER, {10, 20, 11, 21, 30, 40, 31, 41, 12, 22, 13, 23, 32, 42, 33, 43}},
      {zeruzeve::BGGR, zeruzeve::SENSOR_TYPE_BAYER, {40, 30, 41, 31, 20, 10, 21, 11, 42, 32, 43, 33, 22, 12, 23, 13}},
      {zeruzeve::RGGB,
       zeruzeve::SENSOR_TYPE_QUAD_BAYER,
       {10, 11, 20, 21, 12, 13, 22, 23, 30, 31, 40, 41, 32, 33, 42, 43}},
  };
  for (const auto& c : cases) {
    IppBlcRegisters out;
    ASSERT_OK(TranslateBlc(*TellingBlackLevels(), {c.pattern, c.type, 14}, &out));
    // At 14 bits the levels are not scaled, so each offset is simply 32768 minus the level.
    for (int slot = 0; slot < 16; ++slot)
      EXPECT_EQ(32768 - out.blc_periodic_offsets_before_gain[slot], c.levels[slot]) << slot;
  }
  // The result follows the pattern's own pixel order, with the first entry of each channel: GRBG
  // gives Gr, R, B, Gb.
  EXPECT_THAT(GetBlcBlackLevel(*TellingBlackLevels(), zeruzeve::GRBG), ElementsAre(20, 10, 40, 30));
  EXPECT_THAT(GetBlcBlackLevel(*TellingBlackLevels(), zeruzeve::GBRG), ElementsAre(30, 40, 10, 20));
  LogCapture log;
  // A block that holds another tuning gives the level 64 at each pixel instead of an error.
  EXPECT_THAT(GetBlcBlackLevel(*SampleBlock("DpcTuning"), zeruzeve::RGGB), Each(64));
}

// The sample's level of 64 leaves 960 of 1024 codes at 10 bits, a stretch of 1.06667. A digital
// gain of 15 makes the total exactly 16, which is 8192 with the 9 fractional bits that go with a
// shift of 5.
TEST(BlcTest, GainsFollowTheDigitalGainUpToTheCap) {
  const auto block = SampleBlock("BlcTuning");
  IppBlcRegisters out;
  ASSERT_OK(TranslateBlc(*block, {.sensor_bit_depth = 10, .digital_gain = 15}, &out));
  EXPECT_EQ(out.blc_periodic_gain_shift, 5);
  EXPECT_THAT(out.blc_periodic_gains, Each(8192));

  LogCapture log;
  // 40 * 1.06667 would be 42.67. The expected 16384 is 32 with 9 fractional bits, and the log
  // names both factors.
  ASSERT_OK(TranslateBlc(*block, {.sensor_bit_depth = 10, .digital_gain = 40}, &out));
  EXPECT_THAT(out.blc_periodic_gains, Each(16384));
  EXPECT_THAT(log.text(), HasSubstr("capped to kMaxDigitalGain: 40 1.06667"));

  // Above 14 bits the level is scaled down: 64 / 4 = 16.
  ASSERT_OK(TranslateBlc(*block, {.sensor_bit_depth = 16}, &out));
  EXPECT_THAT(out.blc_periodic_offsets_before_gain, Each(32768 - 16));
  EXPECT_THAT(TranslateBlc(*block, {.sensor_bit_depth = 17}, &out), IsRefused("hardware pipeline 17"));
  // 6 bits have 64 codes, and the black level of 64 takes them all, so no stretch could be
  // computed.
  EXPECT_THAT(TranslateBlc(*block, {.sensor_bit_depth = 6}, &out), IsRefused("leaves no range"));
  EXPECT_THAT(TranslateBlc(*block, {.sensor_bit_depth = 10, .digital_gain = 0.99f}, &out), IsRefused("1.0f 0.99"));
}

// At 10 bits the levels are scaled by 32, to a full scale of 32768. Red keeps the sample's 64 and
// gives 2048, the negative level rises to 0, 512 gives 16384 and 1024 gives the full 32768.
TEST(BlcTest, StatisticsEngine) {
  const auto block = SampleBlock("BlcTuning", "dynamic_param { offsets_gr: -3 offsets_gb: 512 offsets_b: 1024 }");
  const BlcInputs inputs = {.bayer_pattern = zeruzeve::BGGR, .sensor_bit_depth = 10, .digital_gain = 2};
  BlcConfigValue blc;
  ASSERT_OK(TranslateBlc(*block, inputs, &blc));
  EXPECT_TRUE(blc.GetSwBlcEnable());
  EXPECT_EQ(blc.GetSwBlcBayerType(), 3);
  EXPECT_THAT((std::array{blc.GetSwBlcParamOffsetR(), blc.GetSwBlcParamOffsetGr(), blc.GetSwBlcParamOffsetGb(),
                          blc.GetSwBlcParamOffsetB()}),
              ElementsAre(2048, 0, 16384, 32768));

  LogCapture log;
  DgConfigValue dg;
  // The gains have 16 fractional bits. Red is 2 * 1024 / 960 * 65536 = 139810; the green without a
  // black level keeps the digital gain of 2; the green that loses half its range gets 4. Blue has
  // no range left, and its word is 1.
  ASSERT_OK(TranslateBlc(*block, inputs, &dg));
  EXPECT_THAT(
      (std::array{dg.GetSwDgainChannel(0), dg.GetSwDgainChannel(1), dg.GetSwDgainChannel(2), dg.GetSwDgainChannel(3)}),
      ElementsAre(139810, 2 << 16, 4 << 16, 1));
  // NaN makes each ordered comparison false, so a plain test for "gain < 1" would let it through.
  EXPECT_THAT(TranslateBlc(*block, {.sensor_bit_depth = 10, .digital_gain = NAN}, &dg), IsRefused("lower than 1"));
  EXPECT_THAT(TranslateBlc(*block, {.sensor_bit_depth = 16}, &dg), IsRefused("z3aa pipeline!16"));
  // At 9 bits the scale is 64, so blue's 1024 becomes the 65536 in the message, twice the full
  // scale that was still accepted above.
  EXPECT_THAT(TranslateBlc(*block, {.sensor_bit_depth = 9}, &blc), IsRefused("stretch gain! 65536"));
}

// The three edits go below the range, above it, and below the preceding point at the end of the
// curve; the other points stay on the sample's straight line.
TEST(SensorGammaTest, LimitsTheCurveAndEndsWithAStep) {
  using zeruzeve::brackenfold::SensorGammaTuning;
  const auto block = EditedSampleBlock("SensorGammaTuning", [](auto& message) {
    auto& curve = *static_cast<SensorGammaTuning&>(message).mutable_dynamic_param()->mutable_gamma_y();
    curve[0] = -1;
    curve[1] = 2.5f;
    curve[128] = 0.98f;
  });
  IppSensorGammaRegisters ipp;
  ASSERT_OK(TranslateSensorGammaPro(*block, &ipp, true));
  // 2.5 would be 40960 and stops at 32767, while the untouched third point is 2 / 128 * 16384 =
  // 256.
  EXPECT_THAT(std::span(ipp.sensor_gamma_r_gamma_tbl).first(3), ElementsAre(0, 32767, 256));
  // The last entry is a step from the one before. 0.98 is 16056, less than the 16256 before it, so
  // the step is 0 and not negative.
  EXPECT_THAT(std::span(ipp.sensor_gamma_r_gamma_tbl).last(2), ElementsAre(16256, 0));

  LinearizationConfigValue config;
  LinearizationLut lut;
  ASSERT_OK(TranslateSensorGamma(*block, zeruzeve::GBRG, &config, &lut, true));
  EXPECT_TRUE(config.GetSwLinearizationEnable());
  EXPECT_EQ(config.GetSwLinearizationBayerType(), 2);
  // Here 1.0 is 32768, which is also the limit. Each row repeats its value for the channels, and
  // the third is 2 / 128 * 32768 = 512.
  EXPECT_THAT(std::span(lut.entries).first(3), ElementsAre(Each(0), Each(32768), Each(512)));
}

// The tuning must be enabled, or the translator would return before it looks for the curve and the
// table would stay zero.
TEST(SensorGammaTest, WithoutACurveItIsLinear) {
  zeruzeve::brackenfold::SensorGammaTuning tuning;
  tuning.set_enable(true);
  LogCapture log;
  IppSensorGammaRegisters out;
  IppSensorGammaFixedRegisters fixed;
  ASSERT_OK(TranslateSensorGammaPro(*MakeTuningBlock(tuning), &out, true));
  ASSERT_OK(GetDefaultSensorGammaPro(&fixed));
  // Equal x and y tables mean that each input maps to itself. Both end with the step 16384 - 16256
  // = 128.
  EXPECT_EQ(out.sensor_gamma_r_gamma_tbl, fixed.sensor_gamma_x_pnts_tbl);
  EXPECT_THAT(std::span(fixed.sensor_gamma_x_pnts_tbl).last(2), ElementsAre(16256, 128));
  EXPECT_THAT(log.text(), HasSubstr("Set it to linear."));
}

// Reads one gain back from the packed table. A group is 32 bytes with 16 gains of 15 bits, lowest
// bit first, and a row is 17 groups, or 544 bytes. Gains cross byte borders: the one with index 4
// starts at bit 60, which is bit 4 of byte 7.
uint32_t GainAt(const LscGainTable& table, int group_row, int group_column, int index) {
  uint32_t value = 0;
  for (int bit = 0; bit < 15; ++bit) {
    const int position = 15 * index + bit;
    value |= (table.bytes[544 * group_row + 32 * group_column + position / 8] >> position % 8 & 1) << bit;
  }
  return value;
}

// The grid has 33 by 25 nodes, so node 33 starts the second row and 824 is the last. The gains are
// set so that each channel, both limits, NaN and the far corner can be told apart in both outputs.
TEST(LscTest, BothFormsOfOneGrid) {
  IspLscTuningBlock block;
  ASSERT_OK(block.ResizeLscTables({33, 25}));
  zeruzeve::LscTables& tables = *block.MutableLscTables();
  for (int node = 0; const float gain : {2.0f, 0.5f, 9.0f, -10.0f, NAN}) tables.set_lsc_grid_gain_r(node++, gain);
  tables.set_lsc_grid_gain_gr(33, 1.5f);
  tables.set_lsc_grid_gain_gb(34, 1.25f);
  tables.set_lsc_grid_gain_b(824, 3);
  const LscInputs inputs = {zeruzeve::BGGR, 4000, 3000};

  IppCgrasRegisters ipp;
  ASSERT_OK(TranslateLsc(block, inputs, &ipp));
  const auto words = RecordWords(ipp);
  EXPECT_THAT(std::span(words).first(11), ElementsAre(0, 2, 8390, 0, 0, FieldPair(14, -2000, -1500), 0, 0, 5, 8391, 0));
  std::array<int32_t, 6> red;
  // Red sits in bits 12 to 23 of a node's second word. Shifting left by 8 drops what lies above it
  // and puts its sign bit on top, so the arithmetic shift right by 20 extends the sign.
  for (size_t node = 0; node < red.size(); ++node) red[node] = static_cast<int32_t>(ipp.lut[2 * node + 1] << 8) >> 20;
  // The code is (gain - 1) * 256: 2 gives 256 and 0.5 gives -128. The gains 9 and -10 stop at the
  // limits of 12 signed bits, NaN gives 0, and so does the sixth node, which was not set.
  EXPECT_THAT(red, ElementsAre(256, -128, 2047, -2048, 0, 0));
  // Whole words are compared, which also shows that the neighbouring channel is 0. The first green
  // is in the upper field of the first word, the second green in its lower field, and blue in the
  // lower field of the second word.
  EXPECT_THAT((std::array{ipp.lut[2 * 33], ipp.lut[2 * 34], ipp.lut[2 * 824 + 1]}), ElementsAre(128 << 12, 64, 512));

  LscConfigValue config;
  LscGainTable table;
  ASSERT_OK(TranslateLsc(block, inputs, &config, &table));
  // The sizes count pairs of pixels: 2000 / 32 = 62.5 is rounded up to 63 so that the grid covers
  // the image, and the 16 pairs of excess are split into an offset of 8. In height, 24 * 63 - 1500
  // = 12 gives 6. The reciprocal is 65536 / 63.
  EXPECT_THAT(
      (std::array{config.GetSwLscGridCellWidth(), config.GetSwLscGridCellHeight(),
                  config.GetSwLscGridCellWidthReciprocal(), config.GetSwLscOffsetX(), config.GetSwLscOffsetY()}),
      ElementsAre(63, 63, 1040, 8, 6));
  // A group holds 2 by 2 nodes with four channels each, and 4096 is a gain of 1. Index 9 is the
  // first green of the node below, and 14 the second green of the node diagonally opposite.
  EXPECT_EQ(GainAt(table, 0, 0, 0), 8192);
  // This form has no gains below 1, so 0.5 is raised to 4096.
  EXPECT_EQ(GainAt(table, 0, 0, 4), 4096);
  EXPECT_EQ(GainAt(table, 0, 1, 0), 32767);
  EXPECT_EQ(GainAt(table, 0, 0, 9), 6144);
  EXPECT_EQ(GainAt(table, 0, 0, 14), 5120);
  // The last group has only one node inside the grid; its other three places repeat that node's
  // gain.
  for (const int blue : {3, 7, 11, 15}) EXPECT_EQ(GainAt(table, 12, 16, blue), 12288);
  // 192 pixels are 96 pairs, which would make cells only 3 wide.
  EXPECT_THAT(TranslateLsc(block, {zeruzeve::RGGB, 192, 3000}, &config, &table), IsRefused("cell_width"));
}

// Sixty-four steps of 62 cover 3968 of 4032 pixels, and half of the remaining 64 is the start at
// 32. In height, 48 * 62 = 2976 leaves 48, hence 24.
TEST(LscStatsTest, CentresItsGrid) {
  const auto block =
      SampleBlock("LscStatsTuning", "static_param { luma_coeff_r: 0.299 luma_coeff_gr: 2.5 luma_coeff_b: -0.1 }");
  LscStatsConfigValue out;
  ASSERT_OK(TranslateLscStats(*block, {zeruzeve::BGGR, 4032, 3024}, &out));
  EXPECT_THAT((std::array{out.GetSwLscStatsParamRoiCellWidth(), out.GetSwLscStatsParamRoiCellHeight(),
                          out.GetSwLscStatsParamRoiStartX(), out.GetSwLscStatsParamRoiStartY()}),
              ElementsAre(62, 62, 32, 24));
  // The coefficients have 8 fractional bits: 0.299 gives 76.5, so 77. 2.5 would be 640 and stops
  // at 511, the negative one becomes 0, and the second green keeps the sample's value.
  EXPECT_THAT((std::array{out.GetSwLscStatsParamLumaCoeffR(), out.GetSwLscStatsParamLumaCoeffGr(),
                          out.GetSwLscStatsParamLumaCoeffGb(), out.GetSwLscStatsParamLumaCoeffB()}),
              ElementsAre(77, 511, 64, 0));
  EXPECT_EQ(out.GetSwLscStatsParamSaturationThreshold(), 30000);
  // The smallest size that is accepted; one pixel less in either direction is refused below.
  EXPECT_OK(TranslateLscStats(*block, {zeruzeve::RGGB, 256, 192}, &out));
  EXPECT_THAT(TranslateLscStats(*block, {zeruzeve::RGGB, 255, 192}, &out), IsRefused("cell_width"));
  EXPECT_THAT(TranslateLscStats(*block, {zeruzeve::RGGB, 16512, 192}, &out), IsRefused("cell_width"));
  EXPECT_THAT(TranslateLscStats(*block, {zeruzeve::RGGB, 256, 191}, &out), IsRefused("cell_height"));
}

TEST(DisparityTest, DefaultWords) {
  IppReconstDisparityRegisters out;
  IppReconstRegisters fixed;
  ASSERT_OK(GetDefaultDisparity(&out, &fixed));
  EXPECT_THAT(RecordWords(out), ElementsAre(0, 0x201d1, 0x11, 0x1f, 256, 256, 192, 192, 10, 10, 0xa20, 4032, 3024));
  // The written-out array type makes the record's length part of the test: a member added or
  // removed stops it from compiling.
  const std::array<uint32_t, 146> words = RecordWords(fixed);
  EXPECT_THAT((std::array{words[0], words[49], words[58], words[78], words[143]}),
              ElementsAre(16383, 1, 0x3ff0, 11489, 6));
}

TEST(DisparityTest, StatisticsEngine) {
  GreenImbalanceConfigValue config;
  GreenImbalanceLut lut;
  ASSERT_OK(
      TranslateDisparity(*SampleBlock("DisparityTuning"), {.bayer_width = 4001, .bayer_height = 3000}, &config, &lut));
  EXPECT_EQ(config.GetSwGreenImbalanceCenterX(), 2000);
  EXPECT_EQ(config.GetSwGreenImbalanceCenterY(), 1500);
  EXPECT_EQ(lut.lines[0][2], 24);
  EXPECT_EQ(lut.lines[32][0], 1512);
  EXPECT_EQ(lut.lines[17][4], 0);
  EXPECT_EQ(lut.lines[17][6], 1);
  // The width is left out on purpose, so its default has to be refused.
  EXPECT_THAT(TranslateDisparity(*SampleBlock("DisparityTuning"), {.bayer_height = 3000}, &config, &lut),
              IsRefused("not positive"));
}

TEST(DpcTest, DefaultWords) {
  IppBpcRegisters out;
  IppBpcFixedRegisters fixed;
  ASSERT_OK(GetDefaultDpc(&out, &fixed));
  // Two neighbouring 16-bit members share a word, the earlier one in the low half, as RecordWords
  // lays them out.
  const auto pair = [](int low, int high) { return FieldPair(16, low, high); };
  EXPECT_THAT(RecordWords(out), ElementsAreArray<uint32_t>({0,
                                                            0x11,
                                                            32,
                                                            32,
                                                            2,
                                                            pair(0, 4032),
                                                            pair(3024, 1),
                                                            pair(0, 4032),
                                                            3024,
                                                            pair(480, 640),
                                                            pair(880, 1200),
                                                            1600,
                                                            0xdcc8c0b8,
                                                            240,
                                                            pair(224, 384),
                                                            pair(624, 1024),
                                                            1328,
                                                            pair(184, 224),
                                                            pair(384, 544),
                                                            768,
                                                            0x24201c18,
                                                            40,
                                                            0x24201c18,
                                                            40,
                                                            pair(224, 160),
                                                            pair(384, 464),
                                                            544,
                                                            1}));
  // As with the disparity record, the type pins the number of words.
  const std::array<uint32_t, 39> words = RecordWords(fixed);
  EXPECT_THAT((std::array{words[0], words[6], words[19], words[23], words[38]}),
              ElementsAre(pair(4000, 2200), 0x4000, 0xa0100, 0x6423c24, 64));
}

TEST(DpcTest, StatisticsEngine) {
  DpcConfigValue out;
  ASSERT_OK(TranslateDpc(*SampleBlock("DpcTuning", "dynamic_param { z3aa_dpc_threshold: 0.25 }"),
                         {.bayer_width = 8, .bayer_height = 8}, &out));
  EXPECT_TRUE(out.GetSwDpcEnable());
  EXPECT_THAT((std::array<int, 6>{out.GetSwDpcLowerBoundMultiplier(), out.GetSwDpcUpperBoundMultiplier(),
                                  out.GetSwDpcLargerThanMeanThreshold(), out.GetSwDpcSmallerThanMeanThreshold(),
                                  out.GetSwDpcRangeMultiplier(), out.GetSwDpcGradientMultiplier()}),
              ElementsAre(29, 5, 4916, 3686, 14, 24));
}

// Each block gets a tuning of another kind. Success and an empty log together show that the tuning
// is not even looked up when the mode is off.
TEST(RawTranslatorsTest, AModeThatIsOffBypassesWithoutTheTuning) {
  const auto other = SampleBlock("BlcTuning");
  LogCapture log;
  IppCgrasRegisters shading;
  ASSERT_OK(TranslateLsc(*other, {.shading_mode = Camera2Api::CAMERA2_MODE_OFF}, &shading));
  EXPECT_EQ(shading.cgras_bypass_reg, 1);

  // The mask level is set beforehand to show that a bypass leaves the record's other members as
  // they were.
  IppBpcRegisters defects = {.dspcltop_max_mask_level = 2};
  ASSERT_OK(TranslateDpc(*other, {.hot_pixel_mode = Camera2Api::CAMERA2_MODE_OFF}, &defects));
  EXPECT_EQ(defects.dspcltop_bypass, 0x11);
  EXPECT_EQ(defects.dspcltop_max_mask_level, 2);

  IppSensorGammaRegisters gamma;
  ASSERT_OK(TranslateSensorGammaPro(*other, &gamma, false));
  EXPECT_EQ(gamma.sensor_gamma_bypass, 1);
  EXPECT_THAT(log.text(), IsEmpty());
}

}  // namespace
}  // namespace rezaz
