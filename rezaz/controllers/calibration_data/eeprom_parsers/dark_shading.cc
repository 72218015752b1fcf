#include "rezaz/controllers/calibration_data/eeprom_parsers/dark_shading.h"

namespace rezaz {

StatusOr<DarkShadingCalibration> ParseDarkShadingCalibration(const DarkShadingCalibrationLayout& layout,
                                                             EepromImage image) {
  constexpr float kSlopeOne = 1e7f;
  constexpr float kOffsetOne = 512;
  LogChecksumVerdict(image, ChecksumSpec::UpTo(layout.r_slope_offset, layout.checksum_offset), "data",
                     "Dark shading data");
  EepromReader reader(image, "Dark shading");
  const auto slopes = [&](int32_t at) {
    return reader.Grid<int16_t>(at, layout.mesh_width, layout.mesh_height, layout.mirror_flip_mode, kSlopeOne);
  };
  const auto offsets = [&](int32_t at) {
    return reader.Grid<uint16_t>(at, layout.mesh_width, layout.mesh_height, layout.mirror_flip_mode, kOffsetOne);
  };
  return reader.Finish(DarkShadingCalibration{
      layout.mesh_width, layout.mesh_height, layout.extra_word_0, layout.extra_word_1, slopes(layout.r_slope_offset),
      slopes(layout.gr_slope_offset), slopes(layout.gb_slope_offset), slopes(layout.b_slope_offset),
      offsets(layout.r_offset_offset), offsets(layout.gr_offset_offset), offsets(layout.gb_offset_offset),
      offsets(layout.b_offset_offset)});
}

}  // namespace rezaz
