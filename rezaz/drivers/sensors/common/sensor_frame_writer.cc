#include "rezaz/drivers/sensors/common/sensor_frame_writer.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/drivers/sensors/common/exposure_model.h"
#include "rezaz/drivers/sensors/common/exposure_registers.h"
#include "rezaz/drivers/sensors/common/sensor_noise_model.h"

namespace rezaz {
namespace {

using rezaz_api::SensorModeInfo;
using rezaz_api::SensorPerFrameSettings;

constexpr Duration kSyncStep = Milliseconds(5);         // by which one frame may be lengthened
constexpr Duration kWriteMargin = Milliseconds(6);      // for writing a frame's registers
constexpr Duration kStreamOnMargin = Milliseconds(30);  // from the first settings to the start
constexpr Duration kLongFrame = Milliseconds(200);
constexpr Duration kAlwaysLoggedFrame = Seconds(5);

bool IsMultiframeHdr(const SensorModeInfo& info) {
  return (info.post_process & rezaz_api::kPostProcessMultiframeHdr) != 0;
}

// The first frame of the batch that an event stands for.
int64_t FirstFrameOf(int64_t event_count, int32_t frames_per_event) { return (event_count - 1) * frames_per_event + 1; }

// They outlive the program, which owns the bytes of its burst writes: there must be none among them.
IoEntryVec CopyEntries(SensorProgram& program) {
  IoEntryVec entries = program.Take();
  program.Append(entries);
  return entries;
}

float Percent(int64_t part, int64_t whole) { return whole == 0 ? 0 : part * 100.f / whole; }

}  // namespace

StatusOr<SensorFrameResult> SensorFrameWriter::ApplyPerFrameSettings(const SensorFrameRequest& request,
                                                                     SensorPerFrameSettings& settings) {
  const std::shared_ptr<const ActiveSensorMode> mode = context_.modes.Get();
  if (mode == nullptr) return FailedPreconditionError("Sensor not configured");
  if (is_recovering_) {
    LOG(INFO) << "[Hang Recovery] " << setup_.name << " return last per frame properties during recovering on frame "
              << request.frame_number;
    return SensorFrameResult{request.frame_number, sensor_properties_};
  }
  NoteRequest(request, settings);

  const auto info = context_.modes.GetModeInfo(/*is_virtual=*/request.precomputed.has_value());
  SensorExposureSet exposure;
  if (!request.precomputed) LimitSettings(*mode, *info, settings);
  const SyncStep sync = TakeSyncStep(request, settings);
  if (request.precomputed) {
    exposure = *request.precomputed;
  } else {
    settings.frame_duration += sync.lengthening;
    ASSIGN_OR_RETURN(exposure, ExposureModel(setup_, *mode).Convert(settings));
    if (IsMultiframeHdr(*info)) settings.frame_duration *= 2;
  }
  const int32_t frames = std::max(settings.decimation_factor, 1);
  const Duration frame_time = settings.frame_duration * frames;
  Describe(*info, settings, exposure);
  // As the application has asked for it: both frames of a multi-frame HDR pair are lengthened.
  sensor_properties_.frame_duration = frame_time - sync.lengthening * frames * (IsMultiframeHdr(*info) ? 2 : 1);
  if (request.properties_only) {
    context_.timeline.Update([&](FrameTimeline& timeline) {
      timeline.exposure_time = settings.exposure_time;
      timeline.previous_frame_time = std::exchange(timeline.current_frame_time, frame_time);
    });
    return SensorFrameResult{request.frame_number, sensor_properties_};
  }

  if (is_warming_up_.exchange(false)) {
    LOG(INFO) << "[Hang Recovery] " << setup_.name << " processing warm up request " << request.request_id
              << ", frame = " << request.frame_number;
  }
  if (const Status status = WriteFrame(request, *mode, *info, settings, sync, frame_time); !status.ok()) {
    side_settings_.Forget();
    return status;
  }
  DescribeSubmittedFrame(*info, settings);
  return SensorFrameResult{request.frame_number, sensor_properties_};
}

void SensorFrameWriter::NoteRequest(const SensorFrameRequest& request, const SensorPerFrameSettings& settings) {
  const FrameTimeline before = context_.timeline.Get();
  if (const int64_t flushed = flushed_request_id_.exchange(-1); flushed >= 0) {
    LOG(INFO) << setup_.name << " request id: " << flushed
              << " flushed. last request id: " << before.current_request_id;
  }
  const std::optional<int64_t> effective_count =
      request.properties_only ? std::nullopt : settings.last_setting_effective_count_override;
  if (effective_count) {
    CHECK_GT(*effective_count, before.last_setting_effective_count)
        << setup_.name << " Override must be greater than present value";
    LOG(INFO) << setup_.name << " Overriding last_setting_effective_count_ from " << before.last_setting_effective_count
              << " to " << *effective_count << " due to ISP-FE override";
  }
  context_.timeline.Update([&](FrameTimeline& timeline) {
    timeline.current_request_id = request.request_id;
    timeline.batch_size = std::max(request.batch_size, 1);
    if (effective_count) timeline.last_setting_effective_count = *effective_count;
  });
}

void SensorFrameWriter::LimitSettings(const ActiveSensorMode& mode, const SensorModeInfo& info,
                                      SensorPerFrameSettings& settings) const {
  const float max_fps = info.frame_rate_range.max;
  Duration& duration = settings.frame_duration;
  settings.exposure_time =
      std::clamp(settings.exposure_time, mode.exposure_time_range.min, mode.exposure_time_range.max);
  if (const float fps = setup_.debug.frame_rate; fps > 0 && fps <= max_fps) {
    duration = Seconds(1) / fps;
    LOG_EVERY_N_SEC(INFO, 10) << setup_.name << " Set debug frame rate to " << fps;
  }
  if (IsMultiframeHdr(info)) duration /= 2;
  if (settings.lens_settling_time > ZeroDuration()) {
    if (setup_.properties.frame_delay == 1) {
      const Duration offset = Milliseconds(setup_.debug.amberlyn_settling_offset_ms.load());
      duration += std::max(ZeroDuration(), settings.lens_settling_time + offset);
    } else {
      LOG(INFO) << setup_.name << " amberlyn change may cause flickering.";
    }
  }
  duration = std::min(std::max(duration, Seconds(1) / max_fps),
                      Nanoseconds(setup_.properties.settings_range.exposure_time_ns.max));
}

// Two drivers serve a frame of a virtual camera, and both were told. The virtual one's decides how long the frame is,
// and the sensor's own, which writes it, leaves out others before it.
SensorFrameWriter::SyncStep SensorFrameWriter::TakeSyncStep(const SensorFrameRequest& request,
                                                            const SensorPerFrameSettings& settings) {
  const bool decimates = setup_.registers.frames_per_request && settings.decimation_factor >= 2;
  const int32_t frames_to_settle = decimates ? 1 : setup_.properties.frame_delay;
  const SyncStep step = context_.timeline.Update([&](FrameTimeline& timeline) {
    if (request.precomputed) timeline.sync.sync_offset = ZeroDuration();
    if (timeline.sync.offset_frames >= 1) {
      const int32_t frames = std::exchange(timeline.sync, {}).offset_frames;
      return SyncStep{.dropped_frames = request.properties_only ? 0 : frames};
    }
    if (settings.exposure_time >= settings.frame_duration || timeline.sync.sync_offset <= kSyncStep ||
        timeline.current_frame_count < stream_.last_sync_frame_count + frames_to_settle) {
      return SyncStep();
    }
    timeline.sync = {};
    stream_.last_sync_frame_count = timeline.current_frame_count;
    return SyncStep{.lengthening = kSyncStep};
  });
  if (step.dropped_frames > 0) {
    LOG(INFO) << setup_.name << " SW sync: frame drop for sync " << step.dropped_frames << " on request "
              << request.request_id;
  } else if (step.lengthening > ZeroDuration()) {
    LOG_EVERY_N_SEC(INFO, 5) << setup_.name << " SW sync: frame time updated to "
                             << settings.frame_duration + step.lengthening
                             << " to sync with peer. Frame_time_diff: " << step.lengthening;
  }
  return step;
}

void SensorFrameWriter::Describe(const SensorModeInfo& info, const SensorPerFrameSettings& settings,
                                 const SensorExposureSet& exposure) {
  SensorProperties& p = sensor_properties_;
  const auto noise_of = [&](const rezaz_api::SensorGainRequest& gains) {
    const double iso = gains.analog * gains.digital * p.base_iso;
    const NoiseProfile* const profile =
        LookupNoiseProfile(setup_.name, setup_.module, (info.post_process & rezaz_api::kPostProcessDodud) != 0, iso);
    if (profile == nullptr) return std::vector<double>();
    return ComputeNoiseModel(*profile, setup_.module.color_filter_arrangement, iso, gains.digital);
  };
  p.exposure_time = settings.exposure_time;
  p.analog_gain = settings.gains.analog;
  p.digital_gain = settings.gains.digital;
  p.isp_gain = settings.isp_gain.value_or(1);
  p.noise_profile = noise_of(settings.gains);
  if (exposure.exposures.size() >= 2) {
    p.long_exposure_time = settings.long_exposure_time;
    p.long_analog_gain = settings.long_gains.analog;
    p.long_digital_gain = settings.long_gains.digital;
    p.long_isp_gain = settings.long_isp_gain.value_or(1);
    p.long_noise_profile = noise_of(settings.long_gains);
  }
  if (exposure.exposures.size() == 3) {
    p.mid_exposure_time = settings.mid_exposure_time;
    p.mid_analog_gain = settings.mid_gains.analog;
    p.mid_digital_gain = settings.mid_gains.digital;
    p.mid_isp_gain = settings.mid_isp_gain.value_or(1);
    p.mid_noise_profile = noise_of(settings.mid_gains);
  }
  p.exposure_set = exposure;
  p.flash_status = !exposure.strobe_settings.empty() && settings.strobe_mode == 1;
  p.rolling_shutter_skew = info.rolling_shutter_skew;
  p.pd_rois = settings.pd_rois;
  p.is_streaming = context_.IsStreaming();
  p.stream_start = nullptr;
  p.raw_crop_region.reset();
  if (info.is_raw_stream) {
    const auto [x, y] = info.crop_offset;
    p.raw_crop_region = Rect(x, y, x + info.region_size.width * info.binning_factor.x,
                             y + info.region_size.height * info.binning_factor.y);
  }
}

void SensorFrameWriter::DescribeSubmittedFrame(const SensorModeInfo& info, const SensorPerFrameSettings& settings) {
  SensorProperties& p = sensor_properties_;
  const FrameTimeline timeline = context_.timeline.Get();
  p.sensor_frame_count = timeline.last_setting_effective_count;
  const auto occurrence = [&](const std::optional<SensorFrameEvents::Source>& source) {
    if (!source) return std::optional<SensorProperties::FrameEvent>();
    return std::optional<SensorProperties::FrameEvent>(
        {source->event.flags, source->event.code, source->device_id, p.sensor_frame_count});
  };
  p.frame_start_event = occurrence(context_.frame_events.frame_start());
  p.frame_end_event = occurrence(context_.frame_events.frame_end());
  if (const StatusOr<float> temperature = context_.temperature.ReadSensorTemp(timeline.current_frame_count);
      temperature.ok()) {
    p.temperature = *temperature;
  }
  p.hot_pixel_map = settings.hot_pixel_map_enabled ? context_.calibration.GetHotPixelMap(info) : std::nullopt;

  if (setup_.debug.read_back_registers && !context_.bus.ReadSettingsFromFile().ok()) {
    LOG(WARNING) << setup_.name << " read sensor register error";
  }
  if (setup_.debug.verbose_settings_log || p.frame_duration > kAlwaysLoggedFrame) {
    const double iso = p.analog_gain * p.digital_gain * p.base_iso;
    LOG(INFO) << setup_.name << " " << settings << " register settings : " << *p.exposure_set
              << " isp gain: " << p.isp_gain << " mid isp gain: " << p.mid_isp_gain
              << " long isp gain: " << p.long_isp_gain << " ISO: " << iso << " ISOxExp: " << p.exposure_time * iso
              << " request id: " << timeline.current_request_id << ". trigger frame "
              << timeline.last_exposure_trigger_frame_count << " setting effective " << p.sensor_frame_count
              << ", time_till_trigger_frame_ends " << stream_.time_till_trigger_frame_ends
              << ", required margin: " << stream_.required_margin;
  }
}

Status SensorFrameWriter::WriteFrame(const SensorFrameRequest& request, const ActiveSensorMode& mode,
                                     const SensorModeInfo& info, const SensorPerFrameSettings& settings,
                                     const SyncStep& sync, Duration frame_time) {
  const bool is_streaming = context_.IsStreaming();
  if (!is_streaming) RETURN_IF_ERROR(context_.modes.EnsureLoaded());
  const SensorSideSettings::Frame frame = {
      settings, info, request.frame_number, is_streaming, request.precomputed.has_value(), mode.xtc_enabled};
  SensorProgram program = context_.bus.NewProgram();
  side_settings_.AppendBeforeExposure(frame, program);
  AppendRegisterSettings(setup_, info, *sensor_properties_.exposure_set, is_streaming, program);
  side_settings_.AppendAfterExposure(frame, program);
  if (sync.lengthening > ZeroDuration() && settings.software_sync && !setup_.registers.prompt_sync.empty()) {
    LOG(INFO) << setup_.name << " prompt sync";
    program.Set(setup_.registers.prompt_sync);
  }

  // A frame that lasts for several of the sensor's leaves it the time to take the settings in.
  const int32_t last_decimation = context_.timeline.Update([&](FrameTimeline& timeline) {
    timeline.exposure_time = settings.exposure_time;
    return std::exchange(timeline.decimation_factor, settings.decimation_factor);
  });
  const bool was_multiframe_hdr = std::exchange(stream_.was_multiframe_hdr, IsMultiframeHdr(info));
  const bool lasts_for_several =
      FramesPerEvent(request.batch_size) > 1 || (was_multiframe_hdr && IsMultiframeHdr(info)) ||
      (setup_.registers.frames_per_request && std::min(last_decimation, settings.decimation_factor) >= 2);
  CancelDefaultTransaction();
  if (!is_streaming) return SubmitFirstFrame(program, frame_time);

  // The last of those frames is too late for them already.
  const Duration sensor_frame = settings.frame_duration / (IsMultiframeHdr(info) ? 2 : 1);
  stream_.required_margin = kWriteMargin + (lasts_for_several ? sensor_frame : ZeroDuration());
  RETURN_IF_ERROR(SubmitNextFrame(request, lasts_for_several ? 1 : 2, sync, frame_time, program));
  if (settings.frame_duration <= kLongFrame) return OkStatus();
  // Without a further request the sensor would repeat the long frame, and the next one would have to wait for it.
  const int32_t events = std::max(request.batch_size, 1) / FramesPerEvent(request.batch_size);
  const int32_t retry_step = events == 1 ? 1 : 0;  // not in the middle of a batch
  const Status status =
      SubmitDefaultTransaction(stream_.last_trigger_count + events, retry_step, request.precomputed.has_value());
  if (!status.ok()) LOG(WARNING) << setup_.name << " " << status;
  return OkStatus();
}

Status SensorFrameWriter::SubmitFirstFrame(SensorProgram& program, Duration frame_time) {
  first_frame_settings_ = CopyEntries(program);
  RETURN_IF_ERROR(context_.bus.SubmitIoEntriesAsync(program));
  sensor_properties_.stream_start = context_.stream_start.Expect(context_.bus.client());
  stream_.written.clear();
  Remember({.entries = *first_frame_settings_});
  const Time now = SensorNow();
  context_.timeline.Update([&](FrameTimeline& timeline) {
    // The front end counts on when this start replaces a resume that has failed.
    int64_t& effective = timeline.last_setting_effective_count;
    const int64_t missed_batches = std::max<int64_t>(timeline.current_frame_count - effective, 0) / timeline.batch_size;
    effective = timeline.last_sof_time ? effective + (missed_batches + 1) * timeline.batch_size : 1;
    timeline.last_exposure_trigger_frame_count = stream_.last_trigger_count = 0;
    timeline.current_frame_time = timeline.previous_frame_time = frame_time;
    timeline.frame_time_reference = now + timeline.exposure_time + setup_.properties.stream_on_latency +
                                    timeline.sync.stream_on_delay + kStreamOnMargin;
  });
  return OkStatus();
}

Status SensorFrameWriter::SubmitNextFrame(const SensorFrameRequest& request, int32_t latency, const SyncStep& sync,
                                          Duration frame_time, SensorProgram& program) {
  // Two counts meet here. `frame`, `effective` and the counts of the timeline are frames of the sensor; `expected`,
  // `trigger`, `latency` and last_trigger_count are frame events, each of `frames_per_event` frames. The request takes
  // `batch_size` frames, which are `events_per_batch` events.
  const int32_t batch_size = std::max(request.batch_size, 1);
  const int32_t frames_per_event = FramesPerEvent(batch_size);
  std::optional<SettingsApplyTiming> coordinated;
  const FrameTimeline before = context_.timeline.Update([&](FrameTimeline& timeline) {
    timeline.settings_latency = latency;
    coordinated = std::exchange(timeline.next_trigger_estimate, std::nullopt);
    return timeline;
  });
  const Time now = SensorNow();
  const SettingsApplyTiming timing = before.EstimateSettingsApplyTiming(batch_size, now);
  const int64_t frame = std::max(timing.trigger_frame_count, coordinated ? coordinated->trigger_frame_count : 0);
  int64_t expected = std::max((frame - 1) / frames_per_event + 1, stream_.last_trigger_count + 1) + sync.dropped_frames;

  // Written in the last moments of their trigger frame, the settings might miss it and shape a frame that nobody
  // expects.
  const Duration time_left = before.PredictStartOfFrame(FirstFrameOf(expected + 1, frames_per_event), now) - now;
  stream_.time_till_trigger_frame_ends = time_left;
  const bool too_close =
      FirstFrameOf(expected, frames_per_event) <= before.current_frame_count && time_left < stream_.required_margin;
  const int32_t events_per_batch = batch_size / frames_per_event;
  if (too_close) expected += events_per_batch;

  IoEntryVec entries = CopyEntries(program);
  const TransactionSubmitResult result =
      SubmitAtFrame(SensorTransaction::kFrameSettings, program, expected, /*retry_step=*/events_per_batch);
  RETURN_IF_ERROR(result.status);
  const int64_t trigger = result.trigger_event_counter;
  Remember({trigger, trigger + latency, std::move(entries)});
  const bool late = too_close || timing.skipped_frames > 0;
  if (trigger != expected) {
    LOG(WARNING) << setup_.name
                 << (late ? " sensor frame drop due to late request arrival, expected trigger count "
                          : " frame drop due to kernel event or transaction delay, expected trigger count ")
                 << expected << ", actual trigger count " << trigger << ", current frame " << result.event_count
                 << ", time_till_trigger_frame_ends " << time_left << ", current frame before submit "
                 << before.current_frame_count;
  }
  const int64_t effective = FirstFrameOf(trigger + latency, frames_per_event);
  if (std::exchange(stream_.last_trigger_count, trigger) > 0 || sync.dropped_frames > 0) {
    ReportDrop(request, before, trigger, effective,
               sync.dropped_frames > 0 ? DropKind::kSync
               : late                  ? DropKind::kLateRequest
                                       : DropKind::kKernelDelay);
  }
  if (request.camera_id) {
    setup_.performance_analyzer.load().RecordSensorDuration(request.camera_id->GetVorivuCameraHalIdDeprecated(),
                                                            request.frame_number, ToInt64Nanoseconds(time_left));
  }
  context_.timeline.Update([&](FrameTimeline& timeline) {
    timeline.last_exposure_trigger_frame_count = FirstFrameOf(trigger, frames_per_event);
    timeline.last_setting_effective_count = effective;
    timeline.previous_frame_time = std::exchange(timeline.current_frame_time, frame_time);
    timeline.frame_time_reference = timeline.PredictStartOfFrame(effective, now);
  });
  return OkStatus();
}

void SensorFrameWriter::ReportDrop(const SensorFrameRequest& request, const FrameTimeline& before, int64_t trigger,
                                   int64_t effective, DropKind kind) {
  const int64_t dropped = effective - before.last_setting_effective_count - before.batch_size;
  if (dropped <= 0) return;
  stream_.dropped_frames += dropped;
  if (kind == DropKind::kSync) stream_.frames_dropped_for_sync += dropped;
  LOG(INFO) << setup_.name << " sensor frame drop. trigger frame count: " << trigger
            << ", last setting effective frame " << before.last_setting_effective_count
            << ", current setting effective frame " << effective
            << ", drop rate: " << Percent(stream_.dropped_frames, effective) << "%";
  const SensorSyncAdjustment& sync = before.sync;
  LOG_EVERY_N_SEC(INFO, 3) << setup_.name << " SyncSettings: stream_on_delay: " << sync.stream_on_delay
                           << ", frame_time_diff: " << sync.sync_offset
                           << ", current_time: " << sync.reference_time.value_or(UnixEpoch()) - UnixEpoch()
                           << ", last_frame_time_diff: " << sync.last_sof_difference
                           << ", all_sensors_waiting_for_stream_on: " << sync.joint_stream_on
                           << ", time_till_init_done: " << sync.peer_remaining_init_time
                           << ", frame_drop_for_sync: " << sync.offset_frames;
  if (!request.camera_id) return;
  setup_.performance_analyzer.load().RecordLateConfiguration(request.camera_id->GetVorivuCameraHalIdDeprecated(),
                                                             request.frame_number, LateConfigurationStage::kSensor,
                                                             EnumToValue(kind));
}

void SensorFrameWriter::LogDropRate() const {
  const int64_t frames = context_.timeline.Get().current_frame_count;
  LOG(INFO) << setup_.name << " sensor frame drop rate at stream off: " << Percent(stream_.dropped_frames, frames)
            << "%. drop rate for hw sync: " << Percent(stream_.frames_dropped_for_sync, frames) << "%";
}

void SensorFrameWriter::Remember(Written written) {
  std::deque<Written>& all = stream_.written;
  all.push_back(std::move(written));
  for (const int64_t next = GetCurrentEvent() + 1; all.size() > 1 && all[1].effective <= next;) all.pop_front();
}

void SensorFrameWriter::AppendRestart(const SensorRegisterSetting& start, SensorProgram& program) const {
  const int64_t current = GetCurrentEvent();
  const Written* due = nullptr;
  const Written* latest = nullptr;
  for (const Written& written : stream_.written) {
    if (written.effective <= current + 1) due = &written;
    if (written.trigger <= current) latest = &written;
  }
  const bool is_ahead = due != nullptr && due != latest;
  if (is_ahead) program.Append(due->entries);
  program.Set(start.address, start.value);
  if (is_ahead) program.Append(latest->entries);
}

int64_t SensorFrameWriter::GetCurrentEvent() const {
  const FrameTimeline timeline = context_.timeline.Get();
  const int32_t frames_per_event = FramesPerEvent(timeline.batch_size);
  return (timeline.current_frame_count + frames_per_event - 1) / frames_per_event;
}

int32_t SensorFrameWriter::FramesPerEvent(int32_t batch_size) const {
  return setup_.options.one_frame_event_per_batch ? std::max(batch_size, 1) : 1;
}

TransactionSubmitResult SensorFrameWriter::SubmitAtFrame(SensorTransaction kind, SensorProgram& program,
                                                         int64_t trigger_count, int32_t retry_step) {
  const std::optional<SensorFrameEvents::Source> frame_start_event = context_.frame_events.frame_start();
  CHECK(frame_start_event.has_value());
  return context_.bus.SubmitAtFrame(
      kind, program, {frame_start_event->event, frame_start_event->device_id, trigger_count, retry_step});
}

Status SensorFrameWriter::AppendDefaultExposure(bool use_virtual_mode, SensorProgram& program) const {
  const auto info = context_.modes.FindModeInfo(use_virtual_mode);
  CHECK(info != nullptr) << setup_.name << " GetDefaultExposureSetting() failed as mode is not set";
  ASSIGN_OR_RETURN(const SensorExposureSet exposure, GetDefaultExposureSetting(setup_, *info));
  AppendRegisterSettings(setup_, *info, exposure, context_.IsStreaming(), program);
  return OkStatus();
}

Status SensorFrameWriter::SubmitDefaultTransaction(int64_t trigger_count, int32_t retry_step, bool use_virtual_mode) {
  SensorProgram program = context_.bus.NewProgram();
  RETURN_IF_ERROR(AppendDefaultExposure(use_virtual_mode, program));
  IoEntryVec entries = CopyEntries(program);
  const TransactionSubmitResult result =
      SubmitAtFrame(SensorTransaction::kFrameSettings, program, trigger_count, retry_step);
  RETURN_IF_ERROR(result.status);
  stream_.last_default_transaction_id = result.transaction_id;
  const int64_t trigger = result.trigger_event_counter;
  Remember({trigger, trigger + context_.timeline.Get().settings_latency, std::move(entries)});
  if (result.trigger_event_counter != trigger_count) {
    LOG(WARNING) << "Default transaction submitted for trigger count " << trigger_count
                 << ", but actual trigger count is " << result.trigger_event_counter;
  }
  return OkStatus();
}

void SensorFrameWriter::CancelDefaultTransaction() {
  const std::optional<int64_t> id = std::exchange(stream_.last_default_transaction_id, std::nullopt);
  if (!id) return;
  if (context_.bus.client().TransactionCancel(*id).ok()) {
    stream_.written.pop_back();
  } else {
    LOG(VERBOSE) << "Cancel default transaction failed : " << *id;
  }
}

Status SensorFrameWriter::TransitDuringStreaming(bool transit_to_virtual, bool transit, bool immediately,
                                                 std::shared_ptr<void> kept) {
  const std::shared_ptr<const ActiveSensorMode> mode = context_.modes.Get();
  CHECK(mode != nullptr && mode->HasTransitions()) << setup_.name << " runs no mode with a transition";
  if (!transit) {
    ForgetLastSettings();
    return OkStatus();
  }
  const bool immediate = immediately || !context_.IsStreaming();
  SensorProgram switching = context_.bus.NewProgram();
  SensorProgram afterwards = context_.bus.NewProgram();
  context_.modes.LoadVirtualTransitionSettings(transit_to_virtual, switching);
  transited_to_virtual_ = transit_to_virtual;
  if (const SensorRegisterSettings* const settings = context_.modes.GetPostSwitchSettings(transit_to_virtual)) {
    LOG(INFO) << setup_.name
              << " Load virtual transition post switch settings, transit_to_virtual=" << transit_to_virtual;
    if (immediate) afterwards.Wait(sensor_properties_.frame_duration);
    afterwards.Set(*settings);
  }
  if (immediate) {
    LOG(INFO) << setup_.name << " TransitDuringStreaming immediately: is_virtual: " << transit_to_virtual;
    Status status = context_.bus.SubmitTransactionLocked(SensorTransaction::kTransition, switching).status;
    if (!status.ok()) context_.modes.ForgetTransition();
    RETURN_IF_ERROR(status);
    return context_.bus.SubmitTransactionLocked(SensorTransaction::kTransition, afterwards).status;
  }

  // With the latest exposure, so that both reach the same frame.
  const int64_t target = std::max<int64_t>(stream_.last_trigger_count, 1);
  const bool to_multiframe_hdr = IsMultiframeHdr(*context_.modes.GetModeInfo(transit_to_virtual));
  const uint32_t request_id = context_.timeline.Get().current_request_id;
  context_.pending_transitions.Add(std::move(kept), target + 1);  // first, since the transition may end at once
  const TransactionSubmitResult result = SubmitAtFrame(SensorTransaction::kTransition, switching, target);
  if (!result.status.ok()) {
    context_.pending_transitions.RemoveLast();
    context_.modes.ForgetTransition();
  }
  RETURN_IF_ERROR(result.status);
  const int64_t actual = result.trigger_event_counter;
  if (actual != target) context_.pending_transitions.DelayLast(actual + 1);
  LOG(INFO) << setup_.name << " request id: " << request_id << " TransitDuringStreaming trigger frame count " << actual
            << ". last exposure trigger frame count " << target << " transit to multiframe hdr " << to_multiframe_hdr;
  if (!afterwards.empty()) {
    const TransactionSubmitResult later = SubmitAtFrame(SensorTransaction::kFrameSettings, afterwards, actual + 1);
    RETURN_IF_ERROR(later.status);
    LOG(INFO) << setup_.name << " request id: " << request_id
              << " TransitDuringStreaming post-switch transaction trigger frame count " << later.trigger_event_counter;
  }
  if (actual != target) {
    LOG(WARNING) << "FMS transaction is delayed (target trigger_event_count: " << target
                 << ", actual trigger_event_counter: " << actual << ") expected ISP Mode ID Mismatch";
  }
  context_.timeline.Update([&](FrameTimeline& timeline) {
    const int64_t next = FirstFrameOf(actual + (to_multiframe_hdr ? 2 : 1), FramesPerEvent(timeline.batch_size));
    timeline.last_setting_effective_count = std::max(timeline.last_setting_effective_count, next);
  });
  return OkStatus();
}

Status SensorFrameWriter::RestoreSettings() {
  SensorProgram program = context_.bus.NewProgram();
  if (first_frame_settings_) program.Append(*first_frame_settings_);
  if (transited_to_virtual_) context_.modes.LoadVirtualTransitionSettings(*transited_to_virtual_, program);
  return context_.bus.SubmitIoEntriesAsync(program);
}

void SensorFrameWriter::SetBaseIso(float iso) {
  LOG(INFO) << setup_.name << ": Setting base ISO: " << sensor_properties_.base_iso << "-->" << iso;
  sensor_properties_.base_iso = iso;
}

void SensorFrameWriter::RestartCounting() {
  stream_ = {};
  context_.timeline.RestartCounting();
}

void SensorFrameWriter::ForgetLastSettings() {
  const float base_iso = sensor_properties_.base_iso;
  sensor_properties_ = {};
  sensor_properties_.base_iso = base_iso;
  first_frame_settings_.reset();
  side_settings_.Forget();
}

void SensorFrameWriter::ForgetWrites() {
  side_settings_.Forget();
  stream_.last_default_transaction_id.reset();
  stream_.written.clear();
}

void SensorFrameWriter::ResetPerFrameState() {
  ForgetLastSettings();
  stream_ = {};
  context_.timeline.Restart();
  transited_to_virtual_.reset();
  is_recovering_ = is_warming_up_ = false;
}

}  // namespace rezaz
