#include "rezaz_hwl/session/power_hal_slot.h"

#include <mutex>
#include <utility>

namespace rezaz {
namespace {

std::mutex slot_mutex;  // guards slot
std::weak_ptr<CameraPowerHal> slot;

}  // namespace

void SetProcessPowerHal(std::weak_ptr<CameraPowerHal> power_hal) {
  std::lock_guard lock(slot_mutex);
  slot = std::move(power_hal);
}

std::shared_ptr<CameraPowerHal> GetProcessPowerHal() {
  std::lock_guard lock(slot_mutex);
  return slot.lock();
}

}  // namespace rezaz
