#include "rezaz_iq/z3_shared/ruz/provider/ruz_tuning_provider.h"

#include <filesystem>

#include <fmt/format.h>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/sensor_module_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/file.h"
#include "rezaz_iq/z3_shared/lens_shading/lsc_calibration.h"
#include "rezaz_iq/z3_shared/ruz/protos/lsc_param.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/sensor_factory_calibration_data.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/tuning_tree_set.pb.h"

namespace rezaz {
namespace {

using zeruzeve::LscTables;
using zeruzeve::brackenfold::TuningTreeSet;

// The first dump of a sensor stays.
void DumpSensorLscCalibration(uint32_t camera_sensor, const LscTables& device, const LscTables& golden) {
  if (!kDumpSensorEepromData.Get()) return;
  const std::string path =
      JoinPath(DevicePath("/data/vendor/camera/"), fmt::format("sensor_{}_lsc_calibration.txt", camera_sensor));
  if (std::error_code ignored; std::filesystem::exists(path, ignored)) return;
  zeruzeve::brackenfold::RuzLscFactoryCalibrationProfiles profiles;
  *profiles.mutable_golden() = golden;
  *profiles.mutable_device() = device;
  if (const Status status = WriteTextProto(path, profiles, /*overwrite=*/true); !status.ok()) {
    LOG(ERROR) << status.message();
  }
}

}  // namespace

StatusOr<std::unique_ptr<TuningProviderBase>> RuzTuningProvider::Create(const std::vector<std::string>& paths,
                                                                        const SensorEepromDataMap& eeprom_data) {
  std::unique_ptr<TuningProviderBase> provider = std::make_unique<RuzTuningProvider>();
  RETURN_IF_ERROR(provider->Init(paths, *TuningTreeSet::descriptor(), &eeprom_data));
  return provider;
}

Status RuzTuningProvider::ApplySensorEepromCalibration(const LscTables& device,
                                                       const zeruzeve::GoldenSensorFactoryCalibrationData& golden,
                                                       google::protobuf::Message* forest) {
  auto* const tree_set = google::protobuf::DynamicCastToGenerated<TuningTreeSet>(forest);
  if (tree_set == nullptr) return InvalidArgumentError("tuning_tree_set is nullptr.");
  if (!tree_set->has_lsc()) return NotFoundError("tuning_tree_set does not have lsc tuning tree.");
  zeruzeve::brackenfold::RuzSensorFactoryCalibrationData golden_data;
  if (!golden.calibration_data().UnpackTo(&golden_data)) {
    return InvalidArgumentError("Failed to unpack golden factory calibration data.");
  }
  DumpSensorLscCalibration(golden.camera_sensor(), device, golden_data.lsc());

  for (google::protobuf::Any* leaf : CollectDynamicParams(*tree_set->mutable_lsc()->mutable_dynamic_top_level())) {
    zeruzeve::brackenfold::LscDynamicParam param;
    if (!leaf->UnpackTo(&param)) return InvalidArgumentError("Cannot unpack to lsc_dynamic_param.");
    RETURN_IF_ERROR(CalibrateLscTables(device, golden_data.lsc(), param.mutable_lsc_tables()));
    leaf->PackFrom(param);
  }
  return OkStatus();
}

}  // namespace rezaz
