// Hands out contexts for the phone's motion sensors. The sensors are on while a session is open or a context is held;
// they come up in the background, and until then queries answer nothing.
#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <vector>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/motion/motion_sensor_context.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

struct DeviceOrientationSample;  // platform/algorithms/z3a/algo_records.h
struct OneShotSensorEvent;       // rezaz/utils/sensor_listener/one_shot_sensor_reader.h

// Thread-safe.
class DeviceOrientationContext {
 public:
  virtual ~DeviceOrientationContext() = default;

  // At most `count` of the newest, oldest first; possibly none. Null while the sensor is not ready.
  virtual std::shared_ptr<std::vector<DeviceOrientationSample>> GetDeviceOrientations(size_t count) = 0;
};

// Thread-safe.
class FreefallContext {
 public:
  virtual ~FreefallContext() = default;

  // Called for every fall, in the order of registration, on a thread for external tasks. It stays registered for as
  // long as the sensors are on, which may be longer than the caller holds this context.
  virtual void RegisterCallback(std::function<void(OneShotSensorEvent)> callback) = 0;
};

// Thread-safe. A sensor that the device does not support gives Unimplemented.
class MotionSensorController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kMotionSensor;

  virtual StatusOr<std::shared_ptr<GyroContext>> GetGyroContext() = 0;
  virtual StatusOr<std::shared_ptr<GravityContext>> GetGravityContext() = 0;
  virtual bool IsAccelerometerSupported() const = 0;
  virtual StatusOr<std::shared_ptr<AccelerometerContext>> GetAccelerometerContext() = 0;
  virtual StatusOr<std::shared_ptr<DeviceOrientationContext>> GetDeviceOrientationContext() = 0;
  virtual bool IsFreefallSupported() const = 0;
  virtual StatusOr<std::shared_ptr<FreefallContext>> GetFreefallContext() = 0;
};

}  // namespace rezaz
