#include "rezaz/products/vistelpro/calibration_configs.h"

#include <cstdint>
#include <string_view>

#include "rezaz/controllers/calibration_data/calibration_data_config.h"

namespace rezaz {
namespace {

// The modules have a fixed focus and no phase-detection pixels. Their EEPROMs hold:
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

LensShadingCalibrationLayout LensShadingLayout() {
  constexpr int32_t kColumns = 17;
  constexpr int32_t kRows = 13;
  const auto mesh = [](int index) { return kLensShading + index * kColumns * kRows * 2; };
  return {.mesh_width = kColumns,
          .mesh_height = kRows,
          .r_map_offset = mesh(0),
          .gr_map_offset = mesh(1),
          .gb_map_offset = mesh(2),
          .b_map_offset = mesh(3),
          .checksum_offset = mesh(4),
          .geometry = {.image_width = 3280, .image_height = 2464, .crop_width = 3280, .crop_height = 2464}};
}

CalibrationDataConfig MakeConfig(std::string_view name, CameraPosition position, FatpTag serial_number_tag) {
  using enum FatpPropertyType;
  return {.name = name,
          .camera_id = {position},
          .white_balance = WhiteBalanceLayout(),
          .lens_shading = LensShadingLayout(),
          .lens_distortion = LensDistortionCalibrationLayout{.name = name, .locations = {{kLensDistortion}}},
          .fatp = FatpBlockLayout{name,
                                  {{ByteOrder::kBigEndian, kHexString, 12, kSerialNumber, serial_number_tag},
                                   {ByteOrder::kBigEndian, kInteger, 1, kModuleType, FatpTag::kModuleType},
                                   {ByteOrder::kBigEndian, kInteger, 1, kModuleRevision, FatpTag::kModuleRevision}}}};
}

}  // namespace

const CalibrationDataConfig* GetVistelProCalibrationConfig(CameraPosition position) {
  static const CalibrationDataConfig rear =
      MakeConfig("fyrax-gorlan-rear", CameraPosition::kRear, FatpTag::kRearSerialNumber);
  static const CalibrationDataConfig front =
      MakeConfig("fyrax-gorlan-front", CameraPosition::kFront, FatpTag::kFrontSerialNumber);
  return position == CameraPosition::kRear ? &rear : &front;
}

}  // namespace rezaz
