#include "rezaz/controllers/ref_counted_power_base.h"

#include "rezaz/api/status/status_builder.h"

namespace rezaz {

Status RefCountedPowerBase::AddPowerUser() {
  MutexLock lock(power_mutex_);
  if (power_users_ == 0) RETURN_IF_ERROR(DoPowerUp());
  ++power_users_;
  return OkStatus();
}

Status RefCountedPowerBase::RemovePowerUser() {
  MutexLock lock(power_mutex_);
  if (power_users_ == 0) return OkStatus();
  if (power_users_ == 1) RETURN_IF_ERROR(DoPowerDown());
  --power_users_;
  return OkStatus();
}

int32_t RefCountedPowerBase::power_users() const {
  MutexLock lock(power_mutex_);
  return power_users_;
}

}  // namespace rezaz
