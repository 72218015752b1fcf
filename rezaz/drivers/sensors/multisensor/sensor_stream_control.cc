#include "rezaz/drivers/sensors/multisensor/sensor_stream_control.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/profiling/camera_perfetto_data_source.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/qmis/stretched_timeout.h"

namespace rezaz {
namespace {

constexpr Duration kDefaultTimeout = Seconds(120);
constexpr Duration kRestLimit = Milliseconds(500);
constexpr Duration kReturnLimit = Seconds(2);
constexpr Duration kFrontEndPollPeriod = Milliseconds(50);

bool IsAborted(const Status& status) { return status.code() == StatusCode::kAborted; }

}  // namespace

StatusOr<std::shared_ptr<QmisFence>> SensorStreamControl::StartStreaming(uint32_t request_id) {
  SensorDriver& sensor = *drivers_.physical_driver;
  if (drivers_.sensor_driver->IsStreaming()) {
    if (!state_.is_started) {
      LOG(WARNING) << name_ << " unexpected: driver streaming but context not started! request: " << request_id;
    }
    return std::shared_ptr<QmisFence>();
  }
  if (starts_before_standby_ > 0) AwaitRestOfFrontEnd();
  const PerfTrace trace(0, [&] { return StrCat("StartStreaming waiting on barrier ", sensor.GetName()); });
  LOG(INFO) << name_ << " StartStreaming, waiting on barrier, request: " << request_id;

  const StatusOr<StartToken> token = PrepareAndWaitForFrontEnd();
  StatusOr<std::shared_ptr<QmisFence>> start_fence = token.ok() ? StreamOn(request_id, *token) : token.status();
  if (start_fence.ok()) {
    MarkStarted();
    return start_fence;
  }
  shared_.coordinator.joint_stream_on().Withdraw(drivers_.camera);
  if (IsAborted(token.status())) {
    LOG(INFO) << "camera " << name_ << " abort start streaming, request: " << request_id;
    ForgetSkippedStarts();
    sensor.CleanupPendingShutters();
    return std::shared_ptr<QmisFence>();
  }
  const Status failure =
      Annotate(start_fence.status(), StrCat("sensor ", sensor.GetName(), " of ", name_, " did not start"));
  sensor.FailPendingShutters(failure);
  return failure;
}

StatusOr<SensorStreamControl::StartToken> SensorStreamControl::PrepareAndWaitForFrontEnd() {
  const Time start = SensorNow();
  RETURN_IF_ERROR(drivers_.physical_driver->PrepareStart(drivers_.is_virtual()));
  const Time prepared = SensorNow();
  LOG(INFO) << "camera " << name_ << " start prepare spend : " << prepared - start;
  if (shared_.sensor_start_barrier == nullptr) {
    LOG(INFO) << "camera " << name_
              << " does not wait for sensor start blocker, start will sync in kernel by qmis fence created by sensor "
                 "driver.";
    return StartToken();
  }
  AwaitReturnOfFrontEnd();
  StatusOr<StartToken> token = shared_.sensor_start_barrier->Wait(drivers_.camera, kDefaultTimeout);
  LOG(INFO) << "camera " << name_ << " start wait for barrier spend : " << SensorNow() - prepared;
  return token;
}

StatusOr<std::shared_ptr<QmisFence>> SensorStreamControl::StreamOn(uint32_t request_id, const StartToken& token) {
  shared_.request_order.AwaitTurnToStart(drivers_.camera);  // first, as the old lead may still need its permission
  RETURN_IF_ERROR(shared_.permissions.Acquire(drivers_.camera, kDefaultTimeout));
  shared_.observers.NotifyObservers(drivers_.camera, SensorEvent::kStreamStarting);
  shared_.request_order.CorrectStart(drivers_.camera, request_id, *drivers_.physical_driver);
  StatusOr<std::shared_ptr<QmisFence>> start_fence = shared_.coordinator.joint_stream_on().SyncStreamOn(
      request_id, {drivers_.camera, drivers_.physical_driver}, token != nullptr ? token->kernel_fence : nullptr);
  // The observers have prepared for a stream that does not come.
  if (!start_fence.ok()) shared_.observers.NotifyObservers(drivers_.camera, SensorEvent::kStreamStopped);
  return start_fence;
}

Status SensorStreamControl::StopStreaming(const std::optional<uint32_t>& request_id,
                                          const std::optional<StandbyRequest>& stop_request) {
  if (!state_.is_started) {
    MarkStopped();
    return OkStatus();
  }
  const PerfTrace trace(0, "StopStreaming wait sensor_stop_barrier");
  const Status front_end = WaitForLastFrame(request_id, stop_request.has_value());
  if (IsAborted(front_end)) {
    LOG(INFO) << "camera " << name_ << " abort stop streaming, request: " << request_id.value_or(UINT32_MAX);
    return OkStatus();
  }
  if (IsDeadlineExceeded(front_end)) {
    CameraPerfettoDataSource::ActivateTraceTrigger("android.hardware.camera.sensor-stop-timeout");
  }
  RETURN_IF_ERROR(front_end) << " Failed to wait for IP context done";

  SensorDriver& sensor = *drivers_.physical_driver;
  Status status = sensor.StreamOff(stop_request);
  if (!status.ok() && stop_request.has_value()) {
    LOG(INFO) << "multi-sensor controller stream off with fence failed, retrying. Status: " << status;
    status = sensor.StreamOff(stop_request);
  }
  RETURN_IF_ERROR(status) << "sensor " << sensor.GetName() << " of " << name_ << " did not stop";
  state_.is_started = false;
  shared_.observers.NotifyObservers(drivers_.camera, SensorEvent::kStreamStopped);
  MarkStopped();
  return OkStatus();
}

Status SensorStreamControl::WaitForLastFrame(const std::optional<uint32_t>& request_id, bool has_stop_request) {
  if (shared_.sensor_stop_barrier == nullptr) {
    LOG(INFO) << "camera " << name_
              << " won't use sensor stop blocker, stop will sync by qmis fence created by sensor driver"
              << ", transition_info: " << request_id.has_value()
              << ", sensor_stop_fence_identifier: " << has_stop_request;
    return OkStatus();
  }
  LOG(INFO) << name_ << " StopStreaming, waiting on barrier, request: " << request_id.value_or(UINT32_MAX);
  // The front end of a camera that took over comes up only after the sibling's last frame, and then awaits its own.
  if (has_taken_over_ && request_id.has_value() && shared_.sensor_start_barrier != nullptr) AwaitStartOfFrontEnd();
  return shared_.sensor_stop_barrier->Wait(drivers_.camera, kDefaultTimeout).status();
}

// As soon as the front end has its last frame, it holds back the sensor's next start. So it may be seen to be up only
// by what it has held the stop back with.
void SensorStreamControl::AwaitStartOfFrontEnd() const {
  const CameraId& camera = drivers_.camera;
  Status is_up;
  for (Duration waited; waited < kDefaultTimeout; waited += kFrontEndPollPeriod) {
    if (!shared_.sensor_stop_barrier->WaitUntilStepTaken(camera, ZeroDuration()).ok()) {
      return shared_.sensor_start_barrier->RemoveSignaledBlockers(camera).IgnoreError();
    }
    is_up = shared_.sensor_start_barrier->Wait(camera, kFrontEndPollPeriod).status();
    if (!IsDeadlineExceeded(is_up)) break;
  }
  if (!is_up.ok()) LOG(INFO) << name_ << " stops without its front end: " << is_up;
}

// For a start that is skipped, the front end comes up or refuses. Nobody has heard that refusal, which must not call
// off the next start; but the refusal of that one may be there already.
void SensorStreamControl::AwaitRestOfFrontEnd() {
  const CameraId& camera = drivers_.camera;
  PerCameraBarrierImpl* const start = shared_.sensor_start_barrier.get();
  PerCameraBarrierImpl* const streaming = shared_.sensor_streaming_barrier.get();
  const int skipped = std::exchange(starts_before_standby_, 0);
  if (streaming == nullptr) return;
  const Duration limit = Stretched(kRestLimit);
  int refused = 0;
  Status rested;
  for (Duration waited; waited < limit; waited += kFrontEndPollPeriod) {
    rested = streaming->WaitUntilStepTaken(camera, kFrontEndPollPeriod);
    const int may_be_refused = rested.ok() ? skipped - 1 : skipped;
    if (start != nullptr) refused += start->RemoveAborts(camera, may_be_refused - refused);
    if (rested.ok()) return;
    if (skipped > 0 && refused == skipped) return ForgetSkippedStarts();
  }
  LOG(WARNING) << name_ << " starts or takes over its sensor while its front end is up: " << rested;
}

// With its refusal the front end has let the start go, and holds it back again only when it tries the next frame. A
// sensor that came first would stream to nobody, and none of its frames would ever be seen to begin.
void SensorStreamControl::AwaitReturnOfFrontEnd() {
  if (!std::exchange(was_refused_, false)) return;
  const Status returned = shared_.sensor_start_barrier->WaitUntilBlocked(drivers_.camera, Stretched(kReturnLimit));
  if (!returned.ok()) LOG(WARNING) << name_ << " starts though its front end has not tried again: " << returned;
}

Status SensorStreamControl::TakeOver(std::shared_ptr<void> leaving_front_end, const ShutterNotifications& shutters) {
  shared_.permissions.Inherit(drivers_.camera);
  // Those of the last time, which ended without a stop.
  if (shared_.sensor_stop_barrier != nullptr)
    shared_.sensor_stop_barrier->RemoveSignaledBlockers(drivers_.camera).IgnoreError();
  MarkStarted();
  has_taken_over_ = true;
  RETURN_IF_ERROR(drivers_.physical_driver->TransitDuringStreaming(drivers_.is_virtual(), /*transit=*/true,
                                                                   /*immediately=*/false,
                                                                   std::move(leaving_front_end)));
  // This camera's front end comes up after the sibling's last frame, and the kernel counts the link's frames from then.
  // Settings for the next ones can only be timed by that count.
  if (shared_.sensor_start_barrier != nullptr) {
    const Status is_up = shared_.sensor_start_barrier->Wait(drivers_.camera, kDefaultTimeout).status();
    if (!is_up.ok()) LOG(INFO) << name_ << " takes its sensor over without its front end: " << is_up;
  }
  for (int64_t count = 0; const auto& shutter : shutters) shutter->SetSensorFrameCount(++count);
  drivers_.physical_driver->ResetFrameState();
  if (drivers_.is_virtual()) drivers_.sensor_driver->ResetFrameState();
  return OkStatus();
}

Status SensorStreamControl::HandOver(uint32_t request_id, const std::optional<StandbyRequest>& stop_request) {
  VirtualPairState* const pair = drivers_.virtual_pair.get();
  if (pair != nullptr && !pair->LeaveFrontEnd(drivers_.camera, request_id, streaming_blocker_)) {
    LOG(INFO) << name_ << " stops its sensor, since nobody takes it over for request " << request_id;
    return StopStreaming(request_id, stop_request);
  }
  MarkStopped();
  return drivers_.physical_driver->TransitDuringStreaming(drivers_.is_virtual(), /*transit=*/false,
                                                          /*immediately=*/false);
}

Status SensorStreamControl::StopLeftSensor() {
  VirtualPairState* const pair = drivers_.virtual_pair.get();
  const std::optional<CameraId> left_by = pair != nullptr ? pair->GetLeavingCamera() : std::nullopt;
  if (!left_by.has_value()) return OkStatus();
  LOG(INFO) << name_ << " stops the sensor that " << CameraIdToString(*left_by) << " has left running";
  if (shared_.sensor_stop_barrier != nullptr) {
    const Status has_last_frame = shared_.sensor_stop_barrier->Wait(*left_by, Stretched(kReturnLimit)).status();
    if (!has_last_frame.ok()) LOG(INFO) << name_ << " " << has_last_frame;
  }
  RETURN_IF_ERROR(drivers_.physical_driver->StreamOff(std::nullopt));
  pair->EndHandOver();
  pair->TakeFrontEnd();  // and lets it go
  shared_.observers.NotifyObservers(*left_by, SensorEvent::kStreamStopped);
  return OkStatus();
}

void SensorStreamControl::MarkStarted() {
  if (drivers_.virtual_pair != nullptr) drivers_.virtual_pair->EndHandOver();
  state_.is_started = true;
  skipped_starts_ = 0;
  KeepFrontEndUp();
}

void SensorStreamControl::SkipStart() {
  if (state_.is_started) return;
  if (skipped_starts_ == 0) {
    AwaitRestOfFrontEnd();  // may forget those of before
    KeepFrontEndUp();
  }
  ++skipped_starts_;
}

// The front end has refused them all. So it will not look whether the sensor rests, and nobody is to wait for that.
void SensorStreamControl::ForgetSkippedStarts() {
  was_refused_ = true;
  skipped_starts_ = 0;
  streaming_blocker_ = nullptr;
  if (shared_.sensor_streaming_barrier != nullptr)
    shared_.sensor_streaming_barrier->RemoveSignaledBlockers(drivers_.camera).IgnoreError();
}

void SensorStreamControl::KeepFrontEndUp() {
  if (shared_.sensor_streaming_barrier == nullptr || streaming_blocker_ != nullptr) return;
  auto blocker = shared_.sensor_streaming_barrier->AcquireBlocker(drivers_.camera, "sensor streaming", kDefaultTimeout);
  if (!blocker.ok()) LOG(ERROR) << name_ << " cannot tell the front end that it streams: " << blocker.status();
  streaming_blocker_ = std::move(blocker).value_or(nullptr);
}

void SensorStreamControl::MarkStopped() {
  has_taken_over_ = false;
  starts_before_standby_ += std::exchange(skipped_starts_, 0);
  state_.is_started = false;
  streaming_blocker_ = nullptr;
  shared_.permissions.Release(drivers_.camera);
}

}  // namespace rezaz
