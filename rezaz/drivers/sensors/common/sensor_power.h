// Brings a sensor up to the point where it can take a mode, and down again. Enabling and identifying it takes
// milliseconds, so a worker does it while the camera is being opened.
#pragma once

#include <atomic>
#include <functional>
#include <thread>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/drivers/sensors/common/sensor_context.h"

namespace rezaz {

class SensorPower {
 public:
  // `on_power_off` is called with the I/O lock held, just before the device is disabled.
  SensorPower(SensorContext& context, std::function<void()> on_power_off)
      : context_(context), setup_(context.setup), bus_(context.bus), on_power_off_(std::move(on_power_off)) {}
  ~SensorPower() { JoinWorker(); }

  // These two take the I/O lock themselves.
  Status PowerUp(bool non_blocking, bool load_settings_in_early_stage);
  void PowerDown();

  // These need it. The loads do nothing a second time.
  Status LoadOtpAndResetSettings();
  Status LoadInitSettings(bool synchronous);
  void OnRegistersLost();  // after which they do it again
  Status Suspend();
  Status Resume();                                       // the registers stay empty
  Time power_up_time() const { return power_up_time_; }  // or that of the resume

  // From any thread.
  bool IsPoweredUp() const { return is_powered_up_; }
  bool IsSuspended() const { return is_device_suspended_; }
  bool IsOtpAndResetSettingsLoaded() const { return is_otp_and_reset_settings_loaded_; }
  bool IsInitSettingsLoaded() const { return is_init_settings_loaded_; }
  Duration GetRemainingInitSettleTime() const;

 private:
  void JoinWorker() ABSL_EXCLUSIVE_LOCKS_REQUIRED(power_mutex_);
  void Enable(bool load_settings_in_early_stage);
  bool VerifySensorId();
  void Disable();
  Status LoadAndSettle(std::string_view step, const std::optional<SensorControlRegisters::TimedSettings>& list);
  Status SubmitInitSettings(bool synchronous);
  Status SetTransactionEvents(bool enable);

  SensorContext& context_;
  SensorSetup& setup_;
  SensorBus& bus_;
  const std::function<void()> on_power_off_;

  // Guards the two flags as well, once the worker that writes them is joined. Taken before the I/O lock.
  Mutex power_mutex_;
  std::thread power_thread_ ABSL_GUARDED_BY(power_mutex_);
  bool is_device_enabled_ = false;
  bool is_sensor_id_verified_ = false;

  std::atomic<bool> is_powered_up_ = false;
  std::atomic<bool> is_device_suspended_ = false;
  std::atomic<bool> is_otp_and_reset_settings_loaded_ = false;
  std::atomic<bool> is_init_settings_loaded_ = false;
  Time power_up_time_ = InfinitePast();                 // guarded by the I/O lock
  std::atomic<int64_t> init_settings_submit_time_ = 0;  // in nanoseconds; 0: none
};

}  // namespace rezaz
