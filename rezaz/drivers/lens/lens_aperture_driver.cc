#include "platform/imaging_driver/lens_registers.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/drivers/lens/lens_drivers.h"
#include "rezaz/drivers/lens/polled_device.h"
#include "rezaz/qmis/qmis_client.h"

namespace rezaz {
namespace {

using namespace imaging_driver::aperture_registers;

constexpr int64_t kStopWidth = 16;  // codes

class LensApertureDriver : public AmberlynDriver {
 public:
  LensApertureDriver(std::unique_ptr<QmisClient> client, std::unique_ptr<DiscreteValueMapper> mapper)
      : mapper_(std::move(mapper)), device_(std::move(client), kCode) {
    state_->device = &device_;
  }
  ~LensApertureDriver() override {
    MutexLock lock(state_->mutex);
    state_->mode = AmberlynOperationMode::kPoweredDown;
  }

  std::string GetName() const override { return device_.name(); }
  void RegisterSamplingCallbacks(SamplingCallbacks<AmberlynSample> callbacks) override {
    device_.SetListener<AmberlynSample>(std::move(callbacks), [](int64_t time_ns, uint32_t code) {
      return AmberlynSample{.kernel_timestamp_ns = time_ns, .dac = code};
    });
  }

  Status PowerUp() override {
    RETURN_IF_ERROR(device_.PowerUp());
    const Status status = SetOperationMode(AmberlynOperationMode::kActive);
    if (!status.ok()) PowerDown().IgnoreError();
    return status;
  }
  Status PowerDown() override {
    {
      MutexLock lock(state_->mutex);
      state_->mode = AmberlynOperationMode::kPoweredDown;
      state_->value.reset();
    }
    return device_.PowerDown();
  }

  Status SetOperationMode(AmberlynOperationMode mode) override {
    MutexLock lock(state_->mutex);
    RETURN_IF_ERROR(device_.Write(kMode, static_cast<uint32_t>(mode)));
    state_->mode = mode;
    return OkStatus();
  }
  AmberlynOperationMode GetOperationMode() const override {
    MutexLock lock(state_->mutex);
    return state_->mode;
  }

  StatusOr<std::shared_ptr<Fence>> SetValue(float value, std::shared_ptr<Fence> start) override {
    ASSIGN_OR_RETURN(const uint32_t code, mapper_->ValueToDac(value, GetCurrentValue()));
    if (start == nullptr) {
      RETURN_IF_ERROR(state_->Move(code));
      state_->SetTarget(value);
      return nullptr;
    }
    state_->SetTarget(value);
    auto completion = std::make_shared<SoftwareFence>();
    // Also when there is nothing to wait for any more, since what it waited for is lost.
    RETURN_IF_ERROR(start->AddListener(
        [state = state_, code, completion](const Status&) { completion->Signal(state->Move(code)); }));
    return completion;
  }
  std::optional<float> GetCurrentValue() const override {
    MutexLock lock(state_->mutex);
    return state_->value;
  }
  bool IsValidValue(float value) const override { return mapper_->ValueToDac(value, std::nullopt).ok(); }

  Status SetDac(uint32_t dac) override { return device_.Write(kCode, dac); }
  uint32_t GetEmergencyParkDac() const override { return kParkCode; }
  StatusOr<float> DacToValue(uint32_t dac) const override { return mapper_->DacToValue(dac); }
  bool IsAtStop(uint32_t dac) const override {
    return std::abs(int64_t{dac} - *mapper_->ValueToDac(mapper_->DacToValue(dac), std::nullopt)) <= kStopWidth;
  }

  Status StartPeriodicSampling() override {
    device_.StartPolling();
    return OkStatus();
  }
  Status StopPeriodicSampling() override {
    device_.StopPolling();
    return OkStatus();
  }

 private:
  // Shared with the moves that wait for their start, which may come after a park or after the driver is gone.
  struct State {
    Status Move(uint32_t code) {
      MutexLock lock(mutex);
      if (mode == AmberlynOperationMode::kPoweredDown) return FailedPreconditionError("The aperture has no power");
      return mode != AmberlynOperationMode::kActiveOpenLoop ? device->Write(kCode, code) : OkStatus();
    }
    void SetTarget(float to) {
      MutexLock lock(mutex);
      value = to;
    }

    PolledDevice* device = nullptr;  // lives while it has power
    Mutex mutex;
    AmberlynOperationMode mode ABSL_GUARDED_BY(mutex) = AmberlynOperationMode::kPoweredDown;
    std::optional<float> value ABSL_GUARDED_BY(mutex);  // that the moves so far lead to, from where the next one starts
  };

  const std::unique_ptr<DiscreteValueMapper> mapper_;
  const std::shared_ptr<State> state_ = std::make_shared<State>();
  PolledDevice device_;
};

}  // namespace

std::unique_ptr<AmberlynDriver> MakeApertureDriver(std::unique_ptr<QmisClient> client,
                                                   std::unique_ptr<DiscreteValueMapper> mapper) {
  return std::make_unique<LensApertureDriver>(std::move(client), std::move(mapper));
}

}  // namespace rezaz
