#include "rezaz/products/vistelpro/model_specific_data_controller.h"

#include <utility>
#include <vector>

#include "rezaz/api/log/log.h"
#include "rezaz/metadata/characteristics_3a.h"
#include "rezaz/products/vistelpro/camera_characteristics.h"
#include "rezaz/products/vistelpro/camera_modules.h"

namespace rezaz {
namespace {

// Of 100, so that the framework does not open both cameras at once.
constexpr uint32_t kResourceCost = 51;

struct Camera {
  ModuleSpec module;
  decltype(&BuildRearCameraCharacteristics) build_characteristics;
};

constexpr Camera kCameras[] = {
    {vistelpro::kRearModule, BuildRearCameraCharacteristics},
    {vistelpro::kFrontModule, BuildFrontCameraCharacteristics},
};

StatusOr<std::vector<WhiteBalanceCalibration>> ReadWhiteBalance(const CalibrationControllers& calibration,
                                                                const ModuleSpec& module) {
  const auto found = calibration.find(module);
  if (found == calibration.end() || found->second == nullptr) return NotFoundError("WhiteBalance data not found");
  return found->second->GetWhiteBalanceCalibration();
}

}  // namespace

VistelProModelSpecificDataController::VistelProModelSpecificDataController(
    const absl::flat_hash_map<ModuleSpec, rezaz_api::SensorStaticProperties>& sensor_properties,
    AutoExposureController* auto_exposure, AutoFocusController* auto_focus,
    AutoWhiteBalanceController* auto_white_balance, const CalibrationControllers& calibration) {
  name_ = "VistelPro model specific data";
  LogicalCameraMap physical_cameras;
  for (const auto& [module, build_characteristics] : kCameras) {
    const auto iter = sensor_properties.find(module);
    CHECK(iter != sensor_properties.end())
        << "Couldn't find the sensor properties for " << CameraPositionToString(module.position) << " camera!";
    const auto white_balance = ReadWhiteBalance(calibration, module);
    const Characteristics3A characteristics_3a =
        BuildCharacteristics3A(module, auto_exposure, auto_focus, auto_white_balance);
    const CameraId camera = AddCamera(build_characteristics(
        iter->second, characteristics_3a, white_balance.ok() ? *white_balance : WhiteBalanceEntries()));
    physical_cameras.try_emplace(camera);
  }
  ValidateLogicalCameraMap(std::move(physical_cameras));
}

CameraId VistelProModelSpecificDataController::AddCamera(std::unique_ptr<CameraCharacteristics> characteristics) {
  const auto number = static_cast<uint32_t>(camera_ids_.size());
  const CameraId camera(characteristics.get(), /*framework_id=*/number, /*internal_id=*/number);
  camera_ids_.push_back(camera);
  default_requests_.emplace(camera, BuildDefaultRequestMap(*characteristics));
  characteristics_.emplace(camera, std::move(characteristics));
  resource_costs_.emplace(camera, ResourceCost{.resource_cost = kResourceCost});
  return camera;
}

}  // namespace rezaz
