// The phase-detection block: gain maps, and for each focus distance the maps that turn phase into defocus (DCC).
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <variant>
#include <vector>

#include "rezaz/controllers/calibration_data/eeprom_parsers/eeprom_calibration.h"

namespace rezaz {

// Maps of 16-bit values. Only the slope is always stored; for the others an offset of 0 means absent.
struct PdafDccOffsets {
  PdafDccDistance distance = PdafDccDistance::kNormal;
  int32_t slope_map_offset = 0;
  uint32_t offset_map_offset = 0;
  uint32_t error_map_offset = 0;
  uint32_t intercept_map_offset = 0;
  std::optional<ChecksumSpec> checksum;
};

struct PdafCalibrationLayout {
  PdDataType pd_data_type = PdDataType::kVbin;
  int32_t gain_map_width = 0;
  int32_t gain_map_height = 0;
  uint32_t left_gain_map_offset = 0;
  uint32_t right_gain_map_offset = 0;
  uint8_t gain_value_size = 2;  // bytes: 1 or 2
  float gain_map_divisor = 1;
  uint32_t gain_map_tag = 1;
  bool orient_gain_maps = false;  // DCC maps always are
  bool has_gain_maps = false;
  int32_t dcc_map_width = 0;
  int32_t dcc_map_height = 0;
  std::vector<PdafDccOffsets> dcc_offsets;  // each distance once
  float dcc_divisor = 1;                    // of golden values too
  std::optional<ChecksumSpec> checksum;
};

// When a typical module's maps replace this module's. All but kNone also add a distance that the module lacks.
enum class GoldenReplacementStrategy : uint8_t {
  kNone = 0,
  kReplaceIfErased = 1,
  kReplaceAlways = 2,
  kReplaceOffsetOnly = 3
};

struct GoldenDccConstants {
  PdafDccDistance distance = PdafDccDistance::kNormal;
  PdafDccData maps;  // in the units of the EEPROM
};

struct GoldenDccData {
  GoldenReplacementStrategy replacement_strategy = GoldenReplacementStrategy::kNone;
  GoldenDccConstants data;
};

struct PdafCalibrationLayouts {
  using GoldenList = std::vector<GoldenDccData>;  // each distance once

  std::vector<PdafCalibrationLayout> layouts;
  MirrorFlipMode mirror_flip_mode = MirrorFlipMode::kNone;
  std::variant<GoldenList, std::map<PdDataType, GoldenList>> golden_dcc;  // for all data types, or for each
};

// One record for each layout, or the error of the first that fails.
StatusOr<std::vector<PdafCalibration>> ParsePdafCalibration(const PdafCalibrationLayouts& layouts, EepromImage image);

}  // namespace rezaz
