// A simulated machine with a multi-sensor controller over its two sensors. The test plays the front end.
#pragma once

#include <functional>
#include <memory>

#include "platform/imaging_driver/models/sensor.h"
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/drivers/sensors/common/sensor_product.h"
#include "rezaz/drivers/sensors/multisensor/multisensor_controller_impl.h"
#include "rezaz/drivers/sensors/test_support/sensor_rig.h"

namespace rezaz {

class MultiSensorRig : public SensorRig {
 public:
  static constexpr char kSecondSensor[] = "sensor-gorlan-front";
  static constexpr int32_t kPhysicalHeight = 924;
  static constexpr int32_t kVirtualHeight = 462;

  struct Setup {
    MultiSensorOptions options;
    bool with_virtual_camera = false;  // the main sensor then has one mode, and can switch to half its height
    std::function<void(SensorModuleInfo&, SensorTables&)> adjust;  // for each driver
  };

  MultiSensorRig();

  void MakeController(const Setup& setup);
  static SensorOpenRequirements Requirements(const CameraId& camera);

  imaging_driver::SensorModel& model(std::string_view sensor = kSensor) const;
  bool IsIdle(std::string_view sensor = kSensor) const;

 private:
  CameraCharacteristics main_record_ = {.module_spec = {}};
  CameraCharacteristics second_record_ = {.module_spec = {.lens_type = LensType::kWide}};
  CameraCharacteristics virtual_record_ = {.module_spec = {.instance = SensorInstance::kVirtual}};
  std::unique_ptr<QmisClient> second_link_ = OpenEnabledClient("csi");

 public:
  const CameraId main_camera{&main_record_, 0, 0};
  const CameraId second_camera{&second_record_, 1, 1};
  const CameraId virtual_camera{&virtual_record_, 2, 2};  // of the main sensor
  std::shared_ptr<DpmBandwidthControllerV1> dpm;
  std::shared_ptr<MultiSensorController> controller;
};

}  // namespace rezaz
