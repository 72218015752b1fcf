/*
 * Switches a device on and off as its user count leaves zero and returns to it, with count and
 * switching under one lock.
 */
#include "rezaz/api/thread/power_count.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {

PowerHold::~PowerHold() {
  // Release() clears count_, so the log line needs this copy.
  const PowerCount* const count = count_;
  if (const Status status = Release(); !status.ok()) {
    LOG(ERROR) << "Failed to power down " << count->device_name_ << ": " << status;
  }
}

Status PowerHold::Release() { return count_ != nullptr ? std::exchange(count_, nullptr)->RemoveUser() : OkStatus(); }

StatusOr<PowerHold> PowerCount::Hold() {
  MutexLock lock(mutex_);
  // A failed power-up returns before the count rises, so the next Hold() tries again.
  if (users_ == 0) RETURN_IF_ERROR(power_up_());
  ++users_;
  return PowerHold(this);
}

int32_t PowerCount::users() const {
  MutexLock lock(mutex_);
  return users_;
}

Status PowerCount::RemoveUser() {
  MutexLock lock(mutex_);
  // The count falls first, so a failed power-down still ends with no users.
  return --users_ == 0 ? power_down_() : OkStatus();
}

}  // namespace rezaz
