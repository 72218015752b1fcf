// The calibration of a camera module that keeps it in an EEPROM.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "rezaz/api/controllers/calibration_data_controller.h"
#include "rezaz/controllers/calibration_data/calibration_data_config.h"
#include "rezaz/controllers/calibration_data/module_calibration.h"

namespace rezaz {

class EepromDriver;

class GenericCalibrationDataController : public CalibrationDataController {
 public:
  // Decodes what the driver has loaded, notes in flag files whether the module is a replacement and, as the properties
  // ask, publishes the factory's entries and writes dumps whose paths begin with `dump_directory`. It cannot fail: an
  // error is what the getter of its kind returns. `config` outlives the controller.
  GenericCalibrationDataController(const std::shared_ptr<EepromDriver>& eeprom, const CalibrationDataConfig* config,
                                   const std::string& dump_directory);

  // The stored entries, then for the standard cameras the working range of the focus.
  StatusOr<std::vector<FatpEntry>> GetFatpEntries() const;
  StatusOr<AmberlynCalibration> GetAmberlynCalibration() const { return data_.amberlyn; }

  std::string GetName() const override { return std::string(config_.name); }
  Span<const float> GetCalibrationSettings() const override { return data_.settings; }
  void SetCalibrationSetting(const float& setting) override { setting_ = setting; }
  StatusOr<AutoFocusCalibration> GetAutoFocusCalibration(const float* setting = nullptr) const override;
  StatusOr<std::vector<PdafCalibration>> GetPdafCalibration(const float* setting = nullptr) const override;
  StatusOr<LensShadingCalibration> GetLensShadingCalibration(const float* setting = nullptr) const override;
  bool IsServiceReplacementModule() const override { return is_service_replacement_module_; }
  StatusOr<std::vector<WhiteBalanceCalibration>> GetWhiteBalanceCalibration() const override {
    return data_.white_balance;
  }
  StatusOr<std::vector<LensDistortionCalibration>> GetLensDistortionCalibration() const override {
    return data_.lens_distortion;
  }
  StatusOr<AecSyncCalibration> GetAecSyncCalibration() const override { return data_.aec_sync; }
  StatusOr<EntryTableCalibration> GetEntryTableCalibration() const override { return data_.entry_table; }
  StatusOr<ValueSetCalibration> GetValueSetCalibration() const override { return data_.value_set; }
  StatusOr<OisCodePerDegreeCalibration> GetOisCodePerDegreeCalibration() const override {
    return data_.ois_code_per_degree;
  }
  StatusOr<GeoCalibration> GetGeoCalibration() const override { return data_.geo; }
  StatusOr<QscCalibration> GetQscCalibration() const override { return data_.qsc; }
  StatusOr<DarkShadingCalibration> GetDarkShadingCalibration() const override { return data_.dark_shading; }
  StatusOr<StaticDpcCalibration> GetStaticDpcCalibration() const override { return data_.static_dpc; }
  StatusOr<CulmaCalibration> GetCulmaCalibration() const override { return data_.culma; }
  std::optional<uint8_t> GetModuleRevision() const override;

 private:
  template <typename Result>
  Result ForSetting(const float* setting, Result ModuleCalibration::PerSetting::* kind) const;
  void PublishFatpProperties() const;

  const CalibrationDataConfig& config_;
  const ModuleCalibration data_;
  bool is_service_replacement_module_ = false;
  float setting_ = 0;
};

}  // namespace rezaz
