// A flash unit as a torch, for the device managers of all cameras that have it. While it is lit, a thread of its own
// sets it again twice a second, so that the current follows what the ranging sensor sees before the lens.
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <future>
#include <memory>
#include <optional>
#include <ostream>
#include <string>
#include <vector>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/flash/flash_controller.h"
#include "rezaz/controllers/tof/tof_controller.h"
#include "rezaz/core/data_types/hwl_types.h"
#include "rezaz/core/device_manager/flashlight_level_calculation.h"

namespace rezaz {

// Thread-safe.
class Torch {
 public:
  // The one of this flash, while any camera has it.
  static std::shared_ptr<Torch> Of(std::shared_ptr<FlashController> flash, std::shared_ptr<TofController> tof,
                                   uint32_t default_level);

  // Without a flash the torch must not be switched. The ranging sensor may be null.
  Torch(std::shared_ptr<FlashController> flash, std::shared_ptr<TofController> tof, uint32_t default_level);
  // Switches the torch off.
  ~Torch();

  // A level holds until the torch is switched off. When this fails, a torch that was off stays off and without power.
  Status TurnOn(std::optional<uint32_t> level);
  // Gives back all that it can, also after a step has failed.
  Status TurnOff();

  // What the framework knows of it, the same for each camera. When an observer fails, the status stays.
  RezazTorchModeStatus status() const { return status_; }
  Status SetStatus(RezazTorchModeStatus status);
  void AddObserver(TorchStatusObserver* observer);
  void RemoveObserver(TorchStatusObserver* observer);

  // Who has switched it on last, by any address.
  void SetHolder(const void* holder) { holder_ = holder; }
  bool IsHeldBy(const void* holder) const { return holder_ == holder; }

  uint32_t GetStrengthLevel() const;
  // The last hundred changes.
  void DumpHistory(std::ostream& out) const;

 private:
  struct TorchHistoryEntry {
    std::string timestamp;
    rezaz_api::TorchMode mode;
    float current;  // mA, of the first LED
    std::optional<LensCoveredState> lens_covered_state;
  };

  Status KeepAlive();

  Status Light() ABSL_EXCLUSIVE_LOCKS_REQUIRED(torch_mutex_);
  Status Extinguish() ABSL_EXCLUSIVE_LOCKS_REQUIRED(torch_mutex_);
  std::optional<LensCoveredState> SenseLensCover() ABSL_EXCLUSIVE_LOCKS_REQUIRED(torch_mutex_);
  Status StartLensCoverDetection() ABSL_EXCLUSIVE_LOCKS_REQUIRED(torch_mutex_);
  Status StopLensCoverDetection() ABSL_EXCLUSIVE_LOCKS_REQUIRED(torch_mutex_);
  void Record(rezaz_api::TorchMode mode, float current, std::optional<LensCoveredState> lens_covered_state)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(torch_mutex_);

  const std::shared_ptr<FlashController> flash_controller_;
  const std::shared_ptr<TofController> tof_controller_;
  const uint32_t default_torch_strength_level_;

  std::atomic<const void*> holder_ = nullptr;
  std::atomic<RezazTorchModeStatus> status_;
  SharedMutex observers_mutex_;  // a shared lock is held while they hear, so that none goes meanwhile
  std::vector<TorchStatusObserver*> observers_ ABSL_GUARDED_BY(observers_mutex_);

  Mutex switch_mutex_;  // serialises the switches; taken before torch_mutex_
  std::future<Status> torch_keep_alive_future_ ABSL_GUARDED_BY(switch_mutex_);

  mutable Mutex torch_mutex_;
  CondVar torch_condition_;
  bool is_lit_ ABSL_GUARDED_BY(torch_mutex_) = false;  // and powered; whatever the framework was told
  uint32_t torch_strength_level_ ABSL_GUARDED_BY(torch_mutex_);
  std::shared_ptr<TofContext> lens_cover_ranging_context_ ABSL_GUARDED_BY(torch_mutex_);
  LensCoveredState lens_covered_state_ ABSL_GUARDED_BY(torch_mutex_) = LensCoveredState::kUnknown;
  std::deque<TorchHistoryEntry> torch_history_ ABSL_GUARDED_BY(torch_mutex_);
};

}  // namespace rezaz
