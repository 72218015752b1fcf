// An aperture's driver that can park the blades while the phone falls. For the time of protection it holds commands
// back; then it sends the newest, or the last from before the fall. A power-down or a standby ends the protection.
#pragma once

#include <functional>
#include <memory>
#include <thread>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/drivers/amberlyn/amberlyn_driver.h"

namespace rezaz {

class EmergencyProtectedAmberlynDriver : public AmberlynDriver {
 public:
  EmergencyProtectedAmberlynDriver(std::unique_ptr<AmberlynDriver> driver, Duration protection_time)
      : driver_(std::move(driver)), protection_time_(protection_time) {}
  ~EmergencyProtectedAmberlynDriver() override;

  // Does nothing unless the aperture is active; a protection that lasts is not prolonged.
  Status TriggerEmergencyPark();

  Status PowerUp() override;
  Status PowerDown() override;
  Status SetOperationMode(AmberlynOperationMode mode) override;
  StatusOr<std::shared_ptr<Fence>> SetValue(float value, std::shared_ptr<Fence> start) override;
  Status SetDac(uint32_t dac) override;

  std::string GetName() const override { return driver_->GetName(); }
  AmberlynOperationMode GetOperationMode() const override { return driver_->GetOperationMode(); }
  std::optional<float> GetCurrentValue() const override { return driver_->GetCurrentValue(); }
  bool IsValidValue(float value) const override { return driver_->IsValidValue(value); }
  uint32_t GetEmergencyParkDac() const override { return driver_->GetEmergencyParkDac(); }
  StatusOr<float> DacToValue(uint32_t dac) const override { return driver_->DacToValue(dac); }
  bool IsAtStop(uint32_t dac) const override { return driver_->IsAtStop(dac); }
  Status StartPeriodicSampling() override { return driver_->StartPeriodicSampling(); }
  Status StopPeriodicSampling() override { return driver_->StopPeriodicSampling(); }
  void RegisterSamplingCallbacks(SamplingCallbacks<AmberlynSample> callbacks) override {
    driver_->RegisterSamplingCallbacks(std::move(callbacks));
  }

 private:
  void Abort() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void Protect();
  void Restore() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  const std::unique_ptr<AmberlynDriver> driver_;
  const Duration protection_time_;

  Mutex park_mutex_;  // taken before mutex_
  std::thread thread_ ABSL_GUARDED_BY(park_mutex_);

  Mutex mutex_;  // held for commands, so that none overtakes the park or the replay
  CondVar aborted_;
  bool protecting_ ABSL_GUARDED_BY(mutex_) = false;
  std::function<Status()> newest_command_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
