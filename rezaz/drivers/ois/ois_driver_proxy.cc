#include "rezaz/drivers/ois/ois_driver_proxy.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/external_task/external_task.h"

namespace rezaz {
namespace {

std::vector<OisSample> Binned(std::vector<OisSample> samples, int32_t factor) {
  for (OisSample& sample : samples) {
    if (sample.offset) sample.offset = PointF{sample.offset->x / factor, sample.offset->y / factor};
  }
  return samples;
}

}  // namespace

class OisDriverProxy::Handle : public OisPowerHandle {
 public:
  Handle(OisDriverProxy& proxy, bool holds_power, bool defer, int32_t binning_factor)
      : proxy_(proxy), holds_power_(holds_power), defer_(defer), binning_factor_(binning_factor) {}
  ~Handle() override {
    if (holds_power_) proxy_.ReleasePower(defer_);
  }

  StatusOr<std::shared_ptr<OisSamplePacket>> QuerySamples(int64_t start_ns, int64_t end_ns) override {
    std::shared_ptr<OisSamplePacket> packet = OisSamplePacket::MakePending();
    RETURN_IF_ERROR(proxy_.samples_.Query(start_ns, end_ns, [packet, factor = binning_factor_](auto samples) {
      if (packet->IsDone()) return;  // a flush has let its readers in
      packet->mutable_samples() = Binned(std::move(samples), factor);
      packet->Signal(OkStatus());
    }));
    return packet;
  }

  StatusOr<std::shared_ptr<OisSamplePacket>> FetchSamples(int64_t start_ns, int64_t end_ns) override {
    ASSIGN_OR_RETURN(std::vector<OisSample> samples, proxy_.samples_.Fetch(start_ns, end_ns));
    return OisSamplePacket::MakeReady(Binned(std::move(samples), binning_factor_));
  }

 private:
  OisDriverProxy& proxy_;
  const bool holds_power_;
  const bool defer_;
  const int32_t binning_factor_;
};

OisDriverProxy::OisDriverProxy(std::unique_ptr<OisDriver> driver, OisProxyOptions options)
    : name_(driver->GetName()),
      traits_(driver->GetTraits()),
      options_(std::move(options)),
      samples_(name_, options_.alignment_interval),
      driver_(std::move(driver)) {
  CHECK(options_.task_submitter != nullptr);
  driver_->RegisterSamplingCallbacks(samples_.callbacks());
}

StatusOr<std::unique_ptr<OisPowerHandle>> OisDriverProxy::PowerUp(const OisPowerUpRequest& request) {
  if (request.power_up) {
    Channel unused_channel;
    MutexLock lock(mutex_);
    if (power_ref_count_ == 0) RETURN_IF_ERROR(Annotate(PowerUpDriver(request, unused_channel), name_));
    ++power_ref_count_;
  }
  const auto factor = binning_factors_.find(request.camera_id);
  if (factor == binning_factors_.end()) {
    LOG(WARNING) << name_ << " failed to find binning factor for camera: " << CameraIdToString(request.camera_id);
  }
  return std::make_unique<Handle>(*this, request.power_up,
                                  request.defer_power_down && options_.allow_deferred_power_down,
                                  factor != binning_factors_.end() ? factor->second : 1);
}

Status OisDriverProxy::PowerUpDriver(const OisPowerUpRequest& request, Channel& unused_channel) {
  LOG(INFO) << name_ << " Invoked power-up. Initial mode: " << request.initial_mode;
  if (options_.aux_channel != nullptr && traits_.uses_system_imu && channel_ == nullptr) {
    ASSIGN_OR_RETURN(channel_, options_.aux_channel->AcquireContext([weak = weak_from_this()] {
      if (const auto proxy = weak.lock()) proxy->OnLastMonitorGone();
    }));
  }
  const Status status = driver_->PowerUp(request, channel_ ? std::optional(channel_->GetRole()) : std::nullopt);
  if (!status.ok()) {
    PowerDownDriver(/*defer=*/false, unused_channel).IgnoreError();
    return status;
  }
  current_mode_ = {request.initial_mode};
  power_state_ = OisPowerState::kOn;
  async_stream_on_ = options_.allow_async_stream_on && request.allow_async_stream_on;
  return OkStatus();
}

Status OisDriverProxy::PowerDownDriver(bool defer, Channel& unused_channel) {
  power_state_ = OisPowerState::kDeferred;
  if (channel_ != nullptr && !channel_->Resign()) {
    LOG(INFO) << name_ << " [SystemIMU] Deferring PowerDown, monitors active.";
    return OkStatus();
  }
  unused_channel = std::move(channel_);
  if (defer) return OkStatus();
  RETURN_IF_ERROR(driver_->PowerDown());
  current_mode_ = requested_mode_ = last_working_mode_ = std::nullopt;
  sampling_ = false;
  sensor_streams_ = false;  // a sensor that failed to start never says that it has stopped
  power_state_ = OisPowerState::kOff;
  return OkStatus();
}

void OisDriverProxy::ReleasePower(bool defer) {
  Channel unused_channel;
  MutexLock lock(mutex_);
  if (--power_ref_count_ > 0) return;
  LOG(INFO) << name_ << " Invoked power-down. Deferred: " << int{defer};
  SetSampling(false);
  if (const Status status = PowerDownDriver(defer, unused_channel); !status.ok()) {
    LOG(WARNING) << name_ << " failed to power down, " << status;
  }
}

Status OisDriverProxy::PowerDownIfIdle() {
  Channel unused_channel;
  MutexLock lock(mutex_);
  return power_ref_count_ == 0 ? PowerDownDriver(/*defer=*/false, unused_channel) : OkStatus();
}

void OisDriverProxy::NotifyCaptureSessionClose(const CameraId&) {
  const PerfTrace trace(0, [&] { return "OisDriverProxy::NotifyCaptureSessionClose " + name_; });
  if (const Status status = PowerDownIfIdle(); !status.ok()) {
    LOG(WARNING) << name_ << " failed to check and power down driver, " << status;
  }
}

void OisDriverProxy::OnLastMonitorGone() {
  Channel unused_channel;
  MutexLock lock(mutex_);
  if (power_state_ != OisPowerState::kDeferred) return;
  LOG(INFO) << name_ << " [SystemIMU] All monitors released. Executing deferred power down.";
  if (const Status status = PowerDownDriver(/*defer=*/false, unused_channel); !status.ok()) {
    LOG(WARNING) << name_ << " [SystemIMU] Failed to execute deferred power down: " << status;
  }
}

StatusOr<OisModeConfig> OisDriverProxy::SetMode(const OisModeConfig& config) {
  if (config.movie_angle_limit.has_value() != (RequiresMovieAngleLimit() && config.mode == OisMode::kMovie)) {
    return InvalidArgumentErrorBuilder() << name_ << " Invalid mode config. Requires movie angle limit: "
                                         << int{RequiresMovieAngleLimit()} << ", mode config: " << config;
  }
  MutexLock lock(mutex_);
  requested_mode_ = config;
  RETURN_IF_ERROR(ApplyEffectiveMode());
  return *current_mode_;
}

OisModeConfig OisDriverProxy::GetEffectiveMode() const {
  const bool granted = requested_mode_ && !(requested_mode_->mode == OisMode::kStandby && sensor_streams_);
  return granted ? *requested_mode_ : last_working_mode_.value_or(OisModeConfig());
}

Status OisDriverProxy::ApplyEffectiveMode() {
  const OisModeConfig config = GetEffectiveMode();
  const bool sample = power_state_ == OisPowerState::kOn && config.mode != OisMode::kStandby;
  if (!sample) SetSampling(false);
  ASSIGN_OR_RETURN(const OisModeConfig applied, driver_->SetMode(config));
  if (sample) SetSampling(true);
  if (!current_mode_ || current_mode_->mode != applied.mode) {
    last_mode_switch_ns_ = GetCurrentBootTimeNanos();
    LOG(INFO) << name_ << " Switched to " << applied.mode;
  }
  current_mode_ = applied;
  if (applied.mode != OisMode::kStandby) last_working_mode_ = applied;
  return OkStatus();
}

void OisDriverProxy::SetSampling(bool on) {
  if (on == sampling_) return;
  const Status status = on ? driver_->StartPeriodicSampling() : driver_->StopPeriodicSampling();
  if (status.ok()) {
    sampling_ = on;
  } else {
    LOG_EVERY_N_SEC(WARNING, 1) << name_
                                << (on ? " Failed to start periodic sampling: " : " Failed to stop periodic sampling: ")
                                << status;
  }
}

Status OisDriverProxy::ForwardWhenNotStandby(const OisUpdateRequest& request) {
  MutexLock lock(mutex_);
  return current_mode_ && current_mode_->mode == OisMode::kStandby ? OkStatus() : driver_->Update(request);
}

void OisDriverProxy::SetDeviceOrientation(uint32_t orientation) {
  CHECK(RequiresDeviceOrientation());
  MutexLock lock(mutex_);
  driver_->SetDeviceOrientation(orientation);
}

void OisDriverProxy::RegisterSensorObservers(MultiSensorController& sensor_controller, const CameraId& camera) {
  using enum SensorEvent;
  sensor_events_.Subscribe(sensor_controller, camera, {kStreamStarting, kStreamStopped, kPoweredUp, kPoweredDown},
                           weak_from_this(), &OisDriverProxy::OnSensorEvent);
}

void OisDriverProxy::OnSensorEvent(SensorEvent event) {
  if (event == SensorEvent::kStreamStarting) return OnStreamOn();
  if (event != SensorEvent::kStreamStopped) return driver_->NotifySensorEvent(event);
  sensor_streams_ = false;
  if (traits_.switches_mode_on_stream_off) PostFollowSensor("::SensorStreamOff", "stream off");
}

void OisDriverProxy::OnStreamOn() {
  const PerfTrace trace(0, [&] { return name_ + "::SensorStreamOn"; });
  sensor_streams_ = true;
  if (!traits_.switches_mode_on_stream_on && !options_.stream_on_delay) return;
  if (async_stream_on_) {
    PostFollowSensor("::SensorStreamOn", "stream on");
    LOG(INFO) << name_ << " posted async stream on task.";
    return;
  }
  const int64_t start_ns = GetCurrentBootTimeNanos();
  FollowSensor("stream on");
  const Duration since_switch = Nanoseconds(GetCurrentBootTimeNanos() - last_mode_switch_ns_);
  SleepFor(options_.stream_on_delay.value_or(ZeroDuration()) - since_switch);
  LOG(INFO) << name_ << " OIS blockes stream on for " << Nanoseconds(GetCurrentBootTimeNanos() - start_ns);
}

void OisDriverProxy::PostFollowSensor(std::string_view task, std::string_view event) {
  options_.task_submitter->SubmitTask({.name = StrCat(name_, task), .work = [weak = weak_from_this(), event] {
                                         if (const auto proxy = weak.lock()) proxy->FollowSensor(event);
                                       }});
}

// A sensor may stream without its stabiliser, and a task may run after the power-down.
void OisDriverProxy::FollowSensor(std::string_view event) {
  MutexLock lock(mutex_);
  if (power_state_ == OisPowerState::kOff) return;
  LOG(INFO) << name_ << " Evaluated mode config for sensor stream " << event << ": [Config: " << GetEffectiveMode()
            << "], hint: [Sensor: " << int{sensor_streams_} << ", Power: " << static_cast<int>(power_state_) << "]";
  if (const Status status = ApplyEffectiveMode(); !status.ok()) {
    LOG(WARNING) << name_ << " Failed to apply mode: " << status;
  }
}

}  // namespace rezaz
