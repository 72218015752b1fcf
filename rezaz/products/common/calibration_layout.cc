#include "rezaz/products/common/calibration_layout.h"

#include <cstdint>

namespace rezaz {
namespace {

constexpr int32_t kSerialNumber = 0x000;  // 12 bytes
constexpr int32_t kModuleType = 0x00C;
constexpr int32_t kModuleRevision = 0x00D;
constexpr int32_t kWhiteBalanceVersion = 0x020;
constexpr int32_t kWhiteBalanceSources = 0x030;  // the module's three, then the light panel's, 16 bytes each
constexpr int32_t kLensDistortion = 0x090;
constexpr int32_t kLensShading = 0x110;  // four meshes and their checksum

WhiteBalanceCalibrationLayout WhiteBalanceLayout() {
  WhiteBalanceCalibrationLayout layout = {.version_offset = kWhiteBalanceVersion, .ratio_divisor = 1024};
  int32_t at = kWhiteBalanceSources;
  for (const WhiteBalanceDataType type : {WhiteBalanceDataType::kDeviceModule, WhiteBalanceDataType::kLightPanel}) {
    for (const int32_t cct : {3100, 4000, 5800}) {
      layout.sources.push_back({type, cct, at, at + 2, at + 4, at + 6, at + 8, at + 10, at + 12});
      at += 16;
    }
  }
  return layout;
}

LensShadingCalibrationLayout LensShadingLayout(Size array) {
  constexpr int32_t kColumns = 17;
  constexpr int32_t kRows = 13;
  const uint32_t width = array.width;
  const uint32_t height = array.height;
  const auto mesh = [](int index) { return kLensShading + index * kColumns * kRows * 2; };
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
                                                 FatpTag serial_number_tag) {
  using enum FatpPropertyType;
  return {.name = name,
          .camera_id = module,
          .white_balance = WhiteBalanceLayout(),
          .lens_shading = LensShadingLayout(pixel_array),
          .lens_distortion = LensDistortionCalibrationLayout{.name = name, .locations = {{kLensDistortion}}},
          .fatp = FatpBlockLayout{name,
                                  {{ByteOrder::kBigEndian, kHexString, 12, kSerialNumber, serial_number_tag},
                                   {ByteOrder::kBigEndian, kInteger, 1, kModuleType, FatpTag::kModuleType},
                                   {ByteOrder::kBigEndian, kInteger, 1, kModuleRevision, FatpTag::kModuleRevision}}}};
}

}  // namespace rezaz
