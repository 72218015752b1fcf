// The generated classes against words that were worked out by hand.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <sstream>
#include <vector>

#include "rezaz/silo/hardware/socs/ruz/registers/ruz_z3aa_generic_regvals.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::StartsWith;
using enum Z3aaRegisterRevision;

// The size is in bytes, so the vector gets a quarter as many words. The object must already hold
// an image.
std::vector<uint32_t> Words(const auto& registers) {
  std::vector<uint32_t> words(registers.GetNativeSize() / sizeof(uint32_t));
  std::memcpy(words.data(), registers.GetNativeData(), registers.GetNativeSize());
  return words;
}

// Takes the group by value, so the conversion touches a copy and a test can ask one object for
// both revisions in turn.
std::vector<uint32_t> Words(auto group, Z3aaRegisterRevision revision) {
  group.ConvertToNative(revision);
  return Words(group);
}

// An image of that many words, all zero but those given.
std::vector<uint32_t> Sparse(int count, std::initializer_list<std::pair<int, uint32_t>> set) {
  std::vector<uint32_t> words(count);
  for (const auto& [index, word] : set) words[index] = word;
  return words;
}

// The template argument counts bytes, here 64 bits. A field is its first bit and width and, for an
// array, the element count and the distance between elements. {4, 2, 2, 4} takes bits 4-5 and 8-9,
// so {6, 2} fits into the gap while {9, 1} collides. {30, 34} ends exactly at bit 64, and {30, 35}
// runs one past it.
static_assert(FieldsFit<8>({{0, 4}, {4, 2, 2, 4}, {6, 2}, {30, 34}}));
static_assert(!FieldsFit<8>({{4, 2, 2, 4}, {9, 1}}));
static_assert(!FieldsFit<8>({{30, 35}}));

TEST(ValueGroupTest, FieldsCrossWordsAndLoseTheirHighBits) {
  FrameConfigValue config;
  // The field starts at bit 28 of word 0, so 0x328 leaves its low 8 there and 0x32 in word 1. kPro
  // has room for all of 0x2328 and shows 0x232.
  config.SetSwPicWidth(9000);  // 0x2328; 0x328 in thirteen bits
  config.SetSwFrameInBase(0xFFFFFFFF);
  config.SetSwLineBufferOffset(0x8001);
  EXPECT_THAT(Words(config, kB0), ElementsAre(0x80000000, 0xFF000032, 0x00FFFFFF, 0, 0, 0, 0x08001000));
  EXPECT_THAT(Words(config, kPro), ElementsAre(0x80000000, 0xFC000232, 0x03FFFFFF, 0, 0, 0, 0x00400000, 0x20));

  FrameConfigValue three_words;
  // All ones show a field's extent: 8 + 31 = 39 bits on kB0, and 6 + 32 + 5 = 43 bits over three
  // words on kPro.
  three_words.SetSwActiveIfs(~uint64_t{0});
  EXPECT_EQ(Words(three_words, kB0), Sparse(7, {{2, 0xFF000000}, {3, 0x7FFFFFFF}}));
  EXPECT_EQ(Words(three_words, kPro), Sparse(8, {{2, 0xFC000000}, {3, 0xFFFFFFFF}, {4, 0x1F}}));
}

// A setter accepts a field that one revision lacks, and the conversion leaves it out: the 3 is in
// word 2 on kB0 and nowhere on kPro.
TEST(ValueGroupTest, RevisionsSkipWhatTheyLack) {
  CsrSwRegistersValue global;
  global.SetSwCtxId(3);
  global.SetSwRgbTeeOutEnable(1, true);
  global.SetSwDisableCycleCount(true);
  EXPECT_EQ(Words(global, kB0), Sparse(33, {{2, 3}, {28, 1 << 30}}));
  EXPECT_EQ(Words(global, kPro), Sparse(22, {{19, 1 << 11}}));

  LinebufferConfigsValue lines;
  // kB0 has room for three offsets and kPro for five, so indices 3 and 4 vanish from the first
  // image without an error.
  for (int i = 0; i < 5; ++i) lines.SetLinebufferOffset(i, 0x1111 * (i + 1));
  EXPECT_THAT(Words(lines, kB0), ElementsAre(0x22221111, 0x3333));
  EXPECT_THAT(Words(lines, kPro), ElementsAre(0x22221111, 0x44443333, 0x5555));
}

// Negative numbers are cut to the field's width so that they can't spill into neighbouring bits:
// -3 is 0xD in the four bits of kB0 and 0x1D in the five of kPro. 2048 is bit 11 alone, which
// appears on kB0 and leaves no trace on kPro.
TEST(ValueGroupTest, WindowsAndSignedFields) {
  PdafStatsConfigValue pdaf;
  pdaf.SetSwPdafDisparityRangeStart(-3);
  pdaf.SetSwPdafStatsWindowsRoiX(2, 0x1FFF);
  pdaf.SetSwPdafStatsWindowsWidth(0, 2048);
  EXPECT_EQ(Words(pdaf, kB0), Sparse(27, {{1, 0xD << 2}, {4, 1 << 27}, {8, 0xF8000000}, {9, 0xFF}}));
  EXPECT_EQ(Words(pdaf, kPro), Sparse(30, {{1, 0x1D << 2}, {7, 0xFFE00000}, {8, 0x3}}));

  CdafStatsConfigValue cdaf;
  cdaf.SetSwCdafStatsHorizHighFirCoeff(0, -1);
  EXPECT_EQ(Words(cdaf, kB0), Sparse(62, {{20, 0xFFF << 17}}));
  EXPECT_EQ(Words(cdaf, kPro), Sparse(64, {{21, 0xFFF << 14}}));
}

TEST(ValueGroupTest, MembersShareOneImage) {
  WbgBdsMotionConfigsValue motion;
  motion.wbg.SetSwWbgParamGainGr(0xABCDE);
  motion.bds.SetSwBdsMonochrome(true);
  motion.motion_metering.SetSwMotionFilterCoeff(18, -1);
  // Coefficient 18 is the last one kB0 has, so this value reaches only the kPro image, where the
  // single set bit of -128 is bit 20 of word 17.
  motion.motion_metering.SetSwMotionFilterCoeff(24, -128);
  EXPECT_EQ(Words(motion, kB0), Sparse(17, {{0, 0xDE000000}, {1, 0xABC}, {3, 2}, {15, 0xFE000000}, {16, 1}}));
  EXPECT_EQ(Words(motion, kPro),
            Sparse(18, {{0, 0xDE000000}, {1, 0xABC}, {3, 2}, {15, 0xE0000000}, {16, 0x1F}, {17, 1 << 20}}));
}

TEST(ValueGroupTest, ImageIsKeptUntilTheRevisionChanges) {
  GammaConfigValue gamma;
  EXPECT_DEATH(gamma.GetNativeSize(), "GammaConfigValue native type was not set");
  EXPECT_DEATH(gamma.GetNativeData(), "GammaConfigValue native type was not set");

  gamma.SetSwGammaEnable(true);
  gamma.ConvertToNative(kPro);
  // Byte 7 is the top byte of word 1. Written by hand, it shows whether an image was kept or built
  // anew.
  gamma.GetNativeData()[7] = 0x80;
  gamma.SetSwGammaEnable(false);
  // The value 2 leaves the image alone, so the enable bit still reads 1 although the field was
  // cleared.
  gamma.ConvertToNative(static_cast<Z3aaRegisterRevision>(2));
  EXPECT_THAT(Words(gamma), ElementsAre(1, 0x80000000));
  // The same revision writes the fields into the existing image; a change of revision, as below,
  // starts from zeros.
  gamma.ConvertToNative(kPro);
  EXPECT_THAT(Words(gamma), ElementsAre(0, 0x80000000));
  gamma.ConvertToNative(kB0);
  EXPECT_THAT(Words(gamma, kPro), ElementsAre(0, 0));
}

TEST(ValueGroupTest, ColourConversionIsReadBackFromAnImage) {
  // Nineteen ones are -1 on kB0, where kPro has seventeen. In 0x57F0 the eight bits from 3 hold
  // 0xFE, which is -2, and those from 11 hold 10. On kPro the 0xFE starts at bit 25 of word 6, so
  // word 7 gets its last bit plus 10 << 1, or 0x15.
  const uint32_t words[9] = {0x0007FFFF, 0, 0, 0, 0, 0, 0, 0, 0x000057F0};
  native_b0::CscConfigValue image;
  std::memcpy(image.GetNativeData(), words, sizeof(words));

  CscConfigValue csc;
  csc.SetFromNativeB0(image);
  EXPECT_EQ(csc.GetSwCscParamMatrixRY(), -1);
  EXPECT_EQ(csc.GetSwCscParamChromaKernelHoriz(3), -2);
  EXPECT_EQ(csc.GetSwCscParamChromaKernelHorizNorm(), 10);
  EXPECT_EQ(Words(csc, kB0), Words(image));
  EXPECT_EQ(Words(csc, kPro), Sparse(9, {{0, 0x1FFFF}, {6, 0xFC000000}, {7, 0x15}}));
}

TEST(RecordTest, PacksAndReadsBack) {
  BlcConfigValue black;
  black.SetSwBlcParamOffsetGb(0x8001);
  black.SetSwBlcParamOffsetB(0xFFFF);
  // The first offset starts at bit 3 of word 1, so 0x8001 sets bits 3 and 18. The second follows
  // from bit 19 into word 2.
  EXPECT_THAT(Words(black), ElementsAre(0, 0xFFFC0008, 7));
  EXPECT_EQ(black.GetSwBlcParamOffsetGb(), 0x8001);

  OutputFormatterConfigValue formatter;
  formatter.SetSwOutputFormatterMatrix(0, -2);
  // 1024 is the sign bit of an eleven-bit field, so it reads back as -1024.
  formatter.SetSwOutputFormatterMatrix(2, 1024);
  formatter.SetSwImageOutBase(0, 0x80000001);
  EXPECT_EQ(Words(formatter), Sparse(9, {{0, 0x7FE << 3}, {1, 1 << 3}, {3, 1 << 30}, {4, 1 << 29}}));
  EXPECT_EQ(formatter.GetSwOutputFormatterMatrix(0), -2);
  EXPECT_EQ(formatter.GetSwOutputFormatterMatrix(2), -1024);
  EXPECT_EQ(formatter.GetSwImageOutBase(0), 0x80000001);

  BatchModeConfigValue batch;
  // Only four of the five bits fit, hence 0x3C0.
  batch.batch_mode_common.SetSwBatchModePdaf(0x1F);
  batch.batch_mode_bayer_addresses.SetSwOutputP2Offset(1, 7);
  batch.batch_mode_pdaf_addresses.SetSwPdafOutputBase(15, 9);
  EXPECT_EQ(Words(batch), Sparse(138, {{0, 0x3C0}, {7, 7}, {137, 9}}));

  SyncRecordValue sync;
  sync.SetSwShadowSetSelect(true);
  EXPECT_THAT(Words(sync), ElementsAre(0, 0, 4));
}

TEST(RecordTest, IndexOutOfRangeIsFatal) {
  EXPECT_DEATH(DgConfigValue().SetSwDgainChannel(4, 0), "sw_dgain_channel index out of range in DgConfigValue");
  EXPECT_DEATH(OutputFormatterConfigValue().GetSwImageOutStride(-1),
               "sw_image_out_stride index out of range in OutputFormatterConfigValue");
  EXPECT_DEATH(native_b0::LinebufferConfigsValue().SetLinebufferOffset(3, 0),
               "linebuffer_offset index out of range in LinebufferConfigsValue");
  // The message names the member that owns the field, not the class it was called on.
  EXPECT_DEATH(native_b0::WbgBdsMotionConfigsValue().SetSwMotionFilterCoeff(19, 0),
               "sw_motion_filter_coeff index out of range in MotionMeteringConfigValue");
}

TEST(PrintTest, RecordsListTheirArrays) {
  DgConfigValue gain;
  gain.SetSwDgBayerType(2);
  // Bit 24 lies beyond the channel's width and is lost, so 5 is printed.
  gain.SetSwDgainChannel(3, 0x1000005);
  std::ostringstream out;
  gain.Print(out, 4);
  EXPECT_EQ(out.str(),
            "    sw_dg_enable: 0\n    sw_dg_bayer_type: 2\n"
            "    sw_dgain_channel: [\n      0,\n      0,\n      0,\n      5,\n    ]\n");
  EXPECT_THAT(BatchModeConfigValue().ToString(),
              StartsWith("BatchModeConfigValue values:\n---------------------\n"
                         "batch_mode_common: {\n    sw_batch_mode_bayer_enable: 0\n"));
}

TEST(PrintTest, RegisterSetsNestTheirMembers) {
  EXPECT_THAT(PdafCsrConfigValue().ToString(),
              StartsWith("PdafCsrConfigValue values:\n---------------------\nhw_enable: {\n    enable: 0\n}\n"
                         "pdaf_if_config: {\n    sw_pdaf_image_width: 0\n"));

  ShadeletCsrConfigValue bayer;
  // Above the largest int32_t, so it has to be printed as unsigned.
  bayer.histogram[2].SetSwHistogramFrameId(4000000000);
  // Printing needs no conversion first, and it lists index 24 although kB0 lacks it.
  bayer.wbg_bds_motion.motion_metering.SetSwMotionFilterCoeff(24, -65);
  const std::string text = bayer.ToString();
  EXPECT_THAT(text, HasSubstr("}\nhistogram[2]: {\n    sw_histogram_frame_id: 4000000000\n"));
  EXPECT_THAT(text, HasSubstr("\n        sw_motion_filter_coeff[24]: -65\n        sw_motion_filter_shift: 0\n"
                              "    }\n}\nccm: {\n"));
  EXPECT_THAT(text, EndsWith("    sw_ae_stats_roi_cell_frac_height: 0\n}\n"));
}

}  // namespace
}  // namespace rezaz
