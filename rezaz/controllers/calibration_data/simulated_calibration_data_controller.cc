/*
 * Holds the canned answers that are too long for the header. They are constants that ignore the
 * setting passed in; only lens shading depends on anything else, namely on whether the program
 * runs without a sensor.
 */
#include "rezaz/controllers/calibration_data/simulated_calibration_data_controller.h"

#include "rezaz/controllers/calibration_data/module_calibration.h"
#include "rezaz/drivers/sensors/module_descriptions.h"

namespace rezaz {

Span<const float> SimulatedCalibrationDataController::GetCalibrationSettings() const {
  // Static because the returned span only refers to the array, which must outlive the call.
  static constexpr float kPrimaryOnly[] = {0};
  return kPrimaryOnly;
}

StatusOr<AutoFocusCalibration> SimulatedCalibrationDataController::GetAutoFocusCalibration(
    const float* /*setting*/) const {
  return AutoFocusCalibration{.infinity_select_dac = 0, .macro_select_dac = 4095};
}

StatusOr<std::vector<PdafCalibration>> SimulatedCalibrationDataController::GetPdafCalibration(
    const float* /*setting*/) const {
  // Six rows of eight values. The count of 48 has to agree with map_width and map_height below.
  const std::vector<float> slope = {
      45.5,  40.0,  35.25, 32.25, 33.0,  37.5,  43.5,  47.75,  //
      44.75, 40.0,  35.5,  32.25, 32.75, 37.25, 42.25, 45.5,   //
      44.5,  41.0,  36.75, 32.75, 33.0,  38.25, 42.5,  46.0,   //
      44.5,  40.75, 36.75, 32.75, 33.0,  37.5,  43.0,  47.25,  //
      44.25, 39.75, 35.75, 32.25, 32.75, 37.0,  43.25, 47.75,  //
      45.0,  40.0,  35.5,  32.5,  33.0,  37.25, 43.75, 48.75,
  };
  // Sized from the slopes so that all three maps keep the same number of cells.
  const std::vector<float> zeros(slope.size());
  PdafCalibration record;
  record.dcc[PdafDccDistance::kNormal] = {
      .map_width = 8, .map_height = 6, .slope = slope, .offset = zeros, .error = zeros};
  // Both records carry the same maps. The first keeps the default data type and only the second is
  // changed to kPartialPd.
  std::vector records(2, record);  // a sensor looks for the one of its own kind, and does not focus without
  records.back().pd_data_type = PdDataType::kPartialPd;
  return records;
}

StatusOr<LensShadingCalibration> SimulatedCalibrationDataController::GetLensShadingCalibration(
    const float* /*setting*/) const {
  if (IsSensorlessMode()) return UnimplementedError("This feature is unsupported");
  return LensShadingCalibration();
}

StatusOr<std::vector<WhiteBalanceCalibration>> SimulatedCalibrationDataController::GetWhiteBalanceCalibration() const {
  // Ordered by rising colour temperature: red over green falls from 0.665 to 0.457 while blue over
  // green rises from 0.347 to 0.659.
  return std::vector<WhiteBalanceCalibration>{
      {.r_over_g = 0.665039f, .b_over_g = 0.34668f, .gr_over_gb = 1.001953f, .cct = 3000},
      {.r_over_g = 0.569336f, .b_over_g = 0.521484f, .gr_over_gb = 0.999023f, .cct = 4100},
      {.r_over_g = 0.457031f, .b_over_g = 0.65918f, .gr_over_gb = 1.000977f, .cct = 6500},
  };
}

StatusOr<ValueSetCalibration> SimulatedCalibrationDataController::GetValueSetCalibration() const {
  return kNeutralValueSet;
}

}  // namespace rezaz
