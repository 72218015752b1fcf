// The model data of a product that builds its cameras' characteristics from its drivers. Its constructor adds the
// cameras and fills the tables.

#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "absl/container/flat_hash_map.h"
#include "absl/functional/function_ref.h"
#include "rezaz/api/sensor/sensor_properties.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller_base.h"
#include "rezaz/metadata/characteristics_3a.h"
#include "rezaz/products/device_context_utils.h"

namespace rezaz {

// What a device context knows when it makes its model data. Any controller may be null or missing.
struct ModelDataSources {
  using Builder = absl::FunctionRef<std::unique_ptr<CameraCharacteristics>(
      const rezaz_api::SensorStaticProperties&, const Characteristics3A&, WhiteBalanceEntries)>;

  // Calls the builder with what is known of the module. Fatal without the properties of its sensor.
  std::unique_ptr<CameraCharacteristics> Describe(const ModuleSpec& module, Builder build) const;

  const absl::flat_hash_map<ModuleSpec, rezaz_api::SensorStaticProperties>& sensor_properties;
  AutoExposureController* auto_exposure;
  AutoFocusController* auto_focus;
  AutoWhiteBalanceController* auto_white_balance;
  const CalibrationControllers& calibration;
};

class ProductModelData : public ModelSpecificDataControllerBase {
 protected:
  // Returns its identity. The cameras are numbered in the order in which they are added; those that the framework lists
  // go into camera_ids_ as well. The cost is of 100.
  CameraId AddCamera(std::unique_ptr<CameraCharacteristics> characteristics, uint32_t resource_cost);

  // Installs the physical cameras of those in camera_ids_, none for a single one. Cameras with a module in common are
  // published as conflicting: the framework closes one before it opens the other.
  void InstallPhysicalCameras(LogicalCameraMap map);
};

// A camera that is one module, whose characteristics the function builds.
struct SingleCamera {
  ModuleSpec module;
  std::unique_ptr<CameraCharacteristics> (*build)(const rezaz_api::SensorStaticProperties& sensor,
                                                  const Characteristics3A& characteristics_3a,
                                                  WhiteBalanceEntries white_balance);
};

// The model data of a product that has only such cameras.
class SingleCamerasModelData : public ProductModelData {
 public:
  // Keeps nothing of its arguments. The cost is that of each camera, of 100.
  SingleCamerasModelData(std::string_view name, const ModelDataSources& sources, Span<const SingleCamera> cameras,
                         uint32_t resource_cost);
};

}  // namespace rezaz
