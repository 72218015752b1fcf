// The controller of a lens actuator. To the bare driver it adds counted power, logical positions, the compensation of
// temperature, histories of the moves and of the measured positions, and a standby that follows the sensor.
#pragma once

#include <atomic>
#include <deque>
#include <memory>

#include "rezaz/api/controllers/capture_session_observer.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/actuator/actuator_controller.h"
#include "rezaz/controllers/actuator/lens_bracketer.h"
#include "rezaz/controllers/ltc/ltc_controller.h"
#include "rezaz/controllers/motion_sensor/motion_sensor_controller.h"
#include "rezaz/drivers/actuator/actuator_driver.h"
#include "rezaz/drivers/sensors/sensor_event_subscriptions.h"
#include "rezaz/utils/actuator_base/sampled_history.h"

namespace rezaz {

struct ActuatorControllerOptions {
  std::shared_ptr<ExternalActuatorInterface> converter;  // null: the driver converts positions itself
  std::shared_ptr<MotionSensorController> motion_sensor_controller;
  std::shared_ptr<LtcController> ltc_controller;  // for software compensation
  LtcMode ltc_mode = LtcMode::kNone;
  Duration alignment_interval;
  bool allow_deferred_power_down = false;
  bool allow_stream_on_delay = false;
};

// Held by std::shared_ptr.
class GenericActuatorController : public ActuatorController,
                                  public CaptureSessionObserver,
                                  public std::enable_shared_from_this<GenericActuatorController> {
 public:
  GenericActuatorController(std::unique_ptr<ActuatorDriver> driver, ActuatorControllerOptions options);

  // For each camera that looks through this lens, while the device is set up.
  void RegisterSensorObservers(MultiSensorController& sensor_controller, const CameraId& camera);
  void OnSensorEvent(SensorEvent event);

  std::string GetName() const override { return name_; }
  void NotifyCaptureSessionOpen(const CameraId&, uint64_t) override {}
  void NotifyCaptureSessionClose(const CameraId& camera) override;

  StatusOr<std::unique_ptr<ActuatorPowerHandle>> PowerUp(bool defer_power_down) override;
  Status PowerDownIfIdle() override;
  Status UpdatePowerMode(PowerMode mode) override;
  StatusOr<ActuatorInfo> GetActuatorInfo(const ActuatorConfiguration& configuration) override;
  Status SetCalibration(const AutoFocusCalibration& calibration) override;
  Status SetMargins(int32_t macro_margin, int32_t infinity_margin) override;
  StatusOr<RawFocusTarget> ConvertFocusRequest(const FocusRequest& request) override;
  Status SetFocus(uint32_t camera_number, float position) override;
  Status BracketLensPosition(std::span<const float> positions, Duration batch_duration, int32_t batch_size,
                             uint32_t camera_number, float target) override;
  void EnableBracketLensPositionThread(bool enable) override { bracketer_.Enable(enable && bracketing_enabled_); }
  std::vector<TargetPositionRecord> GetRecentSetFocusRecords(int64_t until_ns, int32_t max_count) override;
  StatusOr<std::vector<TargetPositionRecord>> GetSetFocusRecords(int64_t start_ns, int64_t end_ns) override;
  std::optional<ActuatorSample> ReadPosition() override;
  StatusOr<std::shared_ptr<ActuatorReadoutPacket>> QueryPositionSamples(int64_t start_ns, int64_t end_ns) override;
  StatusOr<std::vector<ActuatorSample>> FetchPositionSamples(int64_t start_ns, int64_t end_ns) override;
  void CancelPendingPositionQueries() override { positions_.CancelQueries(); }
  void AddTimestampPair(const TimestampPair& pair) override { positions_.AddTimestampPair(pair); }
  Status UpdateTemperature(const CameraId& camera, float temperature) override;
  StatusOr<float> GetTemperature() override { return driver_->GetTemperature(); }
  std::optional<int32_t> GetAppliedLtcOffset() override;
  uint32_t GetDriverValue() override { return driver_->GetDriverValue(); }
  void SetAfMode(std::optional<uint8_t> af_mode) override;
  void SetSensorStreamOnDelay(const CameraId& camera, const std::set<CameraId>& configured) override;

 private:
  class Handle;

  Status PowerUpDriver() ABSL_EXCLUSIVE_LOCKS_REQUIRED(power_mutex_);
  Status PowerDownDriver() ABSL_EXCLUSIVE_LOCKS_REQUIRED(power_mutex_);
  void ReleasePower(bool defer_power_down);
  Status EnterStandbyIfDue() ABSL_EXCLUSIVE_LOCKS_REQUIRED(power_mutex_);
  void OnStreamOn();
  void OnStreamOff();

  StatusOr<TargetPositionRecord> Drive(uint32_t camera_number, float position);
  Status DriveAndRecord(uint32_t camera_number, float position);
  void RememberTarget(float position);
  int32_t ClampToRange(int64_t code, std::string_view what) const;
  StatusOr<bool> UpdateLtcOffset(float temperature);  // whether it has changed
  std::optional<float> GetPositionToReapply();

  const std::string name_;
  const ActuatorControllerOptions options_;
  const bool bracketing_enabled_;
  const bool tele_ltc_uses_coil_;
  std::atomic<bool> ltc_debug_ = false;
  SensorEventSubscriptions sensor_events_;

  Mutex power_mutex_;  // held while the driver changes its power or mode; taken before mutex_
  int32_t power_ref_count_ ABSL_GUARDED_BY(power_mutex_) = 0;
  std::atomic<bool> powered_ = false;  // changes under power_mutex_
  bool streaming_ ABSL_GUARDED_BY(power_mutex_) = false;
  PowerMode power_mode_ ABSL_GUARDED_BY(power_mutex_) = PowerMode::kUndefined;
  std::shared_ptr<GravityContext> gravity_ ABSL_GUARDED_BY(power_mutex_);

  Mutex mutex_;  // also guards the compensation's model; the driver is not called under it
  std::deque<TargetPositionRecord> moves_ ABSL_GUARDED_BY(mutex_);
  std::optional<TargetPositionRecord> last_target_ ABSL_GUARDED_BY(mutex_);  // as asked for, not each step to it
  std::optional<int32_t> applied_ltc_offset_ ABSL_GUARDED_BY(mutex_);
  float sensitivity_ratio_ ABSL_GUARDED_BY(mutex_) = 1;
  Duration streamed_before_ ABSL_GUARDED_BY(mutex_);
  std::optional<int64_t> streaming_since_ns_ ABSL_GUARDED_BY(mutex_);
  std::optional<uint8_t> af_mode_ ABSL_GUARDED_BY(mutex_);
  std::atomic<bool> delay_next_stream_on_ = false;

  // Destroyed from the last to the first: the bracketer's thread moves the driver, whose thread fills the history.
  SampledHistory<ActuatorSample> positions_;
  const std::unique_ptr<ActuatorDriver> driver_;
  LensBracketer bracketer_;
};

}  // namespace rezaz
