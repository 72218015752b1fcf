// The sensors beside the camera that a 3A node consults: motion, orientation, ambient light and its flicker, the
// displays, and ranging. The node holds them from its start to its stop, and works without any that is missing.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "platform/algorithms/z3a/algo_records.h"
#include "rezaz/controllers/display/display_brightness_controller.h"
#include "rezaz/controllers/motion_sensor/motion_sensor_controller.h"
#include "rezaz/controllers/spectral/ambient_light_controller.h"
#include "rezaz/controllers/spectral/flicker_controller.h"
#include "rezaz/controllers/tof/tof_controller.h"
#include "rezaz/core/node_utils/motion_sample_cache.h"

namespace rezaz {

// Not thread-safe.
class SideSensors {
 public:
  // Null: the node does not read that sensor.
  struct Controllers {
    std::shared_ptr<MotionSensorController> motion;
    bool use_accelerometer = false;  // where the device has one
    std::shared_ptr<AmbientLightController> ambient_light;
    std::shared_ptr<FlickerController> flicker;
    std::shared_ptr<DisplayBrightnessController> display;
    std::shared_ptr<TofController> tof;
  };

  // `name` begins the messages.
  SideSensors(const std::string& name, Controllers controllers);

  // Fails only for the displays; another sensor that cannot be had is logged.
  Status Acquire();
  void Release();

  MotionSampleCache<GravitySamplePacket>& gravity() { return gravity_; }
  MotionSampleCache<GyroSamplePacket>& gyro() { return gyro_; }
  MotionSampleCache<AccelerometerSamplePacket>& accelerometer() { return accelerometer_; }

  // The latest readings; empty or null without one.
  std::optional<DeviceOrientationSample> GetDeviceOrientation() const;
  AmbientLightData GetAmbientLight() const;
  std::shared_ptr<FlickerData> GetFlickerData() const;
  std::optional<DisplayData> GetDisplayData(int64_t frame_number) const;
  std::shared_ptr<RangingResults> GetRangingResults() const;

 private:
  const std::string name_;
  const Controllers controllers_;

  MotionSampleCache<GravitySamplePacket> gravity_{name_};
  MotionSampleCache<GyroSamplePacket> gyro_{name_};
  MotionSampleCache<AccelerometerSamplePacket> accelerometer_{name_};
  std::shared_ptr<DeviceOrientationContext> orientation_;
  std::unique_ptr<AmbientLightContext> ambient_light_;
  std::unique_ptr<FlickerContext> flicker_;
  std::shared_ptr<DisplayBrightnessContext> display_;
  std::shared_ptr<TofContext> tof_;
};

}  // namespace rezaz
