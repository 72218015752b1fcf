// The lens-distortion blocks: the lens models that the factory fitted.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "rezaz/controllers/calibration_data/eeprom_parsers/eeprom_calibration.h"

namespace rezaz {

struct LensDistortionLocation {
  uint32_t base_offset = 0;
  uint32_t model_offset = 1;  // within the block
  uint32_t block_size = 128;  // with the checksum at its end
};

struct LensDistortionCalibrationLayout {
  std::string_view name;  // of the module
  std::vector<LensDistortionLocation> locations;
  std::optional<PointF> optical_center_offset;
  std::optional<Rect> active_rectangle_override;   // active-array pixels
  std::optional<Rect> valid_rectangle_override;    // active-array pixels
  bool apply_overrides = false;                    // the three above
  std::vector<LensDistortionCalibration> golden;   // for a module none of whose blocks holds a known model
  std::optional<MirrorFlipMode> mirror_flip_mode;  // kMirrorFlip: the module is mounted upside down
  bool use_golden = false;                         // in any case
};

// One record for each location that holds a known model.
StatusOr<std::vector<LensDistortionCalibration>> ParseLensDistortionCalibration(
    const LensDistortionCalibrationLayout& layout, EepromImage image);

}  // namespace rezaz
