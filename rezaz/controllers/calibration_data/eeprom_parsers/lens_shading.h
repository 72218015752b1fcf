// The lens-shading block: the brightness of a flat field on a mesh, for each colour channel.
#pragma once

#include <cstdint>
#include <optional>

#include "rezaz/controllers/calibration_data/eeprom_parsers/eeprom_calibration.h"

namespace rezaz {

using GoldenLensShading = LensShadingCalibration;  // a typical module's

enum class LscSubstituteStrategy : int32_t {
  kNone = 0,
  kDiffRatioCheck = 1,  // meshes that hold a 0 or rise by more than 6 % on a step outwards give way to the golden ones
};

struct LensShadingCalibrationLayout {
  int32_t mesh_width = 0;
  int32_t mesh_height = 0;
  int32_t r_map_offset = 0;  // the first byte under the checksum
  int32_t gr_map_offset = 0;
  int32_t gb_map_offset = 0;
  int32_t b_map_offset = 0;
  std::optional<uint32_t> checksum_offset;
  MirrorFlipMode mirror_flip_mode = MirrorFlipMode::kNone;
  LensShadingGeometry geometry;
  LscSubstituteStrategy substitute_strategy_ = LscSubstituteStrategy::kNone;
  std::optional<GoldenLensShading> substitute_;  // needed with a strategy
};

StatusOr<LensShadingCalibration> ParseLensShadingCalibration(const LensShadingCalibrationLayout& layout,
                                                             EepromImage image);

}  // namespace rezaz
