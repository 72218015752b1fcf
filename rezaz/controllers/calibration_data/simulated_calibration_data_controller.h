// Answers with a typical module's values where there is no EEPROM to read. The setting makes no difference.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "rezaz/api/controllers/calibration_data_controller.h"

namespace rezaz {

// Stands in for a controller that reads a module. It declares no fields, so its answers do not
// depend on earlier calls. Blocks for which it has no typical values succeed with a
// default-constructed result or an empty list, so callers that check the status carry on as with
// real data.
class SimulatedCalibrationDataController : public CalibrationDataController {
 public:
  std::string GetName() const override { return "SimulatedCalibrationDataController"; }
  Span<const float> GetCalibrationSettings() const override;
  // Drops the value. GetCalibrationSettings goes on offering its single setting, and the getters
  // ignore theirs.
  void SetCalibrationSetting(const float& /*setting*/) override {}
  StatusOr<AutoFocusCalibration> GetAutoFocusCalibration(const float* setting = nullptr) const override;
  StatusOr<std::vector<PdafCalibration>> GetPdafCalibration(const float* setting = nullptr) const override;
  // Unimplemented in sensorless mode.
  StatusOr<LensShadingCalibration> GetLensShadingCalibration(const float* setting = nullptr) const override;
  // Constant, as there is no geo or FATP data here to decide by.
  bool IsServiceReplacementModule() const override { return false; }
  StatusOr<std::vector<WhiteBalanceCalibration>> GetWhiteBalanceCalibration() const override;
  StatusOr<std::vector<LensDistortionCalibration>> GetLensDistortionCalibration() const override {
    // Success with no records, which callers must tell apart from an error: the status is OK but
    // there is no first element.
    return std::vector<LensDistortionCalibration>();
  }
  // A default object wrapped in an OK status, as in the one-line getters below.
  StatusOr<AecSyncCalibration> GetAecSyncCalibration() const override { return AecSyncCalibration(); }
  StatusOr<EntryTableCalibration> GetEntryTableCalibration() const override { return EntryTableCalibration(); }
  StatusOr<ValueSetCalibration> GetValueSetCalibration() const override;
  StatusOr<OisCodePerDegreeCalibration> GetOisCodePerDegreeCalibration() const override {
    return OisCodePerDegreeCalibration();
  }
  StatusOr<GeoCalibration> GetGeoCalibration() const override { return GeoCalibration(); }
  StatusOr<QscCalibration> GetQscCalibration() const override { return QscCalibration(); }
  StatusOr<DarkShadingCalibration> GetDarkShadingCalibration() const override { return DarkShadingCalibration(); }
  StatusOr<StaticDpcCalibration> GetStaticDpcCalibration() const override { return StaticDpcCalibration(); }
  StatusOr<CulmaCalibration> GetCulmaCalibration() const override { return CulmaCalibration(); }
  // Nothing rather than a made-up number, so callers have to handle an unknown revision.
  std::optional<uint8_t> GetModuleRevision() const override { return std::nullopt; }
};

}  // namespace rezaz
