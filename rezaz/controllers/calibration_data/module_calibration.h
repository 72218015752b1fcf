// All calibration of one camera module, decoded. Each kind is a record or the error of its own block.
#pragma once

#include <map>
#include <vector>

#include "rezaz/controllers/calibration_data/calibration_data_config.h"

namespace rezaz {

// What a module without a value set reports.
inline constexpr ValueSetCalibration kNeutralValueSet = {.constant_a = {1, 1}, .constant_b = 1};

struct ModuleCalibration {
  struct PerSetting {
    StatusOr<AutoFocusCalibration> auto_focus;
    StatusOr<std::vector<PdafCalibration>> pdaf;
    StatusOr<LensShadingCalibration> lens_shading;
  };

  // Without an image, every kind holds its error.
  ModuleCalibration(const CalibrationDataConfig& config, const StatusOr<EepromImage>& image);

  std::vector<float> settings = {0};  // the primary one, then the apertures
  std::map<float, PerSetting> per_setting;
  StatusOr<std::vector<WhiteBalanceCalibration>> white_balance;
  StatusOr<std::vector<LensDistortionCalibration>> lens_distortion;
  StatusOr<AecSyncCalibration> aec_sync;
  StatusOr<EntryTableCalibration> entry_table;
  StatusOr<ValueSetCalibration> value_set;
  StatusOr<OisCodePerDegreeCalibration> ois_code_per_degree;
  StatusOr<GeoCalibration> geo;
  StatusOr<std::vector<FatpEntry>> fatp;
  StatusOr<QscCalibration> qsc;
  StatusOr<DarkShadingCalibration> dark_shading;
  StatusOr<StaticDpcCalibration> static_dpc;
  StatusOr<CulmaCalibration> culma;
  StatusOr<AmberlynCalibration> amberlyn;
};

}  // namespace rezaz
