/*
 * Feeds small hand-built EEPROM images to the calibration parsers and compares the decoded records
 * with values worked out by hand. Images come mostly from Words, which lays out 16-bit numbers
 * high byte first, so the n-th word, counted from 0, lies at byte offset 2n and the layouts point
 * there. Tables of cases change one or two words at a time to show which condition switches a
 * parser between stored and golden or default data. The tests share no state except the register
 * file that the Culma test writes before each parse.
 */
#include <algorithm>
#include <array>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/file.h"
#include "rezaz/controllers/calibration_data/calibration_data_config.h"

namespace rezaz {
namespace {

using testing::ElementsAre;
using testing::Pair;
using Bytes = std::vector<uint8_t>;

// Keeps the low 16 bits of each number, high byte first: 291 becomes 01 23 and -1 becomes FF FF,
// which is how the cases below write an erased word.
Bytes Words(std::initializer_list<int> words) {
  Bytes bytes;
  for (const int word : words) bytes.insert(bytes.end(), {static_cast<uint8_t>(word >> 8), static_cast<uint8_t>(word)});
  return bytes;
}

class EepromParsers : public testing::Test {
  // Held for the length of each test, since many cases drive the parsers down paths that log
  // warnings and errors.
  const LogCapture quiet_;
};

TEST_F(EepromParsers, ChecksumsWrapAndMayEndWithTheImage) {
  Bytes image(302, 0xFF);
  image[300] = 0x12, image[301] = 0x34;
  // The range includes both ends, so 300 bytes of 255 add up to 76500, which wraps at 65536 to
  // 10964. The checksum 0x1234 is 4660 and fills the last two bytes of the image. It lies outside
  // the range, so all_0xff still holds.
  ASSERT_OK_AND_ASSIGN(const ChecksumResult result, CalculateChecksum(image, {{0, 299}, 300}));
  EXPECT_EQ(std::tuple(result.sum, result.checksum, result.all_0xff), std::tuple(10964, 4660, true));
  // In turn: a range whose last byte, 302, is one past the end; a checksum whose second byte is
  // past the end; and an offset so large that adding to it in 32 bits would wrap round to a small
  // one.
  for (const ChecksumSpec& outside : {ChecksumSpec{{0, 302}, 0}, {{0, 1}, 301}, {{0, 1}, UINT32_MAX}}) {
    EXPECT_THAT(CalculateChecksum(image, outside), StatusIs(StatusCode::kInvalidArgument));
  }
}

TEST_F(EepromParsers, FocusTakesTheFirstProgrammedPostureWithItsTemperature) {
  // The first six offsets are the up, forward and down pairs, infinity before macro. Sensitivity
  // is at 12 and the infinity temperatures are at 14, 16 and 18. Offset 0 for the block and for
  // the temperature checksum means that neither is checked.
  const FocusCalibrationLayout layout = {
      0, 2, 4, 6, 8, 10, {}, 12, RecordedTemperatureLayout{10, -40, 2, 14, 16, 18}, {}, {20, 20}};
  const struct {
    int up, forward_macro, down;
    int infinity, macro;
    float celsius;
  } cases[] = {{1, 291, 5, -1, 291, 21}, {1, -1, 5, 1, 2, 20}, {-1, -1, 5, 5, 6, 22}, {-1, -1, -1, 0, 0, 0}};
  for (const auto& c : cases) {
    ASSERT_OK_AND_ASSIGN(
        const auto focus,
        ParseFocusCalibration(layout, Words({c.up, 2, -1, c.forward_macro, c.down, 6, 7, 600, 610, 620, 0x3C00})));
    EXPECT_EQ(std::tuple(focus.infinity_select_dac, focus.macro_select_dac, focus.image_sensor_temperature->infinity),
              std::tuple(c.infinity, c.macro, c.celsius));
    // 0x3C00 is 1.0 as a half-precision float.
    EXPECT_EQ(focus.dac_um_fit->fit1_dac_to_um[0], 1);
  }
}

TEST_F(EepromParsers, PdafOrientsItsMapsAndFollowsTheGoldenStrategy) {
  using enum GoldenReplacementStrategy;
  // The gain map takes bytes 0 to 3, the two slopes start at byte 4 and the two offsets at byte 8.
  const PdafCalibrationLayout layout = {.gain_map_width = 2,
                                        .gain_map_height = 2,
                                        .gain_value_size = 1,
                                        .orient_gain_maps = true,
                                        .has_gain_maps = true,
                                        .dcc_map_width = 2,
                                        .dcc_map_height = 1,
                                        .dcc_offsets = {{PdafDccDistance::kNormal, 4, 8}},
                                        .dcc_divisor = 2};
  const struct {
    GoldenReplacementStrategy strategy;
    int second_slope;
    // Slopes are unsigned and offsets signed: -1 reads as 65535 / 2 = 32767.5, while -2 and 6 give
    // -1 and 3. The flip reverses each pair, so a second slope of 4 comes out first, as 2.
    std::vector<float> slope, offset;
  } cases[] = {{kNone, -1, {32767.5, 32767.5}, {3, -1}},
               {kReplaceIfErased, 4, {2, 32767.5}, {3, -1}},
               {kReplaceIfErased, -1, {5}, {10}},
               {kReplaceAlways, 4, {5}, {10}},
               {kReplaceOffsetOnly, 4, {2, 32767.5}, {10}}};
  for (const auto& c : cases) {
    // Golden values go through the same divisor, so 10 and 20 become 5 and 10. Their map is 1 by
    // 1, which is why a replaced vector has one element.
    const PdafCalibrationLayouts::GoldenList golden = {{c.strategy, {PdafDccDistance::kNormal, {1, 1, {10}, {20}}}},
                                                       {c.strategy, {PdafDccDistance::kMacro, {}}}};
    ASSERT_OK_AND_ASSIGN(const auto records, ParsePdafCalibration({{layout}, MirrorFlipMode::kMirrorFlip, golden},
                                                                  Words({0x0102, 0x0304, -1, c.second_slope, -2, 6})));
    EXPECT_THAT(records[0].left_gain_map, ElementsAre(4, 3, 2, 1));
    EXPECT_EQ(records[0].GetDcc(PdafDccDistance::kNormal).slope, c.slope);
    EXPECT_EQ(records[0].GetDcc(PdafDccDistance::kNormal).offset, c.offset);
    // The layout has no macro offsets, so a macro entry can come only from the golden list, and
    // kNone keeps it out.
    EXPECT_EQ(records[0].dcc.contains(PdafDccDistance::kMacro), c.strategy != kNone);
  }
}

TEST_F(EepromParsers, WhiteBalanceSubstitutesOnlyGoodDataOfTheSameLight) {
  const struct {
    int version, module_checksum, panel_checksum, panel_cct;
    // The stored checksums are good when they equal the byte sums, 10 for the module and 20 for
    // the panel. Substitution happens when the version is 0 or the panel's sum is wrong, provided
    // that the module's sum is right and its colour temperature is the same.
    bool substituted;
  } cases[] = {{1, 10, 20, 5000, false}, {7, 10, 20, 5000, false}, {0, 10, 20, 5000, true},
               {1, 10, 99, 5000, true},  {1, 99, 99, 5000, false}, {1, 10, 99, 3000, false}};
  for (const auto& c : cases) {
    const WhiteBalanceCalibrationLayout layout = {
        1,
        {{WhiteBalanceDataType::kLightPanel, c.panel_cct, 6, 6, 6, 6, 6, 6, 8},
         {WhiteBalanceDataType::kDeviceModule, 5000, 2, 2, 2, 2, 2, 2, 4}},
        20};
    ASSERT_OK_AND_ASSIGN(
        const auto entries,
        ParseWhiteBalanceCalibration(layout, Words({c.version, 10, c.module_checksum, 20, c.panel_checksum})));
    // The stored 20 and 10 are scaled by 20, so the panel's own ratio is 1 and the module's is
    // 0.5. A substituted entry keeps the panel's type.
    EXPECT_EQ(std::tuple(entries[0].substituted, entries[0].r_over_g, entries[0].type),
              std::tuple(c.substituted, c.substituted ? 0.5f : 1.f, WhiteBalanceDataType::kLightPanel));
  }
  ASSERT_OK_AND_ASSIGN(const auto ratios,
                       ParseWhiteBalanceRatioCalibration({{{{}, 5000, 0, 2, 2}}, 1024}, Words({512, 1024})));
  // 512 / 1024 stays 0.5 as a ratio but becomes 0 in the integer r_value.
  EXPECT_EQ(std::tuple(ratios[0].r_over_g, ratios[0].r_value, ratios[0].gr_value, ratios[0].b_value),
            std::tuple(0.5f, 0, 1, 1));
}

TEST_F(EepromParsers, LensShadingThatRisesOutwardsGivesWayToTheGoldenMeshes) {
  // Going outwards from the middle value 100, 105 is a rise of 5 % and passes, while 107 is 7 %
  // and fails on either side. A zero fails whatever its neighbours are.
  for (const auto& [image, plausible] : {std::pair{Words({105, 100, 105}), true},
                                         {Words({107, 100, 90}), false},
                                         {Words({50, 100, 107}), false},
                                         {Words({0, 100, 90}), false}}) {
    // The same three points serve as one row and as one column, so that both direction tests are
    // exercised. The width 9 marks the golden meshes.
    for (const auto& [width, height] : {std::pair{3, 1}, {1, 3}}) {
      ASSERT_OK_AND_ASSIGN(const auto meshes,
                           ParseLensShadingCalibration({.mesh_width = width,
                                                        .mesh_height = height,
                                                        .substitute_strategy_ = LscSubstituteStrategy::kDiffRatioCheck,
                                                        .substitute_ = GoldenLensShading{.mesh_width = 9}},
                                                       image));
      EXPECT_EQ(meshes.mesh_width, plausible ? width : 9);
    }
  }
}

TEST_F(EepromParsers, LensDistortionIsTurnedForAModuleMountedUpsideDown) {
  Bytes image(128);
  const auto put = [&](int offset, const Bytes& bytes) { std::ranges::copy(bytes, image.begin() + offset); };
  for (const int offset : {36, 44, 60, 104})
    put(offset, Words({0x4000}));  // 2.0 in tangential, prism, centre and max fix error x
  // The corners are stored in reverse order, yet the rectangle must come out as 0, 0, 4032, 3024.
  put(76, Words({4032, 3024, 0, 0}));
  put(126, Words({77}));
  const LensDistortionCalibrationLayout layout = {
      .locations = {{0}}, .golden = {{.model = 2, .version = 9}}, .mirror_flip_mode = MirrorFlipMode::kMirrorFlip};
  // Turning moves the centre from 2 to 4032 - 1 - 2 = 4029 and negates the tangential terms. Model
  // 2 also has its prism terms negated, and model 3 is left as stored.
  for (const auto& [model, centre, tangential, prism] : {std::array{1, 4029, -2, 2}, {2, 4029, -2, -2}, {3, 2, 2, 2}}) {
    image[1] = model;
    ASSERT_OK_AND_ASSIGN(const auto records, ParseLensDistortionCalibration(layout, image));
    const LensDistortionCalibration& c = records.at(0);
    EXPECT_EQ(std::tuple(c.optical_center.x, c.tangential_distortion[0], c.prism_x[0]),
              std::tuple(centre, tangential, prism));
    EXPECT_EQ(std::tuple(c.active_rectangle, c.max_fix_error.x, c.check_sum),
              std::tuple(Rect(0, 0, 4032, 3024), 2, 77));
  }
  // An unknown model leaves no record, so the golden one, marked by version 9, is returned.
  image[1] = 9;
  EXPECT_EQ(ParseLensDistortionCalibration(layout, image)->at(0).version, 9);
}

TEST_F(EepromParsers, SmallBlocksDecodeTheirEncodings) {
  const Bytes image = Words({0x0A1B, 0xFF38, 0x0200, 0x015E, 3});
  const auto fatp = [&](ByteOrder order, FatpPropertyType type) {
    return ParseFatpEntries({"", {{order, type, 2}}}, image)->at(0).value;
  };
  EXPECT_EQ(fatp(ByteOrder::kBigEndian, FatpPropertyType::kHexString), "0x0a1b");
  EXPECT_EQ(fatp(ByteOrder::kLittleEndian, FatpPropertyType::kHexString), "0x1b0a");
  EXPECT_EQ(fatp(ByteOrder::kLittleEndian, FatpPropertyType::kInteger), "6922");
  // The word 0xFF38 is -200, and the magnitude drops its sign.
  EXPECT_EQ(ParseValueSetBlock({.magnitude_offsets = {2}}, image)->magnitudes[0], 200);
  EXPECT_EQ(ParseAmberlynCalibration({{{1.8f, 0}}, true}, image)->value_to_dac.at(1.8f).dac_closing, 0x0A1);
  // The explicit length keeps the zero byte, which would otherwise end the string.
  EXPECT_EQ(ParseGeoCalibration({"", 8, 3, 3, 3}, image)->data, std::string("\x38\x02\x00", 3));
  EXPECT_FALSE(ParseGeoCalibration({"", 8, 3, 2, 0}, image)->present);

  ASSERT_OK_AND_ASSIGN(const auto dark,
                       ParseDarkShadingCalibration(
                           {.mesh_width = 1, .mesh_height = 1, .r_slope_offset = 2, .b_offset_offset = 4}, image));
  EXPECT_EQ(std::pair(dark.r_slope[0], dark.b_offset[0]), std::pair(-200 / 1e7f, 1.f));

  ASSERT_OK_AND_ASSIGN(const auto ois,
                       ParseOisCodePerDegreeCalibration({.byte_order = ByteOrder::kLittleEndian,
                                                         .cpd_1 = OisSensitivityGroupLayout{2, 4, {}, {}, 6},
                                                         .cpd_cal = OisSensitivityGroupLayout{2, 4, {}, {}, 8}},
                                                        image));
  // The word at 6, 0x015E, is 350, the sum of bytes 0 to 5, and is high byte first even though the
  // values are little-endian. The word at 8 does not match, so that group reads 0.
  EXPECT_EQ(std::pair(ois.cpd_1_ois_y_sensitivity_inf, ois.cpd_cal_ois_y_sensitivity_inf),
            (std::pair<uint16_t, uint16_t>(2, 0)));
}

TEST_F(EepromParsers, CulmaLaysOverridesAndAValidFileOverItsRegisters) {
  const CulmaOisAxisLayout axis = {.zone_offsets = {4, 6}};
  const CulmaCalibrationLayout layout = {.entries = {{0, 0x10, 2}, {2, 0x12, 1}},
                                         .ois_x = axis,
                                         .ois_y = axis,
                                         .sensitivity_scale = 5,
                                         .step_size_scale = 0.5,
                                         .zone_value_divisor = 2,
                                         .register_overrides = RegisterRuns{{0x11, {0xAA}}},
                                         .read_device_calibration_file = true,
                                         .reference_code_x = 50,
                                         .overwrite_single_zone_sensitivity = true};
  const std::string directory = DevicePath("/data/vendor/camera/culma");
  ASSERT_OK(RecursivelyCreateDir(directory));
  const auto parse = [&](const char* file) {
    EXPECT_OK(WriteFileAtomically(directory + "/calibration_entries.csv", file));
    return *ParseCulmaCalibration(layout, Words({0x0102, 0x0304, 100, 300}));
  };

  const CulmaCalibration culma = parse("0x12 0x0a ff\n\n30\n40 7\n");
  // The image gives 1, 2, 3 from register 0x10 on; the override replaces 0x11, then the file
  // replaces 0x12 and extends the run to 0x13. File numbers are hexadecimal with or without 0x,
  // and the blank line and the address without values add nothing.
  EXPECT_THAT(culma.hardware_calibration_registers,
              ElementsAre(Pair(0x10, Bytes{1, 0xAA, 0x0A, 0xFF}), Pair(0x40, Bytes{7})));
  EXPECT_EQ(
      std::tuple(culma.raw_single_zone_sensitivity[0], culma.single_zone_pixel_per_dac, culma.multi_zone_pixel_per_dac),
      std::tuple(10, PointF{5, 1}, PointF{5, 1}));
  // A repeated address, a value above one byte (100 is hexadecimal) or a negative one discards the
  // whole file, including its good lines, while the override stays.
  for (const char* broken : {"40 7\n40 8\n", "40 100\n", "40 -1\n"}) {
    EXPECT_THAT(parse(broken).hardware_calibration_registers, ElementsAre(Pair(0x10, Bytes{1, 0xAA, 3}))) << broken;
  }
}

}  // namespace
}  // namespace rezaz
