#include "rezaz/drivers/sensors/multisensor/sensor_recovery.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/qmis/qmis_fence.h"
#include "rezaz/utils/per_camera_barrier/per_camera_barrier_impl.h"

namespace rezaz {
namespace {

constexpr Duration kRecoveryTimeout = Seconds(3);
// Runs out whenever no request follows the reset, which loses nothing: the link counts no frame before it is
// programmed.
constexpr Duration kFrontEndWait = Milliseconds(500);

uint32_t NumberOf(const OpenSensor& sensor) { return sensor.camera_id.GetVorivuCameraHalIdDeprecated(); }

void PauseOrResume(OpenSensor& sensor, bool resume_streaming, SensorResumeFences* resume_fences) {
  std::shared_ptr<QmisFence> resume_fence;
  if (const Status status = sensor.physical_driver.Pause(resume_streaming, &resume_fence); !status.ok()) {
    LOG(ERROR) << CameraIdToString(sensor.camera_id) << " " << status << " SensorNotificationFunc failed.";
  }
  if (resume_fence != nullptr && resume_fences != nullptr) resume_fences->try_emplace(sensor.camera_id, resume_fence);
}

void ResetSyncCounter(OpenSensor& sensor, bool resume) {
  LOG(INFO) << "[Hang Recovery] Reset cam(" << NumberOf(sensor) << ") sync counter. resume: " << resume;
  sensor.physical_driver.ResetSyncCounter(resume);
}

}  // namespace

StatusOr<size_t> SensorRecovery::Add(OpenSensor& sensor) {
  MutexLock lock(contexts_mutex_);
  for (const Entry& entry : contexts_) {
    if (entry.sensor->camera_id == sensor.camera_id) return UnavailableError("Camera Id already in use");
  }
  contexts_.push_back({&sensor});
  return contexts_.size();
}

void SensorRecovery::Remove(OpenSensor& sensor) {
  MutexLock lock(contexts_mutex_);
  if (std::erase_if(contexts_, [&](const Entry& entry) { return entry.sensor == &sensor; }) > 0) {
    sensor.physical_driver.ClearHangRecoveryState();
  }
}

void SensorRecovery::LogSensors() const {
  for (const Entry& entry : contexts_) {
    const OpenSensor& sensor = *entry.sensor;
    const auto waits_on = [&](const PerCameraBarrier* barrier) {
      return barrier != nullptr && barrier->IsWaiting(sensor.camera_id);
    };
    LOG(INFO) << "[Hang Recovery] cam: " << NumberOf(sensor) << ", is_started_ = " << sensor.is_started.load()
              << ", dpm_mode_ = " << PowerModeToString(sensor.dpm_mode)
              << ", is waiting on: sensor_start_barrier_: " << waits_on(sensor_start_barrier_)
              << ", sensor_stop_barrier_: " << waits_on(sensor_stop_barrier_);
  }
}

void SensorRecovery::Pause(bool full_recovery, SensorResumeFences* resume_fences) {
  MutexLock lock(contexts_mutex_);
  LogSensors();
  if (std::ranges::none_of(contexts_, [](const Entry& entry) { return entry.sensor->is_started.load(); })) {
    LOG(INFO) << "[Hang Recovery] No sensor is streaming, skip the recovery";
    if (full_recovery) FinishRecovery();
    return;
  }
  if (full_recovery) SetStage(Stage::kPaused);
  for (Entry& entry : contexts_) {
    if (!entry.sensor->is_started) continue;
    PauseOrResume(*entry.sensor, /*resume_streaming=*/false, resume_fences);
    (full_recovery ? entry.paused_for_recovery : entry.paused_for_clock) = true;
    if (!full_recovery) continue;
    ResetSyncCounter(*entry.sensor, /*resume=*/false);
    ++entry.sensor->recovery_count;
  }
}

void SensorRecovery::Resume(bool full_recovery, PerCameraBarrierImpl* recovery_barrier,
                            SensorResumeFences* resume_fences) {
  MutexLock lock(contexts_mutex_);
  LogSensors();
  std::vector<const Entry*> activating_sensors;
  for (Entry& entry : contexts_) {
    const bool paused = std::exchange(full_recovery ? entry.paused_for_recovery : entry.paused_for_clock, false);
    // The sensor may have passed to its other camera meanwhile.
    const bool started = entry.sensor->is_started || entry.sensor->physical_driver.IsStreaming();
    if (paused && started) activating_sensors.push_back(&entry);
  }
  if (activating_sensors.empty()) {
    LOG(INFO) << "[Hang Recovery] No sensor is streaming, skip the recovery";
    if (full_recovery) FinishRecovery();
    return;
  }

  if (full_recovery) {
    for (const Entry* entry : activating_sensors) ResetSyncCounter(*entry->sensor, /*resume=*/true);
    if (recovery_barrier != nullptr) {  // whose blockers go with the first request
      LOG(INFO) << "[Hang Recovery] Ready to process frame before resume. activating_sensors.size = "
                << activating_sensors.size();
      SetStage(Stage::kTakingRequests);
    }
  }
  for (const Entry* entry : activating_sensors) {
    if (recovery_barrier != nullptr) WaitForFrontEnd(*entry->sensor, *recovery_barrier);
    if (entry->paused_for_recovery || entry->paused_for_clock) continue;
    PauseOrResume(*entry->sensor, /*resume_streaming=*/true, resume_fences);
  }
  if (!full_recovery) return;
  if (recovery_barrier == nullptr) {
    LOG(INFO) << "[Hang Recovery] Ready to process frame after resume. activating_sensors.size = "
              << activating_sensors.size();
  }
  LOG(INFO) << "[Hang Recovery] Recovery done.";
  FinishRecovery();
}

void SensorRecovery::WaitForFrontEnd(const OpenSensor& sensor, PerCameraBarrierImpl& recovery_barrier) {
  const Status status = recovery_barrier.Wait(sensor.camera_id, kFrontEndWait).status();
  MutexLock lock(stage_mutex_);
  if (next_dpm_mode_.has_value()) LOG(INFO) << "[Hang Recovery] next dpm mode: " << PowerModeToString(*next_dpm_mode_);
  if (next_dpm_mode_ == PowerMode::kStandby && !status.ok()) {
    LOG(INFO) << "[Hang Recovery] CamId: " << NumberOf(sensor)
              << " The timeout is expected if the next dpm mode is standby mode. Recovery status : " << status;
  } else if (IsDeadlineExceeded(status)) {
    LOG(INFO) << "[Hang Recovery] CamId: " << NumberOf(sensor)
              << " Wait recovery_barrier timeout, Recovery status : " << status;
  }
}

void SensorRecovery::FinishRecovery() {
  for (const Entry& entry : contexts_) entry.sensor->physical_driver.ClearHangRecoveryState();
  SetStage(Stage::kRunning);
}

void SensorRecovery::SetStage(Stage stage) {
  MutexLock lock(stage_mutex_);
  stage_ = stage;
  changed_.SignalAll();
  while (stage == Stage::kPaused && running_requests_ > 0) changed_.Wait(stage_mutex_);
}

Status SensorRecovery::RunRequest(const OpenSensor& sensor, int64_t frame_number, uint32_t request_id,
                                  absl::FunctionRef<Status(bool after_recovery)> work) {
  bool after_recovery = false;
  {
    MutexLock lock(stage_mutex_);
    const auto takes_requests = [&] {
      stage_mutex_.AssertHeld();
      return stage_ != Stage::kPaused;
    };
    if (!takes_requests()) {
      LOG(INFO) << "[Hang Recovery] Waiting on recovery done. CamId: " << NumberOf(sensor)
                << ", frame: " << frame_number << ", request id: " << request_id;
      if (!changed_.WaitFor(stage_mutex_, kRecoveryTimeout, takes_requests)) {
        return DeadlineExceededErrorBuilder()
               << CameraIdToString(sensor.camera_id) << " timed out waiting for start of front-end recovery";
      }
      LOG(INFO) << "[Hang Recovery] cam:" << NumberOf(sensor) << " recovery fence ready.";
      after_recovery = true;
    }
    ++running_requests_;
  }
  const Status status = work(after_recovery);
  EndRequest();
  return status;
}

Status SensorRecovery::RunUnlessRecovering(absl::FunctionRef<Status()> work) {
  {
    MutexLock lock(stage_mutex_);
    if (stage_ != Stage::kRunning) return OkStatus();
    ++running_requests_;
  }
  const Status status = work();
  EndRequest();
  return status;
}

void SensorRecovery::EndRequest() {
  MutexLock lock(stage_mutex_);
  if (--running_requests_ == 0) changed_.SignalAll();
}

Status SensorRecovery::WaitUntilRecoveryDone(const OpenSensor& sensor, PowerMode next_dpm_mode, int64_t frame_number) {
  MutexLock lock(stage_mutex_);
  const auto is_done = [&] {
    stage_mutex_.AssertHeld();
    return stage_ == Stage::kRunning;
  };
  if (is_done()) return OkStatus();
  LOG(INFO) << "[Hang Recovery] Waiting on recovery done. CamId: " << NumberOf(sensor)
            << " , next dpm mode: " << PowerModeToString(next_dpm_mode) << " , frame = " << frame_number;
  next_dpm_mode_ = next_dpm_mode;
  const bool done = changed_.WaitFor(stage_mutex_, kRecoveryTimeout, is_done);
  next_dpm_mode_.reset();
  if (done) return OkStatus();
  return DeadlineExceededErrorBuilder() << "Timeout waiting for front-end recovery after " << kRecoveryTimeout;
}

}  // namespace rezaz
