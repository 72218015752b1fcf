#include "rezaz/drivers/sensors/multisensor/multisensor_context_impl.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/api/properties/sensor_module_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/drivers/sensors/multisensor/first_failure.h"
#include "rezaz/drivers/sensors/multisensor/sensor_calibration_loading.h"
#include "rezaz/drivers/sensors/multisensor/sensor_mode_setting.h"
#include "rezaz/qmis/dpm/dpm_bandwidth_controller_v1.h"
#include "rezaz/qmis/qmis_fence.h"

namespace rezaz {
namespace {

bool Suspends(const CameraSensorDrivers& drivers, const SensorOpenRequirements& requirements) {
  return requirements.open_suspended && drivers.physical_driver->GetModuleInfo().supports_suspend;
}

bool IsActive(PowerMode mode) { return mode >= PowerMode::kNormal && mode < PowerMode::kStandby; }

}  // namespace

MultiSensorContextImpl::MultiSensorContextImpl(MultiSensorSharedState& shared, const CameraSensorDrivers& drivers,
                                               const SensorOpenRequirements& requirements)
    : shared_(shared),
      drivers_(drivers),
      requirements_(requirements),
      enable_force_powerdown_(kEnableForcePowerdown.Get()),
      state_{drivers.camera, *drivers.physical_driver},
      power_(drivers, Suspends(drivers, requirements)),
      stream_(shared, drivers, state_) {}

Status MultiSensorContextImpl::Open(PreferredFrequencyProvider* preferred_clock_provider) {
  ASSIGN_OR_RETURN(const size_t open_sensors, shared_.recovery.Add(state_));
  has_camera_ = true;
  if (open_sensors == 1) shared_.coordinator.Reset();
  if (drivers_.is_virtual()) drivers_.sensor_driver->ReadDebugGains();
  drivers_.physical_driver->ReadDebugGains();
  if (const Status status = power_.PowerUp(); !status.ok()) {
    return UnavailableErrorBuilder() << CameraIdToString(drivers_.camera) << " power up failed, " << status;
  }

  // The main camera is the one that is wanted first.
  const bool suspend_after_open = Suspends(drivers_, requirements_) && !requirements_.power_up_only &&
                                  drivers_.camera.GetModuleSpec().lens_type != LensType::kNormal;
  const bool skip_settings = suspend_after_open || requirements_.settings_loaded_in_early_stage;
  if (const Status status = skip_settings ? OkStatus() : LoadSettings(); !status.ok()) {
    RETURN_IF_ERROR(power_.PowerDown());
    return status;
  }
  const SensorLinkRates rates = preferred_clock_provider != nullptr
                                    ? GetPreferredLinkRates(drivers_, *preferred_clock_provider)
                                    : SensorLinkRates();
  if (!requirements_.power_up_only) RETURN_IF_ERROR(SetMode(rates, skip_settings));
  return suspend_after_open ? power_.DeviceSuspend() : OkStatus();
}

Status MultiSensorContextImpl::LoadSettings() {
  SensorDriver& sensor = *drivers_.physical_driver;
  if (const Status status = sensor.LoadOtpAndResetSettings(); !status.ok()) {
    return UnavailableErrorBuilder() << sensor.GetName() << " Load OTP and reset settings failed, " << status;
  }
  // Where no start follows, nothing else would tell whether the sensor has taken them.
  if (const Status status = sensor.LoadInitSettings(/*synchronous=*/requirements_.power_up_only); !status.ok()) {
    return UnavailableErrorBuilder() << sensor.GetName() << "  Load init settings failed, " << status;
  }
  return OkStatus();
}

Status MultiSensorContextImpl::SetMode(const SensorLinkRates& rates, bool skip_settings) {
  shared_.observers.NotifyObservers(drivers_.camera, SensorEvent::kSettingMode);
  RETURN_IF_ERROR(SetSensorMode(drivers_, requirements_, rates, skip_settings));
  ASSIGN_OR_RETURN(const rezaz_api::SensorModeInfo mode, drivers_.sensor_driver->GetModeInfo());
  transit_during_streaming_ = mode.transit_during_streaming;
  requests_.emplace(shared_, drivers_, state_, requirements_, mode);
  // Last: also when its vote is refused, the camera is registered until CleanUp.
  return shared_.dpm_bandwidth_controller->RegisterSensor(drivers_.camera, mode, drivers_.is_virtual(),
                                                          requirements_.secure_session);
}

MultiSensorContextImpl::~MultiSensorContextImpl() {
  if (!has_camera_) return;
  CleanUp();
  ReleasePower();
  shared_.recovery.Remove(state_);
}

void MultiSensorContextImpl::CleanUp() {
  const CameraId& camera = drivers_.camera;
  if (requests_.has_value()) {
    const Status stopped = stream_.StopStreaming(std::nullopt, std::nullopt);
    stream_.MarkStopped();
    const Status status = FirstFailure({stopped, shared_.dpm_bandwidth_controller->UnregisterSensor(camera)});
    for (const auto& barrier : {shared_.sensor_start_barrier, shared_.sensor_stop_barrier}) {
      if (barrier != nullptr) barrier->RemoveSignaledBlockers(camera).IgnoreError();
    }
    if (!status.ok()) LOG(ERROR) << "Closing the sensor of " << CameraIdToString(camera) << ": " << status;
  }
  if (drivers_.virtual_pair != nullptr) drivers_.virtual_pair->ResetTransitions();
  shared_.coordinator.RemoveCamera(camera);
  shared_.request_order.NoteStopped(camera);
  shared_.request_order.Reset();
}

void MultiSensorContextImpl::ReleasePower() {
  const SensorDriver& sensor = *drivers_.physical_driver;
  const bool stays_on =
      sensor.GetModuleInfo().keep_powered_until_close && !enable_force_powerdown_ && sensor.IsPoweredUp();
  // The second finds nothing to do when the first has succeeded.
  const Status status = FirstFailure({stays_on ? power_.LeavePowered() : OkStatus(), power_.PowerDown()});
  if (!status.ok()) LOG(ERROR) << "Powering down the sensor of " << CameraIdToString(drivers_.camera) << ": " << status;
}

Status MultiSensorContextImpl::LoadCalibrationData(const CalibrationDataController& calibration) {
  // The sensor takes one set. A session opens both cameras at the same time, and either might be first.
  if (drivers_.is_virtual() && requirements_.is_sibling_camera_participating) return OkStatus();
  ASSIGN_OR_RETURN(const rezaz_api::SensorModeInfo mode, drivers_.sensor_driver->GetModeInfo());
  return drivers_.physical_driver->SetCalibrationData(GatherSensorCalibration(drivers_.camera, mode, calibration));
}

void MultiSensorContextImpl::SetPerformanceAnalyzer(CpaHandle analyzer) {
  drivers_.sensor_driver->SetPerformanceAnalyzer(analyzer);
}

StatusOr<SensorResult> MultiSensorContextImpl::ProcessRequest(const SensorRequest& request,
                                                              rezaz_api::SensorPerFrameSettings settings) {
  CHECK(requests_.has_value()) << "a context that only powers its sensor takes no request";
  RETURN_IF_ERROR(power_.DeviceResume(/*skip_settings=*/false));
  if (!state_.is_started && SkipsStopFence(request.transition_info)) stream_.AwaitRestOfFrontEnd();
  if (!state_.is_started) RETURN_IF_ERROR(EndLostHandOver(request.transition_info));
  ASSIGN_OR_RETURN(SensorResult result, requests_->ProcessRequest(request, settings));
  if (!state_.is_started && SkipsStopFence(request.transition_info) && drivers_.physical_driver->IsStreaming()) {
    result.properties.sensor_frame_count = 1;  // for the front end, which comes up for this frame
    takeover_shutters_ = result.shutter_notifications;
  }
  return result;
}

// When the request is lost that was to take the running sensor over from the sibling, that runs on with the sibling's
// view. So the next request, for whichever of the two, starts it anew.
Status MultiSensorContextImpl::EndLostHandOver(const PowerModeUpdateInfo& transition_info) {
  VirtualPairState* const pair = drivers_.virtual_pair.get();
  if (pair == nullptr) return OkStatus();
  RETURN_IF_ERROR(pair->WaitForTransitionFence(drivers_.camera, transition_info, VirtualPairState::kTransitionTimeout));
  const std::optional<CameraId> left_by = pair->GetLeavingCamera();
  const bool takes_over = SkipsStopFence(transition_info) && left_by != drivers_.camera;
  return takes_over ? OkStatus() : stream_.StopLeftSensor();
}

void MultiSensorContextImpl::NotifyRequestDropped(uint32_t request_id, const MulticamState* multicam_state) {
  // It may have been the one that was to take the sensor over.
  if (drivers_.virtual_pair != nullptr && !state_.is_started) {
    if (!stream_.has_skipped_start()) drivers_.virtual_pair->NoteLostWake(request_id);
    drivers_.virtual_pair->TakeFrontEnd();
  }
  stream_.SkipStart();
  shared_.coordinator.CancelRequest(drivers_.camera, request_id);
  shared_.request_order.NoteDropped(drivers_.camera, request_id);
  if (multicam_state != nullptr) requests_->NoteLead(*multicam_state, request_id);
}

void MultiSensorContextImpl::CleanupPendingShutter(std::span<const std::shared_ptr<ShutterNotification>> shutters) {
  requests_->CleanupPendingShutter(shutters);
}

StatusOr<std::shared_ptr<QmisFence>> MultiSensorContextImpl::UpdatePowerMode(
    PowerMode mode, int64_t frame_number, const PowerModeUpdateInfo& transition_info,
    const std::optional<StandbyRequest>& standby_request) {
  CHECK(requests_.has_value()) << "a context that only powers its sensor has no power modes";
  const std::shared_ptr<QmisFence> no_fence;
  if (mode == PowerMode::kStandby) {
    requests_->ForgetLead();
    if (frame_number == kNoFrame) {
      shared_.request_order.NoteStopped(drivers_.camera);
    } else {
      shared_.request_order.NoteStandby(
          drivers_.camera, standby_request ? standby_request->request_id : transition_info.framework_request_id);
    }
  }
  // A camera that does not take the sensor over now lets its sibling's front end go. Before any return, so that the
  // sibling is released also when the mode is refused.
  std::shared_ptr<void> leaving_front_end;
  if (drivers_.virtual_pair != nullptr && !state_.is_started) leaving_front_end = drivers_.virtual_pair->TakeFrontEnd();
  if (!IsActive(mode) && mode != PowerMode::kStandby) {
    return UnknownErrorBuilder() << "Unsupported power mode " << PowerModeToString(mode);
  }
  // Nobody takes the sensor over any more when a session ends, or a turn of which every request was lost.
  const bool ends_lost_turn = mode == PowerMode::kStandby && stream_.has_skipped_start();
  if (!state_.is_started && (frame_number == kNoFrame || ends_lost_turn)) {
    const Status stopped = stream_.StopLeftSensor();
    if (frame_number == kNoFrame) RETURN_IF_ERROR(stopped);
    // The next request tries again. The sibling may wait for this camera's transition fence, which must not stay open.
    if (!stopped.ok()) LOG(ERROR) << CameraIdToString(drivers_.camera) << " " << stopped;
  }
  if (mode == state_.dpm_mode && mode == PowerMode::kStandby) {
    if (!state_.is_started) stream_.MarkStopped();  // else the front end has called its stop off
    if (frame_number != kNoFrame && drivers_.virtual_pair != nullptr) {
      drivers_.virtual_pair->SignalTransitionFence(drivers_.camera, transition_info);
    }
    return no_fence;
  }
  if (mode == state_.dpm_mode) {
    if (drivers_.physical_driver->IsStreaming()) return no_fence;
    LOG(INFO) << "cam " << drivers_.camera.GetVorivuCameraHalIdDeprecated() << " retry stream on at frame "
              << frame_number;
  }

  if (const Status recovered = shared_.recovery.WaitUntilRecoveryDone(state_, mode, frame_number); !recovered.ok()) {
    // As after any start that fails: no frame will come for the shutters that wait.
    if (!drivers_.physical_driver->IsStreaming()) {
      drivers_.physical_driver->FailPendingShutters(recovered);
      requests_->AbandonFrames();
    }
    return recovered;
  }
  if (IsActive(mode)) return Activate(transition_info, std::move(leaving_front_end));
  RETURN_IF_ERROR(StandBy(frame_number, transition_info, standby_request));
  return no_fence;
}

StatusOr<std::shared_ptr<QmisFence>> MultiSensorContextImpl::Activate(const PowerModeUpdateInfo& transition_info,
                                                                      std::shared_ptr<void> leaving_front_end) {
  RETURN_IF_ERROR(power_.DeviceResume(/*skip_settings=*/false));
  shared_.dpm_bandwidth_controller->SetSensorStreaming(drivers_.camera, true);
  // A sibling whose own start was called off has left nothing to take over.
  if (SkipsStopFence(transition_info) && drivers_.physical_driver->IsStreaming()) {
    RETURN_IF_ERROR(stream_.TakeOver(std::move(leaving_front_end), std::exchange(takeover_shutters_, {})));
    state_.dpm_mode = PowerMode::kNormal;
    return std::shared_ptr<QmisFence>();
  }
  leaving_front_end = nullptr;  // this camera's own can only start after it
  StatusOr<std::shared_ptr<QmisFence>> start_fence = stream_.StartStreaming(transition_info.framework_request_id);
  state_.dpm_mode = PowerMode::kNormal;
  if (!drivers_.physical_driver->IsStreaming()) requests_->AbandonFrames();
  return start_fence;
}

Status MultiSensorContextImpl::StandBy(int64_t frame_number, const PowerModeUpdateInfo& transition_info,
                                       const std::optional<StandbyRequest>& standby_request) {
  VirtualPairState* const pair = drivers_.virtual_pair.get();
  if (frame_number == kNoFrame && pair != nullptr) {
    pair->AbandonTransitions();
    LOG(INFO) << "Resetting stream_on_framework_request_id for camera "
              << drivers_.camera.GetVorivuCameraHalIdDeprecated();
  }
  RETURN_IF_ERROR(SkipsStopFence(transition_info)
                      ? stream_.HandOver(transition_info.framework_request_id, standby_request)
                      : stream_.StopStreaming(transition_info.framework_request_id, standby_request));
  if (!transition_info.is_virtual_transition) RETURN_IF_ERROR(power_.DeviceSuspend());
  if (!drivers_.physical_driver->IsStreaming()) requests_->AbandonFrames();
  if (pair != nullptr) pair->SignalTransitionFence(drivers_.camera, transition_info);
  shared_.coordinator.RemoveCamera(drivers_.camera);
  state_.dpm_mode = PowerMode::kStandby;
  shared_.dpm_bandwidth_controller->SetSensorStreaming(drivers_.camera, false);
  return OkStatus();
}

bool MultiSensorContextImpl::SkipsStopFence(const PowerModeUpdateInfo& transition_info) const {
  return transition_info.is_virtual_transition && transit_during_streaming_;
}

std::shared_ptr<QmisFence> MultiSensorContextImpl::GetStopFence() {
  return drivers_.physical_driver->CreateStopFence();
}

Status MultiSensorContextImpl::Flush(bool recent_long_exposure, uint32_t request_id) {
  SensorDriver& sensor = *drivers_.physical_driver;
  if (!drivers_.is_virtual()) sensor.SetFlushRequestId(request_id);
  // A flush of all names request 0, with which a later session begins.
  if (request_id != 0) shared_.coordinator.CancelRequest(drivers_.camera, request_id);
  if (!recent_long_exposure || !sensor.IsStreaming()) return OkStatus();
  return shared_.recovery.RunUnlessRecovering([&] {
    sensor.SetAbortOnPause(true);
    // Also a pause that fails may have stopped the sensor.
    std::shared_ptr<QmisFence> resume_fence;
    const Status status = FirstFailure({sensor.Pause(/*resume_streaming=*/false, nullptr, drivers_.is_virtual()),
                                        sensor.Pause(/*resume_streaming=*/true, &resume_fence)});
    if (resume_fence != nullptr) resume_fence->Signal(OkStatus());
    return status;
  });
}

}  // namespace rezaz
