/*
 * Holds one weak reference for the whole process behind a mutex; a caller gets a shared one that
 * keeps the client alive during use.
 */
#include "rezaz_hwl/session/power_hal_slot.h"

#include <utility>

#include "rezaz/api/thread/mutex.h"

namespace rezaz {
namespace {

Mutex slot_mutex;
std::weak_ptr<CameraPowerHal> slot ABSL_GUARDED_BY(slot_mutex);

}  // namespace

void SetProcessPowerHal(std::weak_ptr<CameraPowerHal> power_hal) {
  MutexLock lock(slot_mutex);
  slot = std::move(power_hal);
}

std::shared_ptr<CameraPowerHal> GetProcessPowerHal() {
  MutexLock lock(slot_mutex);
  return slot.lock();
}

}  // namespace rezaz
