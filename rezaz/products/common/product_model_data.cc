#include "rezaz/products/common/product_model_data.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "rezaz/api/log/log.h"

namespace rezaz {
namespace {

StatusOr<std::vector<WhiteBalanceCalibration>> ReadWhiteBalance(const CalibrationControllers& calibration,
                                                                const ModuleSpec& module) {
  const auto found = calibration.find(module);
  if (found == calibration.end() || found->second == nullptr) return NotFoundError("WhiteBalance data not found");
  return found->second->GetWhiteBalanceCalibration();
}

}  // namespace

std::unique_ptr<CameraCharacteristics> ModelDataSources::Describe(const ModuleSpec& module, Builder build) const {
  const auto iter = sensor_properties.find(module);
  CHECK(iter != sensor_properties.end()) << "Couldn't find the sensor properties for "
                                         << CameraPositionToString(module.position) << " camera!";
  const auto white_balance = ReadWhiteBalance(calibration, module);
  const Characteristics3A characteristics_3a =
      BuildCharacteristics3A(module, auto_exposure, auto_focus, auto_white_balance);
  return build(iter->second, characteristics_3a, white_balance.ok() ? *white_balance : WhiteBalanceEntries());
}

CameraId ProductModelData::AddCamera(std::unique_ptr<CameraCharacteristics> characteristics, uint32_t resource_cost) {
  const auto number = static_cast<uint32_t>(characteristics_.size());
  const CameraId camera(characteristics.get(), /*framework_id=*/number, /*internal_id=*/number);
  default_requests_.emplace(camera, BuildDefaultRequestMap(*characteristics));
  characteristics_.emplace(camera, std::move(characteristics));
  resource_costs_[camera].resource_cost = resource_cost;
  return camera;
}

void ProductModelData::InstallPhysicalCameras(LogicalCameraMap map) {
  const auto get_modules = [&](const CameraId& camera) {
    std::vector<ModuleSpec> modules;  // a virtual camera has that of its real one
    for (const CameraId& physical : map.at(camera)) modules.push_back(physical.GetModuleSpec().RealCounterpart());
    if (modules.empty()) modules.push_back(camera.GetModuleSpec().RealCounterpart());
    return modules;
  };
  for (const CameraId& camera : camera_ids_) {
    const std::vector<ModuleSpec> modules = get_modules(camera);
    for (const CameraId& other : camera_ids_) {
      if (other == camera || std::ranges::find_first_of(modules, get_modules(other)) == modules.end()) continue;
      resource_costs_.at(camera).conflicting_devices.push_back(*other.GetFrameworkId());
    }
  }
  ValidateLogicalCameraMap(std::move(map));
}

SingleCamerasModelData::SingleCamerasModelData(std::string_view name, const ModelDataSources& sources,
                                               Span<const SingleCamera> cameras, uint32_t resource_cost) {
  name_ = name;
  LogicalCameraMap physical_cameras;
  for (const auto& [module, build] : cameras) {
    const CameraId camera = AddCamera(sources.Describe(module, build), resource_cost);
    camera_ids_.push_back(camera);
    physical_cameras.try_emplace(camera);
  }
  InstallPhysicalCameras(std::move(physical_cameras));
}

}  // namespace rezaz
