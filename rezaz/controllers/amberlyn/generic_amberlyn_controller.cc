#include "rezaz/controllers/amberlyn/generic_amberlyn_controller.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/utils/sensor_listener/one_shot_sensor_reader.h"

namespace rezaz {
namespace {

constexpr Property<bool> kPeriodicSampling{"vendor.camera.debug.enable_amberlyn_periodic_sampling", true,
                                           "false: the aperture's position is not measured"};

}  // namespace

class GenericAmberlynController::GenericAmberlynContext : public AmberlynContext {
 public:
  GenericAmberlynContext(GenericAmberlynController& controller, PowerHold power)
      : controller_(controller), power_(std::move(power)) {}

  StatusOr<AmberlynSetValueResult> SetValueWithFence(std::shared_ptr<Fence> start, float value) override {
    const std::optional<float> previous = GetCurrentValue();
    AmberlynSetValueResult result;
    ASSIGN_OR_RETURN(result.completion, controller_.driver_->SetValue(value, std::move(start)));
    if (const auto& model = controller_.options_.settling_model; model && previous) {
      ASSIGN_OR_RETURN(result.settling_duration, model->GetSettlingDuration(*previous, value));
    }
    return result;
  }
  std::optional<float> GetCurrentValue() const override { return controller_.driver_->GetCurrentValue(); }
  bool IsValidValue(float value) const override { return controller_.driver_->IsValidValue(value); }
  Status UpdatePowerMode(PowerMode mode) override { return controller_.UpdatePowerMode(mode); }

  StatusOr<std::shared_ptr<AmberlynSamplePacket>> QuerySamples(int64_t start_ns, int64_t end_ns) override {
    auto packet = std::make_shared<AmberlynSamplePacket>();
    RETURN_IF_ERROR(controller_.samples_.Query(start_ns, end_ns, [packet](std::vector<AmberlynSample> samples) {
      packet->samples = std::move(samples);
      packet->fence.Signal(OkStatus());
    }));
    return packet;
  }

 private:
  GenericAmberlynController& controller_;
  const PowerHold power_;
};

GenericAmberlynController::GenericAmberlynController(std::unique_ptr<AmberlynDriver> driver,
                                                     AmberlynControllerOptions options)
    : name_(driver->GetName()),
      options_(std::move(options)),
      periodic_sampling_enabled_(kPeriodicSampling.Get()),
      samples_("Amberlyn", options_.alignment_interval),
      driver_(std::make_shared<EmergencyProtectedAmberlynDriver>(std::move(driver), options_.protection_time)) {
  SamplingCallbacks<AmberlynSample> callbacks = samples_.callbacks();
  callbacks.on_samples = [this, append = callbacks.on_samples](std::vector<AmberlynSample> samples) {
    for (AmberlynSample& sample : samples) Complete(sample);
    append(std::move(samples));
  };
  driver_->RegisterSamplingCallbacks(std::move(callbacks));
}

void GenericAmberlynController::Complete(AmberlynSample& sample) const {
  if (const StatusOr<float> value = driver_->DacToValue(sample.dac); value.ok()) {
    sample.value = *value;
    sample.is_between_stops = !driver_->IsAtStop(sample.dac);
  } else {
    LOG_EVERY_N_SEC(WARNING, 1) << "Failed to convert DAC to amberlyn value: " << sample.dac;
  }
}

StatusOr<std::unique_ptr<AmberlynContext>> GenericAmberlynController::CreateContext() {
  ASSIGN_OR_RETURN(PowerHold power, power_.Hold(), "Failure creating context due to power up failure.");
  return std::make_unique<GenericAmberlynContext>(*this, std::move(power));
}

Status GenericAmberlynController::PowerUp() {
  LOG(INFO) << name_ << " powering up.";
  RETURN_IF_ERROR(driver_->PowerUp());
  WatchForFalls();
  LOG(INFO) << name_ << " setting default amberlyn value to " << options_.default_value;
  const Status status = driver_->SetValue(options_.default_value, nullptr).status();
  if (!status.ok()) PowerDown().IgnoreError();
  return status;
}

void GenericAmberlynController::WatchForFalls() {
  MotionSensorController* const motion = options_.motion_sensor_controller.get();
  if (motion == nullptr || !motion->IsFreefallSupported()) return;
  StatusOr<std::shared_ptr<FreefallContext>> freefall = motion->GetFreefallContext();
  if (!freefall.ok()) {
    LOG(ERROR) << "Failed to get freefall context: " << freefall.status();
    return;
  }
  freefall_ = *std::move(freefall);
  // It must not hold the controller, which could not be destroyed on the thread of this task.
  freefall_->RegisterCallback([weak = std::weak_ptr(driver_)](OneShotSensorEvent) {
    const auto driver = weak.lock();
    const Status status = driver != nullptr ? driver->TriggerEmergencyPark() : OkStatus();
    if (!status.ok()) LOG(ERROR) << "Failed to trigger emergency park: " << status;
  });
}

Status GenericAmberlynController::PowerDown() {
  LOG(INFO) << name_ << " powering down.";
  if (const Status status = SetSampling(false); !status.ok()) {
    LOG(ERROR) << name_ << " failed to stop periodic sampling during power down: " << status;
  }
  freefall_.reset();
  return Annotate(driver_->PowerDown(), name_ + " failed to power down driver");
}

Status GenericAmberlynController::UpdatePowerMode(PowerMode mode) {
  if (mode == PowerMode::kUndefined) return OkStatus();
  if (static_cast<uint32_t>(mode) > static_cast<uint32_t>(PowerMode::kStandby)) {
    return InvalidArgumentErrorBuilder() << "Unsupported power mode " << static_cast<uint32_t>(mode);
  }
  if (mode == PowerMode::kStandby) {
    if (const Status status = SetSampling(false); !status.ok()) {
      LOG(WARNING) << "Failed to stop periodic sampling: " << status;
    }
    return driver_->SetOperationMode(AmberlynOperationMode::kStandby);
  }
  RETURN_IF_ERROR(driver_->SetOperationMode(AmberlynOperationMode::kActive));
  if (const Status status = SetSampling(periodic_sampling_enabled_); !status.ok()) {
    LOG(WARNING) << "Failed to start periodic sampling: " << status << ". Reporting settling time is not working.";
  }
  return OkStatus();
}

Status GenericAmberlynController::SetSampling(bool on) {
  MutexLock lock(sampling_mutex_);
  if (on == sampling_started_) return OkStatus();
  RETURN_IF_ERROR(on ? driver_->StartPeriodicSampling() : driver_->StopPeriodicSampling());
  sampling_started_ = on;
  return OkStatus();
}

}  // namespace rezaz
