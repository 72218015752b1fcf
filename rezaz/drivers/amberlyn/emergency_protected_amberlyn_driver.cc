#include "rezaz/drivers/amberlyn/emergency_protected_amberlyn_driver.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

using enum AmberlynOperationMode;

std::string_view Describe(AmberlynOperationMode mode) {
  constexpr std::string_view kNames[] = {"Powered-down", "Uninitialized", "Active", "Standby", "Active Open-Loop"};
  return kNames[static_cast<size_t>(mode)];
}

}  // namespace

EmergencyProtectedAmberlynDriver::~EmergencyProtectedAmberlynDriver() {
  {
    MutexLock lock(mutex_);
    Abort();
  }
  if (thread_.joinable()) thread_.join();
}

void EmergencyProtectedAmberlynDriver::Abort() {
  protecting_ = false;
  newest_command_ = nullptr;
  aborted_.SignalAll();
}

Status EmergencyProtectedAmberlynDriver::PowerUp() {
  MutexLock lock(mutex_);
  newest_command_ = nullptr;
  return driver_->PowerUp();
}

Status EmergencyProtectedAmberlynDriver::PowerDown() {
  MutexLock lock(mutex_);
  Abort();
  return driver_->PowerDown();
}

Status EmergencyProtectedAmberlynDriver::SetOperationMode(AmberlynOperationMode mode) {
  MutexLock lock(mutex_);
  if (protecting_ && mode == kActive) {
    LOG(INFO) << GetName() << " Intercepted SetOperationMode(kActive) during protection. Will restore after settling.";
    return OkStatus();
  }
  if (protecting_) {
    LOG(INFO) << GetName() << " Aborting protection due to explicit mode change to " << Describe(mode);
    Abort();
  }
  return driver_->SetOperationMode(mode);
}

StatusOr<std::shared_ptr<Fence>> EmergencyProtectedAmberlynDriver::SetValue(float value, std::shared_ptr<Fence> start) {
  MutexLock lock(mutex_);
  newest_command_ = [this, value, start] { return driver_->SetValue(value, start).status(); };
  if (protecting_) return nullptr;
  return driver_->SetValue(value, std::move(start));
}

Status EmergencyProtectedAmberlynDriver::SetDac(uint32_t dac) {
  MutexLock lock(mutex_);
  newest_command_ = [this, dac] { return driver_->SetDac(dac); };
  return protecting_ ? OkStatus() : driver_->SetDac(dac);
}

Status EmergencyProtectedAmberlynDriver::TriggerEmergencyPark() {
  MutexLock park_lock(park_mutex_);
  if (MutexLock lock(mutex_); protecting_) return OkStatus();
  if (thread_.joinable()) thread_.join();

  MutexLock lock(mutex_);
  if (const AmberlynOperationMode mode = GetOperationMode(); mode == kPoweredDown) {
    LOG(INFO) << GetName() << " Skipping Emergency Park: Driver is not powered.";
    return OkStatus();
  } else if (mode != kActive) {
    LOG(INFO) << GetName() << " Skipping Emergency Park: Driver is not in Active mode (mode: " << Describe(mode)
              << ").";
    return OkStatus();
  }
  LOG(INFO) << GetName() << " Switching to Active Open-Loop for Emergency Park.";
  RETURN_IF_ERROR(driver_->SetOperationMode(kActiveOpenLoop));
  LOG(INFO) << GetName() << " Triggering Emergency Park to open-loop DAC " << GetEmergencyParkDac();
  if (const Status status = driver_->SetDac(GetEmergencyParkDac()); !status.ok()) {
    Restore();  // in open loop it could never park again
    return status;
  }
  protecting_ = true;
  thread_ = std::thread([this] { Protect(); });
  return OkStatus();
}

void EmergencyProtectedAmberlynDriver::Protect() {
  MutexLock lock(mutex_);
  const auto aborted = [this] {
    mutex_.AssertHeld();
    return !protecting_;
  };
  if (!aborted_.WaitFor(mutex_, protection_time_, aborted)) Restore();
}

void EmergencyProtectedAmberlynDriver::Restore() {
  protecting_ = false;
  LOG(INFO) << GetName() << " Switching back to Active mode after protection.";
  if (const Status status = driver_->SetOperationMode(kActive); !status.ok()) {
    LOG(ERROR) << GetName() << " Failed to switch back to Active mode: " << status;
    newest_command_ = nullptr;
  }
  if (!newest_command_) return;
  LOG(INFO) << GetName() << " Emergency protection released. Replaying queued command.";
  if (const Status status = newest_command_(); !status.ok()) {
    LOG(ERROR) << GetName() << " Failed to replay command: " << status;
  }
}

}  // namespace rezaz
