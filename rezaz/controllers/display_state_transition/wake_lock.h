// Keeps the phone awake while somebody holds it.
#pragma once

#include <memory>

#include "rezaz/api/status/status.h"

namespace rezaz {

class WakeLock {
 public:
  virtual ~WakeLock() = default;
};

// Internal when the system's suspend service is missing or refuses.
StatusOr<std::unique_ptr<WakeLock>> AcquireWakeLock();

}  // namespace rezaz
