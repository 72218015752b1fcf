// A module with a layout for every kind of block, for the tests and the fuzzer of the parsers.
#pragma once

#include <utility>

#include "rezaz/controllers/calibration_data/calibration_data_config.h"

namespace rezaz {

// The offsets in EveryBlockConfig are chosen to fit this size, so the two must change together.
// The last byte is 199, and blocks end on it in different ways: the white-balance word at 198, the
// entry-table byte at 199, the 20 bytes of the QSC table from 180, and the AEC group of four words
// from 192. The PDAF intercept map, 2 by 2 words from 192, ends there too. An image one byte
// shorter therefore cuts into a value of each of these blocks.
inline constexpr size_t kEveryBlockBytes = 200;

// The blocks overlap, so that a short image reaches them all. Each has a value in the last bytes.
inline CalibrationDataConfig EveryBlockConfig() {
  using enum WhiteBalanceDataType;
  // One cell, where the module's own DCC maps are 2 by 2, so the size of the maps in the record
  // shows which were used. They replace the module's kMacro maps only if the four bytes at 46,
  // where the slope map starts, are all 0xFF. The layout's dcc_divisor of 4 applies to them as
  // well, so the golden slope of 1 then comes out as 0.25.
  const PdafDccData golden_maps = {1, 1, {1}, {2}};
  // Serves as both ois_x and ois_y, so the two axes point at the same bytes and a change here
  // moves both. Many layouts below are filled by position, mostly with plain integers: a field
  // added or moved in one of those structs can shift the values behind it and still compile. The
  // two white-balance sources share 5000 K on purpose of the lookup by cct: if the version byte at
  // 1 is 0, or the light panel's checksum is bad, the light panel's entry comes from the device
  // source, provided that one is good.
  const CulmaOisAxisLayout axis = {60, 62, {64, 198}};
  return {
      .name = "module",
      .auto_focus = FocusCalibrationLayout{2,
                                           4,
                                           6,
                                           8,
                                           10,
                                           12,
                                           14,
                                           198,
                                           RecordedTemperatureLayout{10, -40, 2, 16, 18, 20, {}, {}, {}, 22},
                                           {},
                                           {24, 26},
                                           {28, 32, 36, 40},
                                           {44, 48, 52, 56}},
      .pdaf = PdafCalibrationLayouts{{{PdDataType::kHbin,
                                       2,
                                       2,
                                       30,
                                       38,
                                       2,
                                       1024,
                                       5,
                                       true,
                                       true,
                                       2,
                                       2,
                                       {{PdafDccDistance::kMacro, 46, 54, 62, 192, ChecksumSpec{{46, 69}, 70}}},
                                       4,
                                       ChecksumSpec{{30, 45}, 72}}},
                                     MirrorFlipMode::kMirror,
                                     PdafCalibrationLayouts::GoldenList{{GoldenReplacementStrategy::kReplaceIfErased,
                                                                         {PdafDccDistance::kMacro, golden_maps}}}},
      .white_balance = WhiteBalanceCalibrationLayout{1,
                                                     {{kDeviceModule, 5000, 2, 4, 6, 8, 10, 198, 14},
                                                      {kLightPanel, 5000, 16, 18, 20, 22, 24, 26, 28}},
                                                     1024},
      .lens_shading = LensShadingCalibrationLayout{3,
                                                   2,
                                                   80,
                                                   92,
                                                   104,
                                                   188,
                                                   116,
                                                   MirrorFlipMode::kFlip,
                                                   {},
                                                   LscSubstituteStrategy::kDiffRatioCheck,
                                                   GoldenLensShading{}},
      .lens_distortion =
          LensDistortionCalibrationLayout{
              .name = "module", .locations = {{72, 127}}, .mirror_flip_mode = MirrorFlipMode::kMirrorFlip},
      .aec_sync = AecSyncCalibrationLayout{{2, 4}, {{6, 7, 8, 10, 192}}, 18},
      .entry_table = EntryTableLayout{{2, 4}, {{6, 8, 10, 12, 199}}},
      .value_set = ValueSetLayout{ByteOrder::kLittleEndian, {2, 4, 6, 8}, {10, 198}},
      .ois_code_per_degree = OisCodePerDegreeLayout{.cpd_1 = OisSensitivityGroupLayout{4, 6, 8, 10, 12},
                                                    .efl_for_cpd_3 = std::pair(14, 198)},
      .geo = GeoCalibrationLayout{"module", 198, 100, 400, 1},
      .qsc = QscCalibrationLayout{2, 3, 180, 20, 4},
      .fatp =
          FatpBlockLayout{"module",
                          {{ByteOrder::kLittleEndian, FatpPropertyType::kHexString, 4, 196, FatpTag::kRearSerialNumber},
                           {ByteOrder::kBigEndian, FatpPropertyType::kInteger, 8, 0, FatpTag::kModuleType}}},
      .dark_shading = DarkShadingCalibrationLayout{2, 1, 0, 0, 2, 6, 10, 14, 18, 22, 26, 196, 30},
      .static_dpc = StaticDpcCalibrationLayout{199, 150, 50},
      .culma_calibration = CulmaCalibrationLayout{.entries = {{2, 0x10, 8}},
                                                  .checksum = ChecksumSpec{{2, 9}, 10},
                                                  .ois_x = axis,
                                                  .ois_y = axis,
                                                  .register_overrides = RegisterRuns{{0x11, {1}}},
                                                  .reference_code_x = 50,
                                                  .overwrite_single_zone_sensitivity = true},
      .amberlyn_calibration = AmberlynCalibrationLayout{{{1.8f, 2, 198}}, true},
  };
}

}  // namespace rezaz
