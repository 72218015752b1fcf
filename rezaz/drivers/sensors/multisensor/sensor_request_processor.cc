#include "rezaz/drivers/sensors/multisensor/sensor_request_processor.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/qmis/stretched_timeout.h"

namespace rezaz {
namespace {

using rezaz_api::SensorPerFrameProperties;
using rezaz_api::SensorPerFrameSettings;
using rezaz_api::SensorSyncRole;

constexpr Duration kPeerSettingsTimeout = Milliseconds(200);

// Whether the camera follows a lead whose sensor is switching between its two cameras.
bool IsTransitionFollower(const MulticamState& state, const VirtualTransitionCameraInfo& transitions) {
  const auto lead = static_cast<int32_t>(state.lead_camera_id);
  return state.current_camera_id != state.lead_camera_id &&
         std::ranges::any_of(transitions, [](const VirtualTransition& t) { return t.from != -1; }) &&
         std::ranges::any_of(transitions, [&](const VirtualTransition& t) { return t.from == lead || t.to == lead; });
}

template <auto... kMembers>
void MoveMembers(SensorPerFrameProperties& from, SensorPerFrameProperties& to) {
  ((to.*kMembers = std::move(from.*kMembers)), ...);
}

void TakeExposureValues(SensorPerFrameProperties& from, SensorPerFrameProperties& to) {
  using P = SensorPerFrameProperties;
  MoveMembers<&P::analog_gain, &P::digital_gain, &P::frame_duration, &P::exposure_time, &P::flash_status,
              &P::rolling_shutter_skew, &P::isp_gain, &P::mid_analog_gain, &P::mid_digital_gain, &P::long_analog_gain,
              &P::long_digital_gain, &P::mid_exposure_time, &P::long_exposure_time, &P::noise_profile,
              &P::mid_noise_profile, &P::long_noise_profile>(from, to);
}

}  // namespace

SensorRequestProcessor::SensorRequestProcessor(MultiSensorSharedState& shared, const CameraSensorDrivers& drivers,
                                               const OpenSensor& state, const SensorOpenRequirements& requirements,
                                               const rezaz_api::SensorModeInfo& mode)
    : shared_(shared),
      drivers_(drivers),
      state_(state),
      keep_sync_role_(requirements.override_sensor_sync_mode),
      queues_shutters_(!requirements.setting_effective_frame_override_enabled),
      exposure_mode_(mode.GetExposureMode()),
      frame_timing_(mode.frame_timing) {}

StatusOr<SensorResult> SensorRequestProcessor::ProcessRequest(const SensorRequest& request,
                                                              SensorPerFrameSettings& settings) {
  const CameraId& camera = drivers_.camera;
  SensorDriver& sensor = *drivers_.physical_driver;
  if (drivers_.virtual_pair != nullptr) {
    RETURN_IF_ERROR(drivers_.virtual_pair->WaitForTransitionFence(camera, request.transition_info,
                                                                  VirtualPairState::kTransitionTimeout));
  }
  if (drivers_.is_virtual() && (settings.restart_virtual_driver || !state_.is_started)) {
    drivers_.sensor_driver->ResetFrameState();
    sensor.SetVirtualDriver(drivers_.sensor_driver);
  }
  RETURN_IF_ERROR(Synchronize(request, settings));

  // Frames are numbered from 0 again when their graph restarts.
  if (request.frame_number <= last_abandoned_frame_) last_abandoned_frame_ = MultiSensorContext::kNoFrame;
  SensorResult result;
  const auto apply = [&](bool after_recovery) -> Status {
    if (after_recovery) {
      LOG(INFO) << "[Hang Recovery] Per-frame setting after recovery, frame = " << request.frame_number
                << ", request id = " << request.request_id << " , cam ID =" << camera.GetVorivuCameraHalIdDeprecated();
    }
    if (recovery_count_ != state_.recovery_count) AbandonFrames();
    ASSIGN_OR_RETURN(SensorFrameResult applied, Apply(request, settings));
    applied.properties.settings_time_ns = GetCurrentBootTimeNanos();
    ShutterNotifications shutters = MakeShutters(request, applied.properties);
    if (queues_shutters_) sensor.AddPendingShutters(shutters);
    last_frame_ = request.frame_number;
    result = {applied.frame_number, std::move(applied.properties), std::move(shutters)};
    return OkStatus();
  };
  RETURN_IF_ERROR(shared_.recovery.RunRequest(state_, request.frame_number, request.request_id, apply));

  shared_.request_order.NoteApplied(camera, request.request_id, result.properties.sensor_frame_count, sensor,
                                    result.shutter_notifications.back());
  if (const auto report = shared_.coordinator.GetSyncReport(camera, request.request_id)) {
    result.properties.sync_difference = report->reported_sync_diff;
    result.properties.exposure_difference = report->exposure_diff;
  }
  return result;
}

Status SensorRequestProcessor::Synchronize(const SensorRequest& request, SensorPerFrameSettings& settings) {
  SensorDriver& sensor = *drivers_.physical_driver;
  // First, since the settings may wake a peer that is to start with this sensor, not before it.
  const bool is_streaming = sensor.IsStreaming();
  if (!is_streaming)
    shared_.request_order.AlignStart(drivers_.camera, request.request_id, settings.exposure_time, sensor);

  const MulticamState* const state = request.multicam_state;
  const bool in_group = state != nullptr && state->num_active_cameras >= 2;
  const bool synchronize = in_group && state->enable_framesync;
  std::shared_ptr<Fence> settings_ready;
  if (in_group) {
    if (synchronize && !keep_sync_role_) {
      settings.sync_role =
          state->current_camera_id == state->lead_camera_id ? SensorSyncRole::kLead : SensorSyncRole::kFollower;
    }
    settings.decimation_factor = state->fps_decimation_factor;
    ASSIGN_OR_RETURN(settings_ready,
                     shared_.coordinator.CollectSettings(drivers_.camera, sensor, request.request_id, synchronize,
                                                         state->num_active_cameras, settings));
  }
  if (synchronize && settings_ready != nullptr &&
      (!is_streaming || IsTransitionFollower(*state, request.virtual_transitions))) {
    WaitForPeerSettings(*settings_ready, request.request_id);
  }
  if (state != nullptr) NoteLead(*state, request.request_id);
  if (const auto change = std::exchange(lead_change_, std::nullopt)) {
    shared_.request_order.AwaitOldLead(drivers_.camera, change->old_lead, change->request_id, settings.exposure_time,
                                       sensor);
  }
  settings.software_sync = synchronize && shared_.coordinator.UsesSoftwareSync();
  return OkStatus();
}

void SensorRequestProcessor::NoteLead(const MulticamState& state, uint32_t request_id) {
  if (state.current_camera_id != state.lead_camera_id) {
    ForgetLead();
  } else if (state.is_lead_camera_switch != 0) {
    lead_change_ = {state.previous_lead_camera_id, request_id};
  }
}

void SensorRequestProcessor::WaitForPeerSettings(const Fence& settings_ready, uint32_t request_id) const {
  const std::string& name = drivers_.sensor_driver->GetName();
  const Time start = SensorNow();
  const Status status = Fence::WaitWithTimeout(&settings_ready, Stretched(kPeerSettingsTimeout));
  LOG(INFO) << " SW sync: " << name << " waited " << SensorNow() - start << " request " << request_id;
  if (status.ok()) return;
  LOG(WARNING) << " SW sync: " << name << " request id " << request_id << " wait on fence result: " << status
               << ". Frames may not be in sync.";
}

StatusOr<SensorFrameResult> SensorRequestProcessor::Apply(const SensorRequest& request,
                                                          SensorPerFrameSettings& settings) const {
  SensorFrameRequest frame = {.frame_number = request.frame_number,
                              .request_id = request.request_id,
                              .batch_size = request.batch_size,
                              .camera_id = drivers_.camera};
  if (!drivers_.is_virtual()) return drivers_.physical_driver->ApplyPerFrameSettings(frame, settings);

  frame.properties_only = true;
  ASSIGN_OR_RETURN(SensorFrameResult computed, drivers_.sensor_driver->ApplyPerFrameSettings(frame, settings));
  frame.properties_only = false;
  frame.precomputed = computed.properties.exposure_set;
  ASSIGN_OR_RETURN(SensorFrameResult written, drivers_.physical_driver->ApplyPerFrameSettings(frame, settings));
  TakeExposureValues(computed.properties, written.properties);
  return written;
}

ShutterNotifications SensorRequestProcessor::MakeShutters(const SensorRequest& request,
                                                          const SensorProperties& properties) const {
  ExposureSetBase<Duration> times(exposure_mode_);
  times.GetFirstExposure() = properties.exposure_time;
  if (times.size() >= 2) times.SetLastExposure(properties.long_exposure_time);
  if (times.size() == 3) times.SetMiddleExposure(properties.mid_exposure_time);
  const SensorFrameTiming timing = {.exposure_order = frame_timing_.exposure_order,
                                    .first_exposure_start_offset = frame_timing_.first_exposure_start_offset,
                                    .exposure_end_offset = frame_timing_.exposure_end_offset,
                                    .frame_duration = properties.frame_duration,
                                    .exposure_end_shift = frame_timing_.exposure_end_shift,
                                    .last_exposure_readout_delay = frame_timing_.last_exposure_readout_delay,
                                    .first_exposure_readout_delay = frame_timing_.first_exposure_readout_delay};
  ShutterNotifications shutters;
  for (int32_t i = 0; i < request.batch_size; ++i) {
    shutters.push_back(
        std::make_shared<ShutterNotification>(request.request_id, drivers_.camera, ExposureSet<Duration>(times), timing,
                                              request.frame_number + i, properties.sensor_frame_count + i));
  }
  return shutters;
}

void SensorRequestProcessor::AbandonFrames() {
  last_abandoned_frame_ = last_frame_;
  recovery_count_ = state_.recovery_count;
}

void SensorRequestProcessor::CleanupPendingShutter(std::span<const std::shared_ptr<ShutterNotification>> shutters) {
  if (shutters.empty()) return;
  const ShutterNotification& first = *shutters.front();
  bool queued = false;
  const auto queue = [&](bool) {
    if (recovery_count_ != state_.recovery_count) AbandonFrames();
    queued = first.frame_number() > last_abandoned_frame_;
    if (queued) drivers_.physical_driver->AddPendingShutters(shutters);
    return OkStatus();
  };
  shared_.recovery.RunRequest(state_, first.frame_number(), first.request_id(), queue).IgnoreError();
  if (queued) return;
  LOG(INFO) << CameraIdToString(drivers_.camera) << " CleanupPendingShutter of frame " << first.frame_number()
            << " request " << first.request_id()
            << " because this shutter is inserted late and the corresponding frame was aborted";
  for (const auto& shutter : shutters) shutter->SignalWithCurrentTimeIfPending();
}

}  // namespace rezaz
