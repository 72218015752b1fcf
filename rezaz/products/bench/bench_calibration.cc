#include "rezaz/products/bench/bench_calibration.h"

#include <map>

#include "rezaz/products/bench/bench_modules.h"
#include "rezaz/products/common/calibration_layout.h"

namespace rezaz::bench {
namespace {

using Configs = std::map<ModuleSpec, CalibrationDataConfig>;

FocusCalibrationLayout FocusLayout() {
  FocusCalibrationLayout layout;
  layout.infinity_up_offset = 0x1000;
  layout.macro_up_offset = 0x1002;
  layout.infinity_forward_offset = 0x1004;
  layout.macro_forward_offset = 0x1006;
  layout.infinity_down_offset = 0x1008;
  layout.macro_down_offset = 0x100A;
  layout.af_sensitivity_offset = 0x100C;
  layout.checksum_offset = 0x100E;
  return layout;
}

// The dual views of the wide, the four of the tele, and what the ultra-wide's sensor measures itself all turn into a
// defocus alike.
PdafCalibrationLayouts PhaseDetectionLayouts(std::initializer_list<PdDataType> types) {
  PdafCalibrationLayouts layouts;
  for (const PdDataType type : types) {
    layouts.layouts.push_back({.pd_data_type = type,
                               .dcc_map_width = 8,
                               .dcc_map_height = 6,
                               .dcc_offsets = {{.distance = PdafDccDistance::kNormal, .slope_map_offset = 0x1100}},
                               .dcc_divisor = 16});
  }
  return layouts;
}

// What only the wide's sensor corrects itself, and a second model of its lens.
void AddSensorCorrections(CalibrationDataConfig& config) {
  config.qsc = QscCalibrationLayout{0x1200, 0x1201, 0x1202, 32, 0x1222};
  config.static_dpc = StaticDpcCalibrationLayout{.pixel_count_offset = 0x1240,
                                                 .data_offset = 0x1241,
                                                 .data_size = 6,
                                                 .width = static_cast<uint32_t>(kPixelArray.width),
                                                 .height = static_cast<uint32_t>(kPixelArray.height),
                                                 .per_axis_bit_size = 12};
  std::get<LensDistortionCalibrationLayout>(config.lens_distortion).locations.push_back({0x1300});
}

Configs MakeConfigs() {
  Configs configs;
  const auto add = [&](const ModuleSpec& module, std::string_view name, FatpTag serial_number_tag) {
    configs.emplace(module, MakeBasicCalibrationConfig(name, module, kPixelArray, serial_number_tag));
  };
  add(kFront, "bench-front", FatpTag::kFrontSerialNumber);
  add(kWide, "bench-wide", FatpTag::kRearSerialNumber);
  add(kUltraWide, "bench-ultrawide", FatpTag::kRearWideSerialNumber);
  add(kTele, "bench-tele", FatpTag::kRearTeleSerialNumber);
  add(kTwin, "bench-wide-twin", FatpTag::kRearSerialNumber);
  for (const ModuleSpec& module : {kWide, kUltraWide, kTele, kTwin}) configs.at(module).auto_focus = FocusLayout();
  AddSensorCorrections(configs.at(kWide));
  AddSensorCorrections(configs.at(kTwin));
  configs.at(kWide).pdaf = configs.at(kTwin).pdaf = PhaseDetectionLayouts({PdDataType::kVbin});
  configs.at(kTele).pdaf = PhaseDetectionLayouts({PdDataType::kVbin, PdDataType::kHbin});
  configs.at(kUltraWide).pdaf = PhaseDetectionLayouts({PdDataType::kPartialPd});
  configs.at(kWide).amberlyn_calibration =
      AmberlynCalibrationLayout{{{1.7f, 0x1010, 0x1012}, {2.8f, 0x1014, 0x1016}, {4.0f, 0x1018, 0x101A}}};
  CalibrationDataConfig& wide = configs.at(kWide);  // its lens is the same at every stop
  for (const float stop : kApertures) {
    wide.calibration_settings.push_back({stop, wide.auto_focus, wide.pdaf, wide.lens_shading});
  }
  return configs;
}

}  // namespace

const CalibrationDataConfig* GetCalibrationConfig(const ModuleSpec& module) {
  [[clang::no_destroy]] static const Configs configs = MakeConfigs();
  return &configs.at(module);
}

}  // namespace rezaz::bench
