// The controller of an optical image stabiliser. To the bare driver it adds counted power, which it keeps while other
// stabilisers depend on its channel to the gyroscope; a mode that follows the sensor; and a history of its samples.
#pragma once

#include <memory>
#include <optional>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/controllers/capture_session_observer.h"
#include "rezaz/api/controllers/external_task_controller.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/drivers/ois/ois_driver.h"
#include "rezaz/drivers/sensors/sensor_event_subscriptions.h"
#include "rezaz/utils/actuator_base/sampled_history.h"

namespace rezaz {

struct OisProxyOptions {
  std::shared_ptr<TaskSubmitter> task_submitter;
  std::shared_ptr<AuxChannelController> aux_channel;  // may be null
  Duration alignment_interval;
  bool allow_deferred_power_down = false;
  std::optional<Duration> stream_on_delay = {};  // the sensor starts no sooner after a change of the mode
  bool allow_async_stream_on = false;            // then the sensor waits for neither
};

// Held by std::shared_ptr.
class OisDriverProxy : public OisController,
                       public CaptureSessionObserver,
                       public std::enable_shared_from_this<OisDriverProxy> {
 public:
  OisDriverProxy(std::unique_ptr<OisDriver> driver, OisProxyOptions options);

  // For each camera that it stabilises, while the device is set up. A camera's offsets are divided by its factor.
  void RegisterSensorObservers(MultiSensorController& sensor_controller, const CameraId& camera);
  void SetBinningFactor(const CameraId& camera, int32_t factor) { binning_factors_.try_emplace(camera, factor); }
  void OnSensorEvent(SensorEvent event);

  std::string GetName() const override { return name_; }
  void NotifyCaptureSessionOpen(const CameraId&, uint64_t) override {}
  void NotifyCaptureSessionClose(const CameraId& camera) override;

  StatusOr<std::unique_ptr<OisPowerHandle>> PowerUp(const OisPowerUpRequest& request) override;
  Status PowerDownIfIdle() override;
  StatusOr<OisModeConfig> SetMode(const OisModeConfig& config) override;
  Status ForwardWhenNotStandby(const OisUpdateRequest& request) override;
  void SetDeviceOrientation(uint32_t orientation) override;
  void AddOisTimestampPair(const TimestampPair& pair) override { samples_.AddTimestampPair(pair); }
  void CancelPendingSampleQueries() override { samples_.CancelQueries(); }
  bool UsesLensPosition() const override { return traits_.uses_lens_position; }
  bool SupportOisAdditionalOffset() const override { return traits_.supports_additional_offset; }
  bool RequiresMovieAngleLimit() const override { return traits_.requires_movie_angle_limit; }
  bool RequiresDeviceOrientation() const override { return traits_.requires_device_orientation; }

 private:
  class Handle;
  enum class OisPowerState : uint8_t { kOn = 0, kOff = 1, kDeferred = 2 };

  // Giving up the channel may call another proxy, so the caller lets go of `unused_channel` after the lock.
  using Channel = std::shared_ptr<SystemImuContext>;
  Status PowerUpDriver(const OisPowerUpRequest& request, Channel& unused_channel) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status PowerDownDriver(bool defer, Channel& unused_channel) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void ReleasePower(bool defer);
  void OnLastMonitorGone();

  OisModeConfig GetEffectiveMode() const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status ApplyEffectiveMode() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void SetSampling(bool on) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void OnStreamOn();
  void FollowSensor(std::string_view event);
  void PostFollowSensor(std::string_view task, std::string_view event);

  const std::string name_;
  const OisTraits traits_;
  const OisProxyOptions options_;
  SensorEventSubscriptions sensor_events_;
  absl::flat_hash_map<CameraId, int32_t> binning_factors_;
  std::atomic<bool> sensor_streams_ = false;

  Mutex mutex_;  // held for the calls of the driver; taken before the history's
  int32_t power_ref_count_ ABSL_GUARDED_BY(mutex_) = 0;
  OisPowerState power_state_ ABSL_GUARDED_BY(mutex_) = OisPowerState::kOff;
  Channel channel_ ABSL_GUARDED_BY(mutex_);
  std::optional<OisModeConfig> requested_mode_ ABSL_GUARDED_BY(mutex_);
  std::optional<OisModeConfig> last_working_mode_ ABSL_GUARDED_BY(mutex_);  // the last that was no standby
  std::optional<OisModeConfig> current_mode_ ABSL_GUARDED_BY(mutex_);
  bool sampling_ ABSL_GUARDED_BY(mutex_) = false;
  std::atomic<bool> async_stream_on_ = false;
  std::atomic<int64_t> last_mode_switch_ns_ = 0;

  SampledHistory<OisSample> samples_;
  const std::unique_ptr<OisDriver> driver_;  // feeds the history
};

}  // namespace rezaz
