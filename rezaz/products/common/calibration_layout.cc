#include "rezaz/products/common/calibration_layout.h"

#include <cstdint>

namespace rezaz {
namespace {

WhiteBalanceCalibrationLayout WhiteBalanceLayout(const EepromLayout& eeprom) {
  WhiteBalanceCalibrationLayout layout = {.version_offset = eeprom.white_balance_version, .ratio_divisor = 1024};
  int32_t at = eeprom.white_balance;
  for (const WhiteBalanceDataType type : {WhiteBalanceDataType::kDeviceModule, WhiteBalanceDataType::kLightPanel}) {
    for (const int32_t cct : {3100, 4000, 5800}) {
      layout.sources.push_back({type, cct, at, at + 2, at + 4, at + 6, at + 8, at + 10, at + 12});
      at += 16;
    }
  }
  return layout;
}

LensShadingCalibrationLayout LensShadingLayout(const EepromLayout& eeprom, Size array) {
  constexpr int32_t kColumns = 17;
  constexpr int32_t kRows = 13;
  const uint32_t width = array.width;
  const uint32_t height = array.height;
  const auto mesh = [&](int index) { return eeprom.lens_shading + index * kColumns * kRows * 2; };
  return {.mesh_width = kColumns,
          .mesh_height = kRows,
          .r_map_offset = mesh(0),
          .gr_map_offset = mesh(1),
          .gb_map_offset = mesh(2),
          .b_map_offset = mesh(3),
          .checksum_offset = mesh(4),
          .geometry = {.image_width = width, .image_height = height, .crop_width = width, .crop_height = height}};
}

}  // namespace

CalibrationDataConfig MakeBasicCalibrationConfig(std::string_view name, const ModuleSpec& module, Size pixel_array,
                                                 FatpTag serial_number_tag, const EepromLayout& layout) {
  constexpr uint32_t kSerialNumberSize = 12;
  const int32_t module_type = layout.identity + kSerialNumberSize;
  using enum FatpPropertyType;
  return {
      .name = name,
      .camera_id = module,
      .white_balance = WhiteBalanceLayout(layout),
      .lens_shading = LensShadingLayout(layout, pixel_array),
      .lens_distortion =
          LensDistortionCalibrationLayout{.name = name, .locations = {{static_cast<uint32_t>(layout.lens_distortion)}}},
      .fatp =
          FatpBlockLayout{name,
                          {{ByteOrder::kBigEndian, kHexString, kSerialNumberSize, layout.identity, serial_number_tag},
                           {ByteOrder::kBigEndian, kInteger, 1, module_type, FatpTag::kModuleType},
                           {ByteOrder::kBigEndian, kInteger, 1, module_type + 1, FatpTag::kModuleRevision}}}};
}

FocusCalibrationLayout FocusLayout(const EepromLayout& eeprom) {
  FocusCalibrationLayout layout;
  layout.infinity_up_offset = eeprom.focus;
  layout.macro_up_offset = eeprom.focus + 2;
  layout.infinity_forward_offset = eeprom.focus + 4;
  layout.macro_forward_offset = eeprom.focus + 6;
  layout.infinity_down_offset = eeprom.focus + 8;
  layout.macro_down_offset = eeprom.focus + 10;
  layout.af_sensitivity_offset = eeprom.focus + 12;
  layout.checksum_offset = eeprom.focus + 14;
  return layout;
}

PdafCalibrationLayouts PhaseDetectionLayouts(std::initializer_list<PdDataType> types, const EepromLayout& eeprom) {
  PdafCalibrationLayouts layouts;
  for (const PdDataType type : types) {
    layouts.layouts.push_back(
        {.pd_data_type = type,
         .dcc_map_width = 8,
         .dcc_map_height = 6,
         .dcc_offsets = {{.distance = PdafDccDistance::kNormal, .slope_map_offset = eeprom.phase_detection}},
         .dcc_divisor = 16});
  }
  return layouts;
}

}  // namespace rezaz
