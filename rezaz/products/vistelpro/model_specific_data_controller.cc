/*
 * Names the two cameras of the product, with the function that builds each one's characteristics,
 * and hands them to the shared base class, which does the rest.
 */
#include "rezaz/products/vistelpro/model_specific_data_controller.h"

#include "rezaz/products/common/fyrax_module.h"
#include "rezaz/products/vistelpro/camera_characteristics.h"

namespace rezaz {
namespace {

// Of 100, so that the framework does not open both cameras at once.
constexpr uint32_t kResourceCost = 51;

// The rear camera comes first and so gets the framework's camera ID 0.
constexpr SingleCamera kCameras[] = {
    {kFyraxRear, BuildRearCameraCharacteristics},
    {kFyraxFront, BuildFrontCameraCharacteristics},
};

}  // namespace

// Two cameras at 51 each would cost 102, more than the budget of 100.
VistelProModelSpecificDataController::VistelProModelSpecificDataController(
    const absl::flat_hash_map<ModuleSpec, rezaz_api::SensorStaticProperties>& sensor_properties,
    AutoExposureController* auto_exposure, AutoFocusController* auto_focus,
    AutoWhiteBalanceController* auto_white_balance, const CalibrationControllers& calibration)
    : SingleCamerasModelData("VistelPro model specific data",
                             {sensor_properties, auto_exposure, auto_focus, auto_white_balance, calibration}, kCameras,
                             kResourceCost) {}

}  // namespace rezaz
