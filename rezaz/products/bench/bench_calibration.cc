#include "rezaz/products/bench/bench_calibration.h"

#include <map>
#include <utility>

#include "rezaz/products/bench/bench_modules.h"
#include "rezaz/products/common/calibration_layout.h"

namespace rezaz::bench {
namespace {

using Configs = std::map<ModuleSpec, CalibrationDataConfig>;

constexpr EepromLayout kLayout;

// What only the wide's sensor corrects itself, and a second model of its lens.
void AddSensorCorrections(CalibrationDataConfig& config) {
  config.qsc =
      QscCalibrationLayout{kLayout.crosstalk, kLayout.crosstalk + 1, kLayout.crosstalk + 2, 32, kLayout.crosstalk + 34};
  config.static_dpc = StaticDpcCalibrationLayout{.pixel_count_offset = kLayout.defects,
                                                 .data_offset = kLayout.defects + 1,
                                                 .data_size = 6,
                                                 .width = static_cast<uint32_t>(kPixelArray.width),
                                                 .height = static_cast<uint32_t>(kPixelArray.height),
                                                 .per_axis_bit_size = 12};
  std::get<LensDistortionCalibrationLayout>(config.lens_distortion)
      .locations.push_back({kLayout.second_lens_distortion});
}

Configs MakeConfigs() {
  Configs configs;
  const auto add = [&](const ModuleSpec& module, std::string_view name, FatpTag serial_number_tag) {
    const Size array = module == kUltraWide ? kUltraWideArray : kPixelArray;
    configs.emplace(module, MakeBasicCalibrationConfig(name, module, array, serial_number_tag));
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
  AmberlynCalibrationLayout stops;
  for (uint32_t at = kLayout.aperture; const float stop : kApertures) {
    stops.dac_maps.push_back({stop, at, at + 2});
    at += 4;
  }
  for (const ModuleSpec& module : {kWide, kTwin}) {  // their lens is the same at every stop
    CalibrationDataConfig& config = configs.at(module);
    config.amberlyn_calibration = stops;
    for (const float stop : kApertures) {
      config.calibration_settings.push_back({stop, config.auto_focus, config.pdaf, config.lens_shading});
    }
  }
  return configs;
}

}  // namespace

const CalibrationDataConfig* GetCalibrationConfig(const ModuleSpec& module) {
  [[clang::no_destroy]] static const Configs configs = MakeConfigs();
  return &configs.at(module);
}

}  // namespace rezaz::bench
