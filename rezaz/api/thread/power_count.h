// Counts the users of a device's power: the first switches it on, the last off. A user holds a PowerHold, which gives
// the power back when it ends, also on the way out of a start that failed half-way.
//
//   PowerCount power_{"csi", [this] { return PowerUp(); }, [this] { return PowerDown(); }};
//   ASSIGN_OR_RETURN(PowerHold power, power_.Hold());
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <utility>

#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/mutex.h"

namespace rezaz {

class PowerCount;

// One user's share. Moves; the default holds nothing.
class [[nodiscard]] PowerHold {
 public:
  PowerHold() = default;
  PowerHold(PowerHold&& other) noexcept : count_(std::exchange(other.count_, nullptr)) {}
  PowerHold& operator=(PowerHold other) noexcept {
    std::swap(count_, other.count_);
    return *this;
  }
  ~PowerHold();  // logs a failed power-down

  explicit operator bool() const { return count_ != nullptr; }

  // Gives the share back now, for a caller that wants the outcome. It is gone also when the power-down fails.
  Status Release();

 private:
  friend class PowerCount;
  explicit PowerHold(PowerCount* count) : count_(count) {}

  PowerCount* count_ = nullptr;
};

// Outlives its holds. Thread-safe: the two functions run under its lock, and must not ask it for anything.
class PowerCount {
 public:
  // A `power_up` that fails leaves the device off.
  PowerCount(std::string device_name, std::function<Status()> power_up, std::function<Status()> power_down)
      : device_name_(std::move(device_name)), power_up_(std::move(power_up)), power_down_(std::move(power_down)) {}

  StatusOr<PowerHold> Hold();
  int32_t users() const;

 private:
  friend class PowerHold;
  Status RemoveUser();

  const std::string device_name_;
  const std::function<Status()> power_up_;
  const std::function<Status()> power_down_;
  mutable Mutex mutex_;
  int32_t users_ ABSL_GUARDED_BY(mutex_) = 0;
};

}  // namespace rezaz
