// Knows the open sensors, and pauses those that stream while the front end is reset or its clock changes. During a
// reset it holds their requests and changes of the power mode back. Thread-safe.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "absl/functional/function_ref.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/core/data_types/power_mode.h"
#include "rezaz/drivers/sensors/multisensor_controller.h"
#include "rezaz/drivers/sensors/sensor_driver.h"

namespace rezaz {

class PerCameraBarrier;

// What a context shows of itself.
struct OpenSensor {
  const CameraId camera_id;
  SensorDriver& physical_driver;
  std::atomic<bool> is_started = false;
  std::atomic<PowerMode> dpm_mode = PowerMode::kStandby;
  std::atomic<uint32_t> recovery_count = 0;  // how often its frames were made to count from 1 again
};

class SensorRecovery {
 public:
  // The barriers, which may be null, are only for the log.
  SensorRecovery(const PerCameraBarrier* sensor_start_barrier, const PerCameraBarrier* sensor_stop_barrier)
      : sensor_start_barrier_(sensor_start_barrier), sensor_stop_barrier_(sensor_stop_barrier) {}

  // Returns how many sensors are open then. Unavailable when one has that camera.
  StatusOr<size_t> Add(OpenSensor& sensor);
  void Remove(OpenSensor& sensor);

  // See MultiSensorController::RecoverSensors. A sensor that is paused for both reasons resumes when both are over.
  void Pause(bool full_recovery, SensorResumeFences* resume_fences);
  void Resume(bool full_recovery, PerCameraBarrierImpl* recovery_barrier, SensorResumeFences* resume_fences);

  // Runs what writes to a sensor and queues shutters, so that no reset begins meanwhile. The first waits for the end of
  // one that has begun, and says so to `work`; the second then does nothing.
  Status RunRequest(const OpenSensor& sensor, int64_t frame_number, uint32_t request_id,
                    absl::FunctionRef<Status(bool after_recovery)> work);
  Status RunUnlessRecovering(absl::FunctionRef<Status()> work);

  // Until all sensors have resumed.
  Status WaitUntilRecoveryDone(const OpenSensor& sensor, PowerMode next_dpm_mode, int64_t frame_number);

 private:
  enum class Stage { kRunning, kPaused, kTakingRequests };

  struct Entry {
    OpenSensor* sensor;
    bool paused_for_recovery = false;
    bool paused_for_clock = false;
  };

  void LogSensors() const ABSL_EXCLUSIVE_LOCKS_REQUIRED(contexts_mutex_);
  void FinishRecovery() ABSL_EXCLUSIVE_LOCKS_REQUIRED(contexts_mutex_);
  void WaitForFrontEnd(const OpenSensor& sensor, PerCameraBarrierImpl& recovery_barrier);
  void SetStage(Stage stage);  // kPaused waits for the requests that run
  void EndRequest();

  const PerCameraBarrier* const sensor_start_barrier_;
  const PerCameraBarrier* const sensor_stop_barrier_;

  Mutex contexts_mutex_;  // held through a whole pause or resume; taken before the other
  std::vector<Entry> contexts_ ABSL_GUARDED_BY(contexts_mutex_);

  Mutex stage_mutex_;
  CondVar changed_;
  Stage stage_ ABSL_GUARDED_BY(stage_mutex_) = Stage::kRunning;
  int running_requests_ ABSL_GUARDED_BY(stage_mutex_) = 0;
  std::optional<PowerMode> next_dpm_mode_ ABSL_GUARDED_BY(stage_mutex_);
};

}  // namespace rezaz
