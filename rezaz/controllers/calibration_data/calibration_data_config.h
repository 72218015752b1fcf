// Says where each kind of a camera module's calibration comes from. A product has one for each module.
#pragma once

#include <cstdint>
#include <string_view>
#include <variant>
#include <vector>

#include "rezaz/api/camera/module_spec.h"
#include "rezaz/controllers/calibration_data/eeprom_parsers/amberlyn.h"
#include "rezaz/controllers/calibration_data/eeprom_parsers/culma.h"
#include "rezaz/controllers/calibration_data/eeprom_parsers/dark_shading.h"
#include "rezaz/controllers/calibration_data/eeprom_parsers/dpc.h"
#include "rezaz/controllers/calibration_data/eeprom_parsers/fatp.h"
#include "rezaz/controllers/calibration_data/eeprom_parsers/focus.h"
#include "rezaz/controllers/calibration_data/eeprom_parsers/geo.h"
#include "rezaz/controllers/calibration_data/eeprom_parsers/lens_distortion.h"
#include "rezaz/controllers/calibration_data/eeprom_parsers/lens_shading.h"
#include "rezaz/controllers/calibration_data/eeprom_parsers/ois.h"
#include "rezaz/controllers/calibration_data/eeprom_parsers/pdaf.h"
#include "rezaz/controllers/calibration_data/eeprom_parsers/plain_blocks.h"
#include "rezaz/controllers/calibration_data/eeprom_parsers/qsc.h"
#include "rezaz/controllers/calibration_data/eeprom_parsers/white_balance.h"
#include "rezaz/controllers/calibration_data/eeprom_parsers/zabc_multicam.h"

namespace rezaz {

// A source is nothing, which gives an empty record, or a fixed record, or a layout of the EEPROM.
template <typename Record, typename... Layouts>
using CalibrationSource = std::variant<std::monostate, Record, Layouts...>;

template <typename Record, typename... Layouts>
bool HasData(const CalibrationSource<Record, Layouts...>& source) {
  if constexpr (requires(Record list) { list.empty(); }) {
    if (const Record* list = std::get_if<Record>(&source)) return !list->empty();
  }
  return !std::holds_alternative<std::monostate>(source);
}

using FocusSource = CalibrationSource<AutoFocusCalibration, FocusCalibrationLayout>;
using PdafSource = CalibrationSource<std::vector<PdafCalibration>, PdafCalibrationLayouts>;
using LensShadingSource = CalibrationSource<GoldenLensShading, LensShadingCalibrationLayout>;

// What is calibrated anew for one value of a variable aperture.
struct CalibrationSettingConfig {
  float setting = 0;  // the f-number
  FocusSource auto_focus;
  PdafSource pdaf;
  LensShadingSource lens_shading;
};

// How to tell that a service has replaced the module.
enum class ReplacementModuleIndicator : uint32_t {
  kNone = 0,
  kGeo = 1,               // it has a geometric block
  kFatpModuleType = 2,    // its module type says so
  kFatpSerialNumber = 3,  // its serial number is not the one that the factory noted on the phone
};

// What a module's EEPROM holds and where, by kind of calibration. No module of this program has the kinds aec_sync,
// entry_table, value_set, ois_code_per_degree, geo, dark_shading and culma_calibration, or a
// replacement_module_indicator.
struct CalibrationDataConfig {
  std::string_view name;  // in the log and in the names of dumps
  ModuleSpec camera_id;
  FocusSource auto_focus;
  PdafSource pdaf;
  CalibrationSource<std::vector<WhiteBalanceCalibration>, WhiteBalanceCalibrationLayout, WhiteBalanceRatioLayout>
      white_balance;
  LensShadingSource lens_shading;
  CalibrationSource<std::vector<LensDistortionCalibration>, LensDistortionCalibrationLayout> lens_distortion;
  CalibrationSource<AecSyncCalibration, AecSyncCalibrationLayout> aec_sync;
  CalibrationSource<EntryTableCalibration, EntryTableLayout> entry_table;
  CalibrationSource<ValueSetCalibration, ValueSetLayout> value_set;
  CalibrationSource<OisCodePerDegreeCalibration, OisCodePerDegreeLayout> ois_code_per_degree;
  CalibrationSource<GeoCalibration, GeoCalibrationLayout> geo;
  CalibrationSource<QscCalibration, QscCalibrationLayout> qsc;
  CalibrationSource<std::vector<FatpEntry>, FatpBlockLayout> fatp;
  CalibrationSource<DarkShadingCalibration, DarkShadingCalibrationLayout> dark_shading;
  CalibrationSource<StaticDpcCalibration, StaticDpcCalibrationLayout> static_dpc;
  CalibrationSource<CulmaCalibration, CulmaCalibrationLayout> culma_calibration;
  std::vector<CalibrationSettingConfig> calibration_settings;
  CalibrationSource<AmberlynCalibration, AmberlynCalibrationLayout> amberlyn_calibration;
  ReplacementModuleIndicator replacement_module_indicator = ReplacementModuleIndicator::kNone;
};

}  // namespace rezaz
