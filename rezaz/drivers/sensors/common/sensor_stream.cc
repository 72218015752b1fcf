#include "rezaz/drivers/sensors/common/sensor_stream.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/properties/fatp_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/drivers/sensors/held_since.h"

namespace rezaz {
namespace {

constexpr Duration kShortestStartDelay = Milliseconds(1);
constexpr Duration kLongestStartDelay = Milliseconds(200);
constexpr Duration kStreamOffTimeout = Seconds(4);
constexpr Duration kLongFrame = Milliseconds(200);
constexpr Duration kWaitForPendingFrame = Milliseconds(42);

constexpr struct {
  CameraPosition position;
  LensType lens_type;
  FatpTag tag;
} kMipiRateTags[] = {
    {CameraPosition::kRear, LensType::kNormal, FatpTag::kRearMipiRate},
    {CameraPosition::kRear, LensType::kWide, FatpTag::kRearWideMipiRate},
    {CameraPosition::kRear, LensType::kTele, FatpTag::kRearTeleMipiRate},
    {CameraPosition::kFront, LensType::kNormal, FatpTag::kFrontMipiRate},
    {CameraPosition::kFrontInner, LensType::kNormal, FatpTag::kFrontInnerMipiRate},
    {CameraPosition::kFrontOuter, LensType::kNormal, FatpTag::kFrontOuterMipiRate},
};

}  // namespace

Status SensorStream::SetFrameEvents(std::optional<EventId> sof_event, std::optional<EventId> eof_event, bool enable,
                                    std::optional<uint32_t> device_id) {
  if (enable) {
    CHECK(sof_event.has_value() && eof_event.has_value());
    context_.frame_events.Register(*sof_event, *eof_event, device_id);
    return EnableFrameEvents();
  }
  DisableFrameEvents().IgnoreError();
  context_.frame_events.Unregister();
  return OkStatus();
}

Status SensorStream::EnableFrameEvents() {
  if (context_.frame_events.enabled()) return OkStatus();
  const Status status = context_.frame_events.EnableFrameEvents(true);
  context_.temperature.Forget();
  return status;
}

Status SensorStream::DisableFrameEvents() {
  if (!context_.frame_events.enabled()) return OkStatus();
  const Status status = context_.frame_events.EnableFrameEvents(false);
  context_.shutter_notification_manager.CleanupPendingShutters();
  context_.temperature.Forget();
  return status;
}

Status SensorStream::PrepareStart(bool virtual_mode) {
  if (context_.IsStreaming()) return OkStatus();
  RETURN_IF_ERROR(context_.modes.EnsureLoaded());
  SensorProgram program = bus_.NewProgram();
  if (context_.modes.NeedsTransition(virtual_mode)) context_.modes.LoadVirtualTransitionSettings(virtual_mode, program);
  program.Set(setup_.registers.start_settings);
  context_.calibration.ReadBack();
  if (Status status = bus_.SubmitTransactionLocked(SensorTransaction::kPrepareStart, program).status; !status.ok()) {
    context_.modes.ForgetTransition();
    return status;
  }
  starts_in_virtual_mode_ = virtual_mode && context_.modes.virtual_driver() != nullptr;
  is_ready_to_start_ = true;
  return OkStatus();
}

void SensorStream::AppendStartDelay(Time power_up_time, SensorProgram& program) {
  const SensorSyncAdjustment sync =
      context_.timeline.Update([](FrameTimeline& t) { return std::exchange(t.sync, {}); });
  const Time now = SensorNow();
  Duration elapsed =
      sync.reference_time ? now - *sync.reference_time - HeldSince(*sync.reference_time) : ZeroDuration();
  if (sync.joint_stream_on)
    elapsed = std::min(elapsed, sync.peer_remaining_init_time);  // beyond that the peer waits too
  const Duration wait = std::min(
      std::max(sync.stream_on_delay - elapsed, power_up_time + setup_.product->GetPowerUpToStreamOnDelay() - now),
      kLongestStartDelay);
  context_.timeline.Update([&](FrameTimeline& timeline) {
    timeline.stream_on_time = now;
    timeline.time_to_first_frame =
        std::max(wait, ZeroDuration()) + setup_.properties.stream_on_latency + timeline.exposure_time;
  });
  if (wait < kShortestStartDelay) return;
  LOG(INFO) << setup_.name << " SW sync: add " << wait << " wait time to stream on transaction.";
  if (setup_.options.sensor_ispfe_sync_in_kernel_without_barrier && bus_.SupportsTriggerDelay()) {
    program.SetTriggerDelay(wait);
  } else {
    program.Wait(wait);
  }
}

StatusOr<std::shared_ptr<QmisFence>> SensorStream::CreateStartFence() const {
  if (!setup_.options.sensor_ispfe_sync_in_kernel_without_barrier) return std::shared_ptr<QmisFence>();
  std::shared_ptr<QmisFence> fence = bus_.client().CreateFence();
  if (fence == nullptr) return UnavailableErrorBuilder() << setup_.name << " got no fence to start its stream with";
  return fence;
}

StatusOr<std::shared_ptr<QmisFence>> SensorStream::StreamOn(uint32_t request_id, std::shared_ptr<QmisFence> ispfe_fence,
                                                            Time power_up_time) {
  if (context_.IsStreaming()) return std::shared_ptr<QmisFence>();
  RETURN_IF_ERROR(setup_.product->PreStreamOn(bus_));
  CHECK(is_ready_to_start_) << setup_.name << " start is not prepared yet";
  if (ispfe_fence != nullptr) CHECK(!setup_.options.sensor_ispfe_sync_in_kernel_without_barrier);
  ASSIGN_OR_RETURN(const std::shared_ptr<QmisFence> own_fence, CreateStartFence());
  const std::string_view synchronization = ispfe_fence
                                               ? ", sensor ispfe sync in kernel with ispfe-side completion fence"
                                           : own_fence ? ", sensor ispfe sync in kernel with sensor-side qmis fence"
                                                       : ", sensor ispfe sync in userspace";
  SensorProgram program = bus_.NewProgram();
  AppendStartDelay(power_up_time, program);
  program.Set(setup_.registers.stream_on.address, setup_.registers.stream_on.value);
  const std::shared_ptr<QmisFence> trigger = ispfe_fence ? ispfe_fence : own_fence;
  if (trigger != nullptr) program.SetTriggerExpression(MakeFenceTrigger(trigger));

  // All of this comes before the submission, whose events may arrive before it returns.
  event_loop_.DrainEvents();
  context_.stream_on_failed = false;
  abort_on_pause_ = false;  // of a flush that found the last stream stopped
  context_.is_streaming = true;
  context_.idle_monitor.ExpectFirstSof();
  event_loop_.NoteStreamOn();
  event_loop_.SetEventThreadEnabled(true);
  TransactionSubmitResult result = {.status =
                                        setup_.options.front_end_sets_frame_events ? OkStatus() : EnableFrameEvents()};
  if (result.status.ok()) result = bus_.SubmitStreamOn(program, request_id, trigger);
  if (!result.status.ok()) {
    context_.stream_on_failed = true;
    const Status failure = Annotate(result.status, setup_.name + " stream on failed");
    context_.shutter_notification_manager.FailPendingShutters(failure);
    return failure;
  }
  stream_on_completion_fence_ = std::move(result.completion_fence);
  is_ready_to_start_ = false;
  const auto mode = context_.modes.GetModeInfo(starts_in_virtual_mode_);
  LOG(INFO) << setup_.name << " stream on, size: " << mode->output.image.size
            << ", frame rate range: " << mode->frame_rate_range << synchronization << " request id: " << request_id;
  ReportLinkRates(/*streaming=*/true);
  return own_fence;
}

void SensorStream::CheckStreamOnTransactionResult() {
  if (stream_on_completion_fence_ == nullptr) return;
  const FenceState state = stream_on_completion_fence_->WaitForDone(ZeroDuration());
  if (!state) return;
  stream_on_completion_fence_ = nullptr;
  if (state->ok()) return;
  LOG(WARNING) << setup_.name << " stream on transaction failed: " << *state << " Retry stream on at the next frame";
}

Duration SensorStream::AwaitLastFrame(const StandbyRequest& stop_info, SensorProgram& program) const {
  const FrameTimeline timeline = context_.timeline.Get();
  const bool is_fence_aborted = !stop_info.stop_fence->WaitForDone(ZeroDuration()).value_or(OkStatus()).ok();
  LOG(INFO) << setup_.name << " stream off with sensor_stop_fence_identifier."
            << " is_incomplete_request: " << stop_info.is_incomplete_request
            << " is_fence_aborted: " << is_fence_aborted << " current_frame_count_: " << timeline.current_frame_count
            << " last_setting_effective_count_: " << timeline.last_setting_effective_count;
  const int64_t frames =
      timeline.last_setting_effective_count - timeline.current_frame_count + 1;  // with the running one
  Duration timeout = kStreamOffTimeout;
  const Duration frame_time = std::max(timeline.current_frame_time, timeline.previous_frame_time);
  if (frame_time > kLongFrame && frames > 0) {
    timeout = std::max(timeout, frame_time * frames);
    LOG(INFO) << setup_.name << " long exposure detect: exposure time: " << timeline.exposure_time
              << ", pending_frame_numbers: " << frames << ", extend stream off timeout(4s) to " << timeout;
  }
  if (!stop_info.is_incomplete_request && !is_fence_aborted) {
    program.SetTriggerExpression(MakeFenceTrigger(stop_info.stop_fence));
  } else if (frames > 0) {
    program.Wait(kWaitForPendingFrame * frames);
    LOG(INFO) << setup_.name << " add " << kWaitForPendingFrame * frames << " wait time to stream off transaction.";
  }
  return timeout;
}

void SensorStream::WaitUntilIdle() {
  if (setup_.properties.immediate_stream_off) return;
  if (IsDeadlineExceeded(context_.idle_monitor.WaitUntilSensorIdle(context_.timeline.Get()))) {
    LOG(WARNING) << setup_.name << " sensor did not become idle in " << SensorIdleMonitor::kTimeout;
  }
}

Status SensorStream::StreamOff(const std::optional<StandbyRequest>& stop_info) {
  const PerfTrace trace(0, "Sensor: Stop");
  if (!context_.is_streaming) return OkStatus();
  RETURN_IF_ERROR(setup_.product->PreStreamOff(bus_));
  context_.idle_monitor.WaitForFirstSof();

  // The default exposure comes after the wait, or it would reach frames that are still owed to requests.
  SensorProgram program = bus_.NewProgram();
  const bool has_stop_fence = stop_info && stop_info->stop_fence;
  const Duration timeout = has_stop_fence ? AwaitLastFrame(*stop_info, program) : kStreamOffTimeout;
  if (writer_.HasAppliedSettings()) RETURN_IF_ERROR(writer_.AppendDefaultExposure(/*use_virtual_mode=*/false, program));
  program.Set(setup_.registers.stop_settings);
  const SensorRegisterSetting stop = setup_.registers.StreamOff();
  program.Set(stop.address, stop.value);
  if (!has_stop_fence) bus_.CancelStreamOn();  // one that still waits would start the sensor afterwards
  RETURN_IF_ERROR(bus_.SubmitTransactionAndWait(SensorTransaction::kStreamOff, program, timeout));
  WaitUntilIdle();

  writer_.LogDropRate();
  const auto mode = context_.modes.GetModeInfo(/*is_virtual=*/false);
  LOG(INFO) << setup_.name << " stream off, size: " << mode->output.image.size
            << ", frame rate range: " << mode->frame_rate_range
            << (stop_info ? StrCat(", request: ", stop_info->request_id) : "");
  Abandon();
  return setup_.product->PostStreamOff(bus_);
}

void SensorStream::Abandon() {
  Interrupt();
  writer_.ResetPerFrameState();
}

void SensorStream::Interrupt() {
  if (context_.is_streaming) ReportLinkRates(/*streaming=*/false);
  event_loop_.SetEventThreadEnabled(false);
  DisableFrameEvents().IgnoreError();
  if (setup_.options.front_end_sets_frame_events) context_.frame_events.Unregister();
  context_.shutter_notification_manager.CleanupPendingShutters();
  bus_.CancelStreamOn();
  context_.stream_start.Signal(AbortedError("The sensor has not started"));
  RestartCounting();
  event_loop_.DrainEvents();
  stream_on_completion_fence_ = nullptr;
  is_ready_to_start_ = false;
  context_.is_streaming = context_.stream_on_failed = false;
}

void SensorStream::RestartCounting() {
  bus_.CancelFrameTransactions();  // their counts will come again
  context_.pending_transitions.Clear();
  context_.idle_monitor.Reset();
  writer_.RestartCounting();
  if (SensorDriver* const twin = context_.modes.virtual_driver()) twin->ResetFrameState();
}

Status SensorStream::Pause(bool use_virtual_mode) {
  RETURN_IF_ERROR(setup_.product->PreStreamOff(bus_));
  CheckStreamOnTransactionResult();
  context_.idle_monitor.WaitForFirstSof();
  RETURN_IF_ERROR(SetStreamingState(/*resume=*/false, nullptr));
  LOG(INFO) << setup_.name << " pause streaming";
  WaitUntilIdle();
  context_.idle_monitor.Reset();
  RETURN_IF_ERROR(setup_.product->PostStreamOff(bus_));
  if (!abort_on_pause_) return OkStatus();

  bus_.CancelPendingTransactions();
  writer_.ForgetWrites();
  SensorProgram defaults = bus_.NewProgram();
  RETURN_IF_ERROR(writer_.AppendDefaultExposure(use_virtual_mode, defaults));
  RETURN_IF_ERROR(bus_.SubmitIoEntriesAsync(defaults));
  abort_on_pause_ = is_ready_to_start_ = false;
  return OkStatus();
}

Status SensorStream::Resume(std::shared_ptr<QmisFence>* resume_fence) {
  context_.idle_monitor.ExpectFirstSof();
  event_loop_.NoteStreamOn();
  Status status = setup_.product->PreStreamOn(bus_);
  if (status.ok()) status = SetStreamingState(/*resume=*/true, resume_fence);
  if (status.ok()) {
    LOG(INFO) << setup_.name << " resume streaming";
  } else {
    context_.stream_on_failed = true;  // the next frame starts the stream anew
  }
  return status;
}

Status SensorStream::SetStreamingState(bool resume, std::shared_ptr<QmisFence>* resume_fence) {
  SensorProgram program = bus_.NewProgram();
  if (!resume) {
    const SensorRegisterSetting stop = setup_.registers.StreamOff();
    program.Set(stop.address, stop.value);
    return bus_.SubmitIoEntries(program);
  }

  writer_.AppendRestart(setup_.registers.stream_on, program);
  ASSIGN_OR_RETURN(const std::shared_ptr<QmisFence> fence, CreateStartFence());
  if (fence != nullptr) {
    CHECK(resume_fence != nullptr) << setup_.name
                                   << " resume streaming without barrier should be protected by resume fence";
    *resume_fence = fence;
    program.SetTriggerExpression(MakeFenceTrigger(fence));
    LOG(INFO) << setup_.name << " stream on, sensor ispfe sync in kernel with sensor-side qmis fence";
  }
  return bus_.SubmitTransactionLocked(SensorTransaction::kResume, program).status;
}

void SensorStream::ResetSyncCounter(bool resume) {
  if (!resume) {
    LOG(INFO) << "[Hang Recovery] Reset sync mode and frame count. " << setup_.name;
    event_loop_.SetEventThreadEnabled(false);
    if (const Status status = DisableFrameEvents(); !status.ok()) {
      LOG(ERROR) << "Disable per frame event during front end recovery failed. " << status;
    }
    RestartCounting();
    writer_.ForgetLastSettings();
    writer_.BeginHangRecovery();
    return;
  }
  if (event_loop_.IsRunning()) {
    LOG(INFO) << "[Hang Recovery] Per frame event already enabled.";
  } else if (context_.is_streaming) {  // otherwise the start does it
    event_loop_.DrainEvents();         // frame starts of the old count
    event_loop_.SetEventThreadEnabled(true);
    if (const Status status = EnableFrameEvents(); !status.ok()) {
      LOG(ERROR) << "Enable per frame event during front end recovery failed. " << status;
      context_.stream_on_failed = true;  // the next frame starts the stream anew
    }
  }
  context_.shutter_notification_manager.CleanupPendingShutters();
  writer_.EndHangRecovery();
}

void SensorStream::ReportLinkRates(bool streaming) const {
  const auto mode = context_.modes.Get();
  if (!setup_.debug.factory_test_mode || mode == nullptr) return;
  const auto report = [&](FatpTag tag, double rate, std::string_view failure) {
    if (!SetFatpSystemProperty(tag, StrCat(streaming ? rate : 0.0)).ok()) LOG(WARNING) << setup_.name << failure;
  };
  const ModuleSpec& module = setup_.module.module_spec;
  for (const auto& row : kMipiRateTags) {
    if (row.position != module.position || row.lens_type != module.lens_type) continue;
    report(row.tag, mode->info.mipi_rate / 1e6, " failed to set MIPI rate");
  }
  if (mode->info.dbr_rate_mhz > 0) report(FatpTag::kDbrRate, mode->info.dbr_rate_mhz, " failed to set DBR rate");
}

}  // namespace rezaz
