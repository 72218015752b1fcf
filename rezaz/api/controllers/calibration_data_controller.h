#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "rezaz/api/calibration_data/calibration_data.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/util/containers.h"

namespace rezaz {

// The factory calibration of one camera. A kind that the module lacks is an empty record, not an error. Safe from any
// thread once the graph is set up.
// Nothing in this program calls GetEntryTableCalibration, GetValueSetCalibration, GetGeoCalibration,
// GetDarkShadingCalibration or GetCulmaCalibration, since no module of it has these kinds.
class CalibrationDataController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kCalibrationData;

  // Some kinds are calibrated once per setting. The primary one, 0.0, comes first; the list is valid while the
  // controller lives.
  virtual Span<const float> GetCalibrationSettings() const = 0;
  virtual void SetCalibrationSetting(const float& setting) = 0;

  // A null `setting` means the current one. NotFound for a setting without a calibration.
  virtual StatusOr<AutoFocusCalibration> GetAutoFocusCalibration(const float* setting = nullptr) const = 0;
  virtual StatusOr<std::vector<PdafCalibration>> GetPdafCalibration(const float* setting = nullptr) const = 0;
  virtual StatusOr<LensShadingCalibration> GetLensShadingCalibration(const float* setting = nullptr) const = 0;
  virtual bool IsServiceReplacementModule() const = 0;
  virtual StatusOr<std::vector<WhiteBalanceCalibration>> GetWhiteBalanceCalibration() const = 0;
  virtual StatusOr<std::vector<LensDistortionCalibration>> GetLensDistortionCalibration() const = 0;
  virtual StatusOr<AecSyncCalibration> GetAecSyncCalibration() const = 0;
  virtual StatusOr<EntryTableCalibration> GetEntryTableCalibration() const = 0;
  virtual StatusOr<ValueSetCalibration> GetValueSetCalibration() const = 0;
  virtual StatusOr<OisCodePerDegreeCalibration> GetOisCodePerDegreeCalibration() const = 0;
  virtual StatusOr<GeoCalibration> GetGeoCalibration() const = 0;
  virtual StatusOr<QscCalibration> GetQscCalibration() const = 0;
  virtual StatusOr<DarkShadingCalibration> GetDarkShadingCalibration() const = 0;
  virtual StatusOr<StaticDpcCalibration> GetStaticDpcCalibration() const = 0;
  virtual StatusOr<CulmaCalibration> GetCulmaCalibration() const = 0;
  virtual std::optional<uint8_t> GetModuleRevision() const = 0;
};

}  // namespace rezaz
