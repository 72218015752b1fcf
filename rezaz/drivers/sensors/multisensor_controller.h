// The one way to start, stop and set the image sensors of the device.
#pragma once

#include <memory>
#include <optional>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

struct SensorOpenRequirements {
  std::optional<CameraId> camera_id;
  bool power_up_only = false;  // no mode is set and no stream is started
};

// One open camera; closes it when it goes.
class MultiSensorContext {
 public:
  virtual ~MultiSensorContext() = default;
  virtual Status PowerDown() = 0;
};

class MultiSensorController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kSensor;

  // Powers the sensor up and loads its settings.
  virtual StatusOr<std::unique_ptr<MultiSensorContext>> OpenCameraContext(
      const SensorOpenRequirements& requirements) = 0;
};

}  // namespace rezaz
