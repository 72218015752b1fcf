#include "rezaz/drivers/sensors/common/sensor_power.h"

#include <algorithm>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/thread/thread_schedule.h"
#include "rezaz/drivers/sensors/common/realtime_thread.h"

namespace rezaz {
namespace {

constexpr int kSensorIdAttempts = 5;
constexpr Duration kSensorIdPause = Milliseconds(5);

}  // namespace

void SensorPower::JoinWorker() {
  if (power_thread_.joinable()) power_thread_.join();
}

Status SensorPower::PowerUp(bool non_blocking, bool load_settings_in_early_stage) {
  const PerfTrace trace = setup_.Step("Sensor: Power Up ");
  MutexLock lock(power_mutex_);
  JoinWorker();
  if (is_powered_up_) return OkStatus();
  if (!is_device_enabled_) {
    const PerfTrace launch = setup_.Step("Sensor: devince enable lock ");
    power_thread_ = std::thread([=, this] {
      if (!SetRealtimeThread("SensorEnable")) LOG(INFO) << setup_.name << ": SetRealtimeThread failed";
      Enable(load_settings_in_early_stage);
    });
  }
  if (non_blocking) return OkStatus();

  const PerfTrace waiting(0, "Sensor: wait device enable");
  JoinWorker();
  if (!is_sensor_id_verified_)
    return FailedPreconditionErrorBuilder() << setup_.name << " Power up ReadSensor id failed.";
  is_powered_up_ = true;
  if (setup_.debug.event_log) LOG(INFO) << setup_.name << " powered up";
  setup_.debug.ReadAtPowerUp();
  return OkStatus();
}

void SensorPower::Enable(bool load_settings_in_early_stage) {
  const PerfTrace trace = setup_.Step("Sensor: DeviceEnable ");
  if (const Status status = bus_.client().DeviceEnable(); !status.ok()) {
    LOG(ERROR) << setup_.name << " DeviceEnable() failed: " << status;
    return;
  }
  is_device_enabled_ = true;
  if (setup_.powerup_callback) setup_.powerup_callback();

  MutexLock lock(context_.io_mutex);
  if (setup_.module.supports_suspend) {
    const Status status = bus_.client().DeviceResume();
    if (!status.ok()) LOG(ERROR) << setup_.name << " DeviceResume() failed " << status;
    is_device_suspended_ = !status.ok();
  }
  power_up_time_ = SensorNow();
  if (const Status status = setup_.product->SetupDeviceCleanup(bus_); !status.ok()) {
    LOG(ERROR) << setup_.name << " SetupDeviceCleanup() failed " << status;
  }
  is_sensor_id_verified_ = !is_device_suspended_ && VerifySensorId();
  if (!is_sensor_id_verified_ || !load_settings_in_early_stage) return;

  // Nobody waits for this result here: the blocking power-up that follows reports it.
  if (const Status status_otp = LoadOtpAndResetSettings(); !status_otp.ok()) {
    LOG(ERROR) << setup_.name << " load_settings_in_early_stage failed to LoadOtpAndResetSettings() " << status_otp;
  } else if (const Status status_init = LoadInitSettings(/*synchronous=*/false); !status_init.ok()) {
    LOG(ERROR) << setup_.name << " load_settings_in_early_stage failed to LoadInitSettings() " << status_init;
  } else {
    return;
  }
  is_sensor_id_verified_ = false;
}

bool SensorPower::VerifySensorId() {
  const int attempts = setup_.module.retry_read_sensor_id ? kSensorIdAttempts : 1;
  for (int attempt = 1;; ++attempt) {
    const Status status = bus_.ReadSensorId(setup_.product->GetSensorId());
    if (status.ok()) return true;
    if (status.code() != StatusCode::kInvalidArgument || attempt == attempts) {
      LOG(ERROR) << setup_.name << " Power up ReadSensor id failed." << status;
      return false;
    }
    SleepFor(kSensorIdPause);
    LOG(INFO) << setup_.name << " ReadSensor id failed with retry count:" << attempt;
  }
}

void SensorPower::PowerDown() {
  MutexLock lock(power_mutex_);
  const PerfTrace trace(0, "Sensor: Power Down");
  JoinWorker();
  if (!is_device_enabled_) return;
  const bool was_powered_up = is_powered_up_;
  power_thread_ = std::thread([this] {
    ApplyThreadSchedule({.name = "SensorDisable"});
    Disable();
  });
  if (!was_powered_up) {
    LOG(INFO) << setup_.name << " powered down without ConfigureStream called";
    return;
  }
  JoinWorker();
  if (setup_.debug.event_log) LOG(INFO) << setup_.name << " powered down";
}

void SensorPower::Disable() {
  const PerfTrace trace(0, "Sensor: DeviceDisable");
  if (setup_.powerdown_callback) setup_.powerdown_callback();
  MutexLock lock(context_.io_mutex);
  on_power_off_();
  // Withdrawn first, so that the cancellations queue nothing for the next stream to find.
  if (const Status status = SetTransactionEvents(false); !status.ok()) LOG(WARNING) << setup_.name << " " << status;
  bus_.CancelPendingTransactions();
  if (setup_.module.supports_suspend) {
    const Status status = bus_.client().DeviceSuspend();
    if (!status.ok()) LOG(WARNING) << setup_.name << " DeviceSuspend() failed, might already suspended, " << status;
  }
  bus_.client().DeviceDisable();
  context_.shutter_notification_manager.RequestVsyncSensor(std::nullopt);
  OnRegistersLost();
  is_powered_up_ = is_device_suspended_ = false;
  is_device_enabled_ = is_sensor_id_verified_ = false;
}

void SensorPower::OnRegistersLost() {
  is_otp_and_reset_settings_loaded_ = is_init_settings_loaded_ = false;
  init_settings_submit_time_ = 0;
  context_.modes.OnRegistersLost();
  context_.calibration.OnRegistersLost();
}

Status SensorPower::SetTransactionEvents(bool enable) {
  using enum SensorTransaction;
  constexpr EventId kEvents[] = {SuccessEvent(kStreamOn),   ErrorEvent(kStreamOn),  SuccessEvent(kStreamOff),
                                 ErrorEvent(kStreamOff),    SuccessEvent(kResume),  ErrorEvent(kResume),
                                 SuccessEvent(kTransition), ErrorEvent(kTransition)};
  QmisClient& client = bus_.client();
  return client.UpdateEventControls(client.GetDeviceId(), kEvents, enable ? kEventQueueEnable : 0);
}

Status SensorPower::LoadAndSettle(std::string_view step,
                                  const std::optional<SensorControlRegisters::TimedSettings>& list) {
  if (!list) return OkStatus();
  const PerfTrace trace = setup_.Step(step);
  SensorProgram program = bus_.NewProgram();
  program.Set(list->settings);
  RETURN_IF_ERROR(bus_.SubmitIoEntries(program));
  SleepFor(list->settle_time);
  return OkStatus();
}

Status SensorPower::LoadOtpAndResetSettings() {
  if (is_otp_and_reset_settings_loaded_ || setup_.product->Bypasses("LoadOtpAndResetSettings")) return OkStatus();
  const PerfTrace trace = setup_.Step("Sensor: Load TnP settings ");
  RETURN_IF_ERROR(LoadAndSettle("Sensor: sw reset ", setup_.registers.software_reset));
  RETURN_IF_ERROR(LoadAndSettle("Sensor: load TnP setting ", setup_.registers.tnp));
  is_otp_and_reset_settings_loaded_ = true;
  return OkStatus();
}

Status SensorPower::SubmitInitSettings(bool synchronous) {
  const SensorControlRegisters& registers = setup_.registers;
  SensorProgram program = bus_.NewProgram();
  // A wait, not a trigger delay: the mode's settings must stay behind these.
  if (const Duration delay = setup_.product->GetDeferInitDelay(); delay > ZeroDuration()) {
    LOG(INFO) << setup_.name << " apply defer_init_delay " << delay;
    program.Wait(delay);
  }
  program.WriteBurstSettings(setup_.product->GetInitSettings(), registers, bus_.burst_data_bytes());
  if (setup_.module.supports_fast_standby) {
    CHECK(registers.fast_standby_mode.has_value()) << "fast_standby_mode register is null";
    CHECK(setup_.properties.immediate_stream_off);
    program.Set(*registers.fast_standby_mode, 1);
  }
  if (synchronous) return bus_.SubmitIoEntries(program);
  RETURN_IF_ERROR(bus_.SubmitSettings({SensorTransaction::kInitSettings, "init", "init settings"}, program));
  init_settings_submit_time_ = GetCurrentBootTimeNanos();
  return OkStatus();
}

Status SensorPower::LoadInitSettings(bool synchronous) {
  if (is_init_settings_loaded_) return OkStatus();
  const PerfTrace trace = setup_.Step("Sensor: Load init settings ");
  RETURN_IF_ERROR(SetTransactionEvents(true));
  if (!setup_.product->Bypasses("LoadInitSettings")) {
    RETURN_IF_ERROR(SubmitInitSettings(synchronous));
    if (!setup_.options.use_isp_timestamp)
      context_.shutter_notification_manager.RequestVsyncSensor(setup_.module.vsync_id);
  }
  is_init_settings_loaded_ = true;
  if (setup_.debug.event_log) LOG(INFO) << setup_.name << " init settings loaded";
  return OkStatus();
}

Duration SensorPower::GetRemainingInitSettleTime() const {
  const int64_t submitted = init_settings_submit_time_;
  if (submitted == 0) return ZeroDuration();
  return std::max(FromUnixNanos(submitted) + setup_.properties.init_settle_time - SensorNow(), ZeroDuration());
}

Status SensorPower::Suspend() {
  bus_.CancelPendingTransactions();
  RETURN_IF_ERROR(bus_.client().DeviceSuspend());
  LOG(INFO) << setup_.name << " device suspended";
  OnRegistersLost();
  is_device_suspended_ = true;
  return OkStatus();
}

Status SensorPower::Resume() {
  RETURN_IF_ERROR(bus_.client().DeviceResume());
  power_up_time_ = SensorNow();
  is_device_suspended_ = false;
  RETURN_IF_ERROR(setup_.product->SetupDeviceCleanup(bus_));
  return SetTransactionEvents(true);
}

}  // namespace rezaz
