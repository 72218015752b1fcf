/*
 * Collects three kinds of calibration for one sensor mode into one record: phase detection, QSC
 * and the list of defective pixels. Each is fetched on its own, and a failure or empty data leaves
 * out just that kind, so the caller still gets the rest.
 */
#include "rezaz/drivers/sensors/multisensor/sensor_calibration_loading.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/drivers/sensors/pdaf_calibration_choice.h"

namespace rezaz {
namespace {

constexpr Property<bool> kEnableStaticDpc{"vendor.camera.debug.enable_sensor_static_dpc", true,
                                          "give the sensor the module's list of defective pixels"};

std::optional<PdafCalibration> GetPdaf(const CameraId& camera, const rezaz_api::SensorModeInfo& mode,
                                       const CalibrationDataController& calibration) {
  // A mode without phase detection lacks nothing.
  const auto report = [&](const auto&... parts) {
    const std::string text = StrCat(CameraIdToString(camera), parts...);
    if (mode.output.HasPd()) {
      LOG(WARNING) << text;
    } else {
      LOG(INFO) << text;
    }
    // Lets a failed check log and return empty in one statement.
    return std::nullopt;
  };
  const StatusOr<std::vector<PdafCalibration>> entries = calibration.GetPdafCalibration();
  if (!entries.ok() || entries->empty()) return report(" Failed to get pdaf calibration data");
  const PdafCalibration* const entry = FindPdafCalibration(*entries, mode);
  if (entry == nullptr)
    return report(" No PDAF calibration data with type: ", EnumToValue(GetPdafCalibrationType(mode)));
  // Both sides are needed, so one empty map drops the whole entry, without a log line.
  if (entry->left_gain_map.empty() || entry->right_gain_map.empty()) return std::nullopt;
  // Has to be a copy, since `entry` points into the local `entries`.
  return *entry;
}

}  // namespace

CalibrationData GatherSensorCalibration(const CameraId& camera, const rezaz_api::SensorModeInfo& mode,
                                        const CalibrationDataController& calibration) {
  CalibrationData data = {.pdaf = GetPdaf(camera, mode, calibration)};
  if (StatusOr<QscCalibration> qsc = calibration.GetQscCalibration(); !qsc.ok()) {
    LOG(WARNING) << CameraIdToString(camera) << " Failed to get qsc calibration data";
  } else if (!qsc->data.empty()) {
    data.qsc = *std::move(qsc);
  }
  if (kEnableStaticDpc.Get()) {
    StatusOr<StaticDpcCalibration> defects = calibration.GetStaticDpcCalibration();
    // A failed read is passed over without a log line, and a list of no pixels counts as none.
    if (defects.ok() && defects->pixel_count >= 1) data.static_dpc = *std::move(defects);
  }
  return data;
}

}  // namespace rezaz
