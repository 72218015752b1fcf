// The base of a controller whose device has power while somebody uses it. Thread-safe.
#pragma once

#include <cstdint>

#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"

namespace rezaz {

class RefCountedPowerBase {
 public:
  virtual ~RefCountedPowerBase() = default;

 protected:
  // The first user powers the device up and the last one down; a failure leaves the count as it was. Removing a user
  // when there is none does nothing.
  Status AddPowerUser();
  Status RemovePowerUser();
  int32_t power_users() const;

  virtual Status DoPowerUp() = 0;
  virtual Status DoPowerDown() = 0;

 private:
  mutable Mutex power_mutex_;  // held while the device changes its power
  int32_t power_users_ ABSL_GUARDED_BY(power_mutex_) = 0;
};

}  // namespace rezaz
