#include "rezaz/drivers/sensors/common/sensor_generic_driver.h"

#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/drivers/sensors/common/sensor_mode_choice.h"
#include "rezaz/drivers/sensors/common/sensor_power.h"
#include "rezaz/drivers/sensors/common/sensor_stream.h"

namespace rezaz {
namespace {

using rezaz_api::SensorModeInfo;

constexpr Duration kKernelSyncDelay = Milliseconds(20);
constexpr float kHighSpeedFps = 120;

}  // namespace

// In the order in which they build on each other; those with threads are destroyed first.
struct SensorGenericDriver::Parts {
  Parts(std::unique_ptr<SensorBus> sensor_bus, std::unique_ptr<SensorProduct> product, SensorModuleInfo module,
        SensorDriverOptions options)
      : setup(std::move(product), std::move(module), std::move(options)), bus(std::move(sensor_bus)) {
    bus->Attach(setup);
  }

  Status CheckPowered() const {
    if (power.IsSuspended()) return FailedPreconditionError("Sensor device suspended.");
    return power.IsInitSettingsLoaded() ? OkStatus() : FailedPreconditionError("Sensor not powered on");
  }

  void ForgetMode() {
    stream.Abandon();
    context.modes.Reset();
  }

  bool HasPostProcess(uint32_t bit, std::string_view caller) const {
    const auto mode = context.modes.Get();
    if (mode == nullptr) LOG(WARNING) << setup.name << " should wait for set mode done before " << caller << " called";
    return mode != nullptr && (mode->info.post_process & bit) != 0;
  }

  Status Suspend() {
    if (power.IsSuspended() || !power.IsPoweredUp()) return OkStatus();
    RETURN_IF_ERROR(power.Suspend());
    if (context.is_streaming) stream.Interrupt();
    writer.ForgetWrites();
    return OkStatus();
  }

  Status ReloadSettingsAfterResume(bool synchronous) {
    RETURN_IF_ERROR(power.LoadOtpAndResetSettings());
    RETURN_IF_ERROR(power.LoadInitSettings(synchronous));
    if (context.modes.Get() != nullptr) {
      RETURN_IF_ERROR(context.modes.EnsureLoaded(synchronous));
      RETURN_IF_ERROR(writer.RestoreSettings());
    }
    return context.calibration.LoadCalibrationData(synchronous);
  }

  // The start would queue behind the settings in any case. What was lost of them on the way is written once more.
  Status EnsureSettingsWritten() {
    const Status written = bus->AwaitSettings();
    if (written.ok()) return OkStatus();
    LOG(WARNING) << written << "; they are written again";
    power.OnRegistersLost();
    RETURN_IF_ERROR(ReloadSettingsAfterResume(/*synchronous=*/true));
    bus->ForgetSettings();
    return OkStatus();
  }

  SensorSetup setup;
  const std::unique_ptr<SensorBus> bus;
  Deferrable<bool> large_sensor{};
  SensorContext context{setup, *bus};
  SensorFrameWriter writer{context};
  SensorStream stream{context, writer};
  SensorPower power{context, [this] { ForgetMode(); }};
};

SensorGenericDriver::SensorGenericDriver(std::unique_ptr<SensorBus> bus, std::unique_ptr<SensorProduct> product,
                                         SensorModuleInfo module, SensorDriverOptions options)
    : parts_(std::make_unique<Parts>(std::move(bus), std::move(product), std::move(module), std::move(options))) {}

SensorGenericDriver::~SensorGenericDriver() = default;

const std::string& SensorGenericDriver::GetName() const { return parts_->setup.name; }
const SensorModuleInfo& SensorGenericDriver::GetModuleInfo() const { return parts_->setup.module; }
const rezaz_api::SensorStaticProperties& SensorGenericDriver::GetProperties() const { return parts_->setup.properties; }
std::span<const rezaz_api::SensorMode> SensorGenericDriver::GetModes() const { return parts_->setup.modes; }
float SensorGenericDriver::GetReadoutFactor() const { return parts_->setup.product->GetReadoutFactor(); }

// Wiring.

void SensorGenericDriver::SetSetModeCallback(std::function<void()> callback) {
  CHECK(parts_->setup.setmode_callback == nullptr) << "Set mode callback should be set for only once";
  parts_->setup.setmode_callback = std::move(callback);
}

void SensorGenericDriver::SetPowerUpCallback(std::function<void()> callback) {
  CHECK(parts_->setup.powerup_callback == nullptr) << "Power up callback should be set for only once";
  parts_->setup.powerup_callback = std::move(callback);
}

void SensorGenericDriver::SetPowerDownCallback(std::function<void()> callback) {
  CHECK(parts_->setup.powerdown_callback == nullptr) << "Power down callback should be set for only once";
  parts_->setup.powerdown_callback = std::move(callback);
}

Deferrable<bool>& SensorGenericDriver::GetLargeSensorDeferrable() { return parts_->large_sensor; }

void SensorGenericDriver::SetBaseIso(float iso) {
  const MutexLock lock(parts_->context.io_mutex);
  parts_->writer.SetBaseIso(iso);
}

void SensorGenericDriver::SetPerformanceAnalyzer(CpaHandle analyzer) {
  parts_->setup.performance_analyzer = analyzer;
  parts_->context.shutter_notification_manager.SetPerformanceAnalyzer(analyzer);
}

void SensorGenericDriver::ReadDebugGains() { parts_->setup.debug.ReadDebugGains(); }

// Power.

Status SensorGenericDriver::PowerUpAndLoadSettings() {
  RETURN_IF_ERROR(PowerUp(false, false)) << GetName() << " PowerUp() failed.";
  RETURN_IF_ERROR(LoadOtpAndResetSettings()) << GetName() << " LoadOtpAndResetSettings() failed.";
  RETURN_IF_ERROR(LoadInitSettings(false)) << GetName() << " LoadInitSettings() failed.";
  return OkStatus();
}

Status SensorGenericDriver::PowerUp(bool non_blocking, bool load_settings_in_early_stage) {
  return parts_->power.PowerUp(non_blocking, load_settings_in_early_stage);
}

Status SensorGenericDriver::LoadOtpAndResetSettings() {
  const MutexLock lock(parts_->context.io_mutex);
  return parts_->power.LoadOtpAndResetSettings();
}

Status SensorGenericDriver::LoadInitSettings(bool synchronous) {
  const MutexLock lock(parts_->context.io_mutex);
  return parts_->power.LoadInitSettings(synchronous);
}

Status SensorGenericDriver::PowerDown(bool reset_mode) {
  RETURN_IF_ERROR(parts_->setup.product->BeforePowerDown(reset_mode));
  if (reset_mode) {  // with no word to the sensor, which might refuse it and must go off all the same
    const MutexLock lock(parts_->context.io_mutex);
    parts_->ForgetMode();
  }
  parts_->power.PowerDown();
  return OkStatus();
}

Status SensorGenericDriver::Suspend() {
  const MutexLock lock(parts_->context.io_mutex);
  return parts_->Suspend();
}

Status SensorGenericDriver::Resume(bool skip_settings) {
  const Time start = SensorNow();
  const MutexLock lock(parts_->context.io_mutex);
  if (!parts_->power.IsSuspended() || !IsPoweredUp()) return OkStatus();
  Status status = parts_->power.Resume();
  if (status.ok() && !skip_settings) {
    status = parts_->ReloadSettingsAfterResume(!parts_->setup.debug.async_resume);
  }
  if (!status.ok()) {
    // With half of its settings it would take no frame. Suspended, it gets them all from the next attempt.
    if (const Status suspended = parts_->Suspend(); !suspended.ok()) LOG(ERROR) << GetName() << " " << suspended;
    return status;
  }
  LOG(INFO) << GetName() << (skip_settings ? " Device resumed, skip settings: " : " Device resumed, taking ")
            << SensorNow() - start;
  return OkStatus();
}

bool SensorGenericDriver::IsPoweredUp() const { return parts_->power.IsPoweredUp(); }
bool SensorGenericDriver::IsOtpAndResetSettingsLoaded() const { return parts_->power.IsOtpAndResetSettingsLoaded(); }
bool SensorGenericDriver::IsInitSettingsLoaded() const { return parts_->power.IsInitSettingsLoaded(); }

// Modes.

Status SensorGenericDriver::SetMode(const SensorModeRequirement& requirement, bool is_virtual,
                                    bool allow_logical_transition, const SensorLinkRates& requested_link_rates,
                                    bool pick_transition_mode) {
  const SensorSetup& setup = parts_->setup;
  SensorContext& context = parts_->context;
  if (requirement.camera_id) context.modes.SetCameraId(*requirement.camera_id);
  const MutexLock lock(parts_->context.io_mutex);
  if (!is_virtual && !IsInitSettingsLoaded()) return FailedPreconditionError("Sensor not powered on");
  if (context.modes.Get() != nullptr) {
    LOG(INFO) << GetName() << "Mode already set, is_virtual: " << is_virtual;
    if (!is_virtual) return OkStatus();
    return context.modes.Change(
        [&](ActiveSensorMode& mode) { mode.UpdateFrameLinesForRequiredFps(requirement.frame_rate_range); });
  }

  if (allow_logical_transition && setup.module.module_spec.position == CameraPosition::kFront) {
    pick_transition_mode |= !setup.IsVirtualCamera() && requirement.only_config_logical_cam_stream;
  }
  const std::optional<size_t> index = GetModeIndex(setup, requirement, pick_transition_mode);
  if (!index) return NotFoundErrorBuilder() << GetName() << " GetModeIndex() fatal error, cannot use default index";
  const auto active = std::make_shared<const ActiveSensorMode>(setup, *index, requirement, requested_link_rates);
  RETURN_IF_ERROR(context.modes.Set(active, /*load=*/!is_virtual));

  const rezaz_api::SensorMode& mode = active->mode;
  parts_->writer.ResetPerFrameState();
  context.timeline.Update([&](FrameTimeline& timeline) {
    timeline.frame_delay = setup.properties.frame_delay;
    timeline.is_high_speed = mode.frame_rate_range.max >= kHighSpeedFps;
  });
  const Deferrable<bool>& large_sensor = parts_->large_sensor;
  context.frame_events.ChooseAlternativeFrameEnd(large_sensor.HasValue() && large_sensor.Get());
  context.shutter_notification_manager.SetTimestampOffsets(mode.timestamp_offset, mode.short_frame_timestamp_offset,
                                                           mode.use_short_frame_timestamp_offset);
  if (requirement.is_high_frame_rate) context.shutter_notification_manager.RequestVsyncSensor(std::nullopt);
  return OkStatus();
}

StatusOr<SensorModeInfo> SensorGenericDriver::GetModeInfo() const {
  const auto mode = parts_->context.modes.Get();
  if (mode == nullptr) return FailedPreconditionError("Sensor mode not set");
  return mode->info;
}

Status SensorGenericDriver::ResetSensorMode() {
  const MutexLock lock(parts_->context.io_mutex);
  RETURN_IF_ERROR(parts_->stream.StreamOff(std::nullopt));
  parts_->ForgetMode();
  return OkStatus();
}

bool SensorGenericDriver::RequireWhiteBalanceGains() const {
  return parts_->HasPostProcess(rezaz_api::kPostProcessWhiteBalance, "RequireWhiteBalanceGains");
}

bool SensorGenericDriver::RequireRemosaicWhiteBalanceGains() const {
  return parts_->HasPostProcess(rezaz_api::kPostProcessRemosaicWhiteBalance, "RequireRemosaicWhiteBalanceGains");
}

bool SensorGenericDriver::IsXtcSupported() const {
  return parts_->setup.registers.xtc && parts_->setup.module.supports_xtc;
}

Status SensorGenericDriver::SetCalibrationData(CalibrationData data) {
  const MutexLock lock(parts_->context.io_mutex);
  parts_->context.calibration.Set(std::move(data));
  if (parts_->power.IsSuspended()) return OkStatus();
  return parts_->context.calibration.LoadCalibrationData(/*wait_for_completion=*/false);
}

StatusOr<bool> SensorGenericDriver::ValidateCalibrationData() {
  return parts_->setup.product->ValidateCalibrationData();
}

// Streaming.

Status SensorGenericDriver::SetFrameEvents(std::optional<EventId> sof_event, std::optional<EventId> eof_event,
                                           bool enable, std::optional<uint32_t> device_id) {
  const MutexLock lock(parts_->context.io_mutex);
  return parts_->stream.SetFrameEvents(sof_event, eof_event, enable, device_id);
}

Status SensorGenericDriver::PrepareStart(bool virtual_mode) {
  const PerfTrace trace = parts_->setup.Step("Sensor: Start Prepare ");
  const MutexLock lock(parts_->context.io_mutex);
  if (!parts_->power.IsSuspended() && !parts_->context.IsStreaming()) RETURN_IF_ERROR(parts_->EnsureSettingsWritten());
  RETURN_IF_ERROR(parts_->CheckPowered());
  return parts_->stream.PrepareStart(virtual_mode);
}

StatusOr<std::shared_ptr<QmisFence>> SensorGenericDriver::StreamOn(uint32_t request_id,
                                                                   std::shared_ptr<QmisFence> ispfe_fence) {
  const MutexLock lock(parts_->context.io_mutex);
  RETURN_IF_ERROR(parts_->CheckPowered());
  return parts_->stream.StreamOn(request_id, std::move(ispfe_fence), parts_->power.power_up_time());
}

std::shared_ptr<QmisFence> SensorGenericDriver::CreateStopFence() { return parts_->bus->client().CreateFence(); }

Status SensorGenericDriver::StreamOff(const std::optional<StandbyRequest>& stop_info) {
  const MutexLock lock(parts_->context.io_mutex);
  return parts_->stream.StreamOff(stop_info);
}

bool SensorGenericDriver::IsStreaming() const { return parts_->context.IsStreaming(); }

StatusOr<SensorFrameResult> SensorGenericDriver::ApplyPerFrameSettings(const SensorFrameRequest& request,
                                                                       rezaz_api::SensorPerFrameSettings& settings) {
  const MutexLock lock(parts_->context.io_mutex);
  if (parts_->setup.options.sensor_ispfe_sync_in_kernel_without_barrier && settings.fe_sensor_sync) {
    parts_->stream.CheckStreamOnTransactionResult();
  }
  if (!request.properties_only || parts_->power.IsSuspended()) RETURN_IF_ERROR(parts_->CheckPowered());
  return parts_->writer.ApplyPerFrameSettings(request, settings);
}

SensorProperties SensorGenericDriver::GetSensorProperties() const {
  const MutexLock lock(parts_->context.io_mutex);
  return parts_->writer.sensor_properties();
}

void SensorGenericDriver::SetFlushRequestId(uint32_t request_id) { parts_->writer.SetFlushRequestId(request_id); }

void SensorGenericDriver::AddPendingShutters(std::span<const std::shared_ptr<ShutterNotification>> shutters) {
  parts_->context.shutter_notification_manager.AddPendingShutters(shutters);
}

void SensorGenericDriver::CleanupPendingShutters() {
  parts_->context.shutter_notification_manager.CleanupPendingShutters();
}

void SensorGenericDriver::FailPendingShutters(const Status& failure) {
  parts_->context.shutter_notification_manager.FailPendingShutters(failure);
}

// Recovery of the front end.

Status SensorGenericDriver::Pause(bool resume_streaming, std::shared_ptr<QmisFence>* resume_fence,
                                  bool use_virtual_mode) {
  const MutexLock lock(parts_->context.io_mutex);
  if (parts_->power.IsSuspended() || !IsPoweredUp()) {
    LOG(INFO) << GetName() << " already suspended or powered off. It does not need Hang Recovery.";
    return OkStatus();
  }
  if (!parts_->context.is_streaming) return OkStatus();
  return resume_streaming ? parts_->stream.Resume(resume_fence) : parts_->stream.Pause(use_virtual_mode);
}

void SensorGenericDriver::SetAbortOnPause(bool abort) { parts_->stream.SetAbortOnPause(abort); }

void SensorGenericDriver::ResetSyncCounter(bool resume) {
  const MutexLock lock(parts_->context.io_mutex);
  parts_->stream.ResetSyncCounter(resume);
}

void SensorGenericDriver::ClearHangRecoveryState() { parts_->writer.EndHangRecovery(); }

// Synchronisation.

Duration SensorGenericDriver::GetRemainingInitSettleTime() const { return parts_->power.GetRemainingInitSettleTime(); }

Duration SensorGenericDriver::GetKernelSyncDelay() const {
  const bool delayed =
      parts_->setup.options.sensor_ispfe_sync_in_kernel_without_barrier && parts_->bus->SupportsTriggerDelay();
  return delayed ? kKernelSyncDelay : ZeroDuration();
}

Duration SensorGenericDriver::GetStreamOnLatency() const { return GetProperties().stream_on_latency; }
Duration SensorGenericDriver::GetLeadStartMargin() const { return GetProperties().lead_start_margin; }
int64_t SensorGenericDriver::GetCurrentFrameCount() const { return parts_->context.timeline.Get().current_frame_count; }
std::optional<Time> SensorGenericDriver::GetLastSofTime() const { return parts_->context.timeline.Get().last_sof_time; }
int32_t SensorGenericDriver::GetSettingsLatency() const { return parts_->context.timeline.Get().settings_latency; }
int32_t SensorGenericDriver::GetDecimationFactor() const { return parts_->context.timeline.Get().decimation_factor; }

std::optional<Time> SensorGenericDriver::GetFrameTimeReference() const {
  return parts_->context.timeline.Get().frame_time_reference;
}

Duration SensorGenericDriver::GetFrameTime(int64_t frame_count, bool use_given_frame) const {
  const FrameTimeline timeline = parts_->context.timeline.Get();
  return timeline.GetFrameTime(use_given_frame ? frame_count : timeline.current_frame_count);
}

SettingsApplyTiming SensorGenericDriver::EstimateSettingsApplyTiming(int32_t period) const {
  return parts_->context.timeline.Get().EstimateSettingsApplyTiming(period, SensorNow());
}

void SensorGenericDriver::SetNextTriggerEstimate(const SettingsApplyTiming& estimate) {
  parts_->context.timeline.Update([&](FrameTimeline& timeline) { timeline.next_trigger_estimate = estimate; });
}

void SensorGenericDriver::SetSyncSettings(const SensorSyncAdjustment& adjustment) {
  if (SensorDriver* const twin = parts_->context.modes.virtual_driver()) twin->SetSyncSettings(adjustment);
  parts_->context.timeline.SetSyncSettings(adjustment);
}

// Virtual cameras.

void SensorGenericDriver::SetVirtualDriver(SensorDriver* virtual_driver) {
  parts_->context.modes.SetVirtualDriver(virtual_driver);
}

std::vector<rezaz_api::SensorTransition> SensorGenericDriver::GetTransitionInfo() const {
  const auto active = parts_->context.modes.Get();
  return active == nullptr ? std::vector<rezaz_api::SensorTransition>() : active->mode.transition_info;
}

Status SensorGenericDriver::TransitDuringStreaming(bool transit_to_virtual, bool transit, bool immediately,
                                                   std::shared_ptr<void> kept) {
  const MutexLock lock(parts_->context.io_mutex);
  return parts_->writer.TransitDuringStreaming(transit_to_virtual, transit, immediately, std::move(kept));
}

rezaz_api::SensorOutput SensorGenericDriver::GetTransitionSourceOutput(
    const rezaz_api::SensorTransition& transition) const {
  return rezaz::GetTransitionSourceOutput(GetModes(), transition);
}

void SensorGenericDriver::SetTransitionIndex(int32_t index) { parts_->context.modes.SetTransitionIndex(index); }
std::optional<int32_t> SensorGenericDriver::GetTransitionIndex() const {
  return parts_->context.modes.GetTransitionIndex();
}

Status SensorGenericDriver::SetModeOutputs(std::vector<rezaz_api::SensorOutput> outputs) {
  return parts_->context.modes.Change(
      [&](ActiveSensorMode& mode) { mode.info.alternative_outputs = std::move(outputs); });
}

void SensorGenericDriver::SetTransitDuringStreaming(bool transit_during_streaming) {
  CHECK(parts_->setup.IsVirtualCamera())
      << GetName()
      << " physical camera should not set transit_during_streaming. Use the flag from sensor driver instead.";
  const Status status = parts_->context.modes.Change(
      [&](ActiveSensorMode& mode) { mode.info.transit_during_streaming = transit_during_streaming; });
  CHECK(status.ok()) << GetName() << " sensor mode not set";
}

void SensorGenericDriver::SetCurrentFrameCount(int64_t frame_count) {
  parts_->context.timeline.Update([&](FrameTimeline& timeline) { timeline.current_frame_count = frame_count; });
}

void SensorGenericDriver::ResetFrameState() {
  const MutexLock lock(parts_->context.io_mutex);
  parts_->writer.RestartCounting();
}

}  // namespace rezaz
