// The device's motion-sensor controller. Its readers are made when the first session opens or a context is asked for,
// and go when the last of these ends; both happen as external tasks, so that no caller waits for the sensor service.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "rezaz/api/controllers/capture_session_observer.h"
#include "rezaz/api/controllers/external_task_controller.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/thread/time_triggered_task_pool.h"
#include "rezaz/controllers/motion_sensor/motion_sensor_controller.h"
#include "rezaz/controllers/motion_sensor/motion_sensor_controller_options.h"
#include "rezaz/utils/sensor_listener/sensor_service.h"

namespace rezaz {

class MotionSensorControllerProxy : public MotionSensorController, public CaptureSessionObserver {
 public:
  static std::shared_ptr<MotionSensorControllerProxy> Make(MotionSensorControllerOptions options,
                                                           std::shared_ptr<TaskSubmitter> external_task_interface);

  MotionSensorControllerProxy(MotionSensorControllerOptions options, bool use_direct_channel,
                              std::shared_ptr<TaskSubmitter> tasks);
  ~MotionSensorControllerProxy() override;

  std::string GetName() const override { return "MotionSensorControllerProxy"; }

  StatusOr<std::shared_ptr<GyroContext>> GetGyroContext() override;
  StatusOr<std::shared_ptr<GravityContext>> GetGravityContext() override;
  bool IsAccelerometerSupported() const override { return options_.accelerometer_supported; }
  StatusOr<std::shared_ptr<AccelerometerContext>> GetAccelerometerContext() override;
  StatusOr<std::shared_ptr<DeviceOrientationContext>> GetDeviceOrientationContext() override;
  bool IsFreefallSupported() const override { return options_.freefall_supported; }
  StatusOr<std::shared_ptr<FreefallContext>> GetFreefallContext() override;

  void NotifyCaptureSessionOpen(const CameraId& camera, uint64_t device_state) override;
  void NotifyCaptureSessionClose(const CameraId& camera) override;

 private:
  struct ContextSet;

  std::shared_ptr<ContextSet> GetOrCreateContextSet() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  template <typename Interface, typename Context>
  std::shared_ptr<Interface> GetContext(std::string_view trace_name, Context ContextSet::* member);

  const MotionSensorControllerOptions options_;
  const bool use_direct_channel_;
  const std::shared_ptr<TaskSubmitter> tasks_;
  const std::shared_ptr<Peer> sensor_service_ = SensorServiceProcess();  // only kept, for all readers
  const std::shared_ptr<TimeTriggeredTaskPool> task_pool_ = std::make_shared<TimeTriggeredTaskPool>();

  Mutex mutex_;
  std::weak_ptr<ContextSet> live_set_ ABSL_GUARDED_BY(mutex_);
  int32_t session_open_count_ ABSL_GUARDED_BY(mutex_) = 0;
  std::shared_ptr<ContextSet> session_hold_ ABSL_GUARDED_BY(mutex_);  // while that count is above 0
};

}  // namespace rezaz
