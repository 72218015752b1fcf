#include "rezaz/products/bench/bench_calibration.h"

#include <map>

#include "rezaz/products/bench/bench_modules.h"
#include "rezaz/products/common/calibration_layout.h"

namespace rezaz::bench {
namespace {

using Configs = std::map<ModuleSpec, CalibrationDataConfig>;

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
  return configs;
}

}  // namespace

const CalibrationDataConfig* GetCalibrationConfig(const ModuleSpec& module) {
  [[clang::no_destroy]] static const Configs configs = MakeConfigs();
  return &configs.at(module);
}

}  // namespace rezaz::bench
