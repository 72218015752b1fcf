// Builds a camera's characteristics from what its product states and from what its sensor driver, calibration and 3A
// algorithms say. The properties that shape them are read once in a process.
//
//   CameraTraits traits = PlainCameraTraits(module, sensor_properties);
//   traits.SetZoomRange({1, 8});
//   traits.lens.has_ois = true;
//   return BuildCameraCharacteristics(traits, characteristics_3a, white_balance);

#pragma once

#include <memory>
#include <vector>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/sensor/sensor_properties.h"
#include "rezaz/drivers/flash/led_flash_driver.h"
#include "rezaz/metadata/characteristics_3a.h"
#include "rezaz/metadata/white_balance_characteristics.h"
#include "rezaz/products/device_context_utils.h"

namespace rezaz {

struct RequestOptions {
  CapabilityOptions capabilities;
  std::vector<KeySwitch> characteristics_keys;
  std::vector<KeySwitch> request_keys;
  std::vector<KeySwitch> result_keys;
  std::vector<uint32_t> session_keys;
  std::vector<uint32_t> physical_camera_request_keys;
  int32_t max_num_input_streams = 0;

  void AddFrameKeys(KeySwitch feature);  // to requests and results
  void AddKeys(KeySwitch feature);       // to the characteristics too
};

struct CameraTraits {
  SensorModuleInfo module;  // of which its spec, lens, orientation and colour filters count
  rezaz_api::SensorStaticProperties sensor;
  ControlOptions control;
  LensOptions lens;
  ScalerOptions scaler;
  RequestOptions request;
  VendorOptions vendor;  // without what follows from the sensor, the flash and the calibration
  RangeDescription flash;

  // Of a logical camera, whose main lens the rest describes.
  ModuleSpec default_sensor_module_spec;
  std::vector<rezaz_api::SensorStaticProperties> further_sensors;  // those of its other lenses

  void SetZoomRange(Range<float> range);
};

// A camera with a fixed lens, no zoom and no flash that takes raw, YUV and JPEG pictures, up to the size of its sensor
// and at up to 30 frames a second.
CameraTraits PlainCameraTraits(const SensorModuleInfo& module, const rezaz_api::SensorStaticProperties& sensor);

// For CameraTraits::flash.
RangeDescription DescribeFlash(const FlashLed& led);

// Frame rates end where those of the sensor's modes do, whatever the traits say; a logical camera's where those of its
// slowest lens do, which may lead. An exposure group must hold the data of a physical camera. `white_balance` may be
// empty.
std::unique_ptr<CameraCharacteristics> BuildCameraCharacteristics(const CameraTraits& traits,
                                                                  const Characteristics3A& characteristics_3a,
                                                                  WhiteBalanceEntries white_balance);

}  // namespace rezaz
