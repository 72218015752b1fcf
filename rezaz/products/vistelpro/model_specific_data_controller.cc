#include "rezaz/products/vistelpro/model_specific_data_controller.h"

#include <utility>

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

}  // namespace

VistelProModelSpecificDataController::VistelProModelSpecificDataController(
    const absl::flat_hash_map<ModuleSpec, rezaz_api::SensorStaticProperties>& sensor_properties,
    AutoExposureController* auto_exposure, AutoFocusController* auto_focus,
    AutoWhiteBalanceController* auto_white_balance, const CalibrationControllers& calibration) {
  name_ = "VistelPro model specific data";
  const ModelDataSources sources = {sensor_properties, auto_exposure, auto_focus, auto_white_balance, calibration};
  LogicalCameraMap physical_cameras;
  for (const auto& [module, build_characteristics] : kCameras) {
    const CameraId camera = AddCamera(sources.Describe(module, build_characteristics), {kResourceCost});
    camera_ids_.push_back(camera);
    physical_cameras.try_emplace(camera);
  }
  ValidateLogicalCameraMap(std::move(physical_cameras));
}

}  // namespace rezaz
