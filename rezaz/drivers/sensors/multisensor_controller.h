// The one way to start, stop and set the image sensors of the device. They are not independent: two cameras may share
// one sensor, the sensors of a logical camera run in step, and all pause while the front end is reset.
#pragma once

#include <cstdint>
#include <memory>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/sensor/sensor_mode.h"
#include "rezaz/api/sensor/sensor_properties.h"
#include "rezaz/api/status/status.h"
#include "rezaz/drivers/sensors/sensor_open_requirements.h"

namespace rezaz {

class Fence;
class MultiSensorContext;
class PerCameraBarrierImpl;
class PreferredFrequencyProvider;

enum class SensorEvent : uint32_t {
  kStreamStarting = 0,  // the start waits for the observers
  kStreamStopped = 1,
  kSettingMode = 2,
  kModeSet = 3,      // comes on a thread of the driver
  kPoweredUp = 4,    // comes on a thread of the driver
  kPoweredDown = 5,  // comes on a thread of the driver
};

// For what must follow a sensor: its stabiliser, its lens actuator.
class SensorEventObserver {
 public:
  virtual ~SensorEventObserver() = default;
  virtual void Notify() = 0;  // must not attach or detach for the same camera and event
};

enum class SensorPhyType : uint32_t { kCphy = 0, kDphy = 1 };

using SensorResumeFences = absl::flat_hash_map<CameraId, std::shared_ptr<Fence>>;

// One for the device; it outlives its contexts. Thread-safe. Queries about an unknown camera fail.
class MultiSensorController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kSensor;

  virtual StatusOr<rezaz_api::SensorStaticProperties> GetSensorProperties(const CameraId& camera) const = 0;
  virtual absl::flat_hash_map<CameraId, SensorPhyType> GetPhyTypes() const = 0;  // without the virtual cameras

  // A session of the camera opens, and its sensor begins to power up; it closes, or does not use that camera after all,
  // and the sensor powers down unless a context has it.
  virtual void Open(const CameraId& camera) = 0;
  virtual void Close(const CameraId& camera) = 0;

  // Powers the sensor up, loads its settings and sets its mode. Unavailable while the camera has a context.
  virtual StatusOr<std::unique_ptr<MultiSensorContext>> OpenCameraContext(
      const SensorOpenRequirements& requirements) = 0;

  // While the camera has a context.
  virtual StatusOr<rezaz_api::SensorModeInfo> GetSensorMode(const CameraId& camera) const = 0;
  virtual StatusOr<bool> RequireWhiteBalanceGains(const CameraId& camera) const = 0;
  virtual StatusOr<bool> RequireRemosaicWhiteBalanceGains(const CameraId& camera) const = 0;
  virtual StatusOr<bool> RequireXtcLensPosition(const CameraId& camera) const = 0;

  // For a flush of that camera's session: one that waits for another's settings of the latest request goes on.
  virtual void ReleaseLatestRequest(const CameraId& camera) = 0;

  // Observers are held weakly, and called once for each attachment.
  virtual void AttachObserver(const CameraId& camera, SensorEvent event,
                              const std::shared_ptr<SensorEventObserver>& observer) = 0;
  virtual void DetachObserver(const CameraId& camera, SensorEvent event,
                              const std::shared_ptr<SensorEventObserver>& observer) = 0;

  // Asked for link rates that spare the radio whenever a camera is opened. May be null.
  virtual void SetPreferredClockProvider(std::shared_ptr<PreferredFrequencyProvider> provider) = 0;

  // A sensor starts, or stops, when the front end has released its blockers. Null where kernel fences do that instead.
  virtual const std::shared_ptr<PerCameraBarrierImpl>& sensor_start_barrier() const = 0;
  virtual const std::shared_ptr<PerCameraBarrierImpl>& sensor_stop_barrier() const = 0;

  // The other way round: each started sensor holds a blocker on it. Set while the device is set up.
  virtual void SetSensorStreamingBarrier(std::shared_ptr<PerCameraBarrierImpl> barrier) = 0;

  // Pauses all started sensors, or resumes those that it paused. Without `full_recovery` that is all, for a change of
  // the clock. With it the front end is reset in between: frames count from 1 again, requests and changes of the power
  // mode wait, and each sensor resumes when `recovery_barrier` lets it. `resume_fences` gets the fences of sensors
  // that resume in the kernel. Both may be null.
  virtual void RecoverSensors(bool resume_streaming, bool full_recovery,
                              const std::shared_ptr<PerCameraBarrierImpl>& recovery_barrier,
                              SensorResumeFences* resume_fences) = 0;
};

}  // namespace rezaz
