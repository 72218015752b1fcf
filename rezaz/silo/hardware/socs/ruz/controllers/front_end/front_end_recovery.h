// Brings the front end back when one of its drivers reports a hang: on a thread of its own it pauses all sensors,
// resets and configures the four blocks, and resumes the sensors. Frames that were under way are lost.
#pragma once

#include <atomic>
#include <cstdint>
#include <span>
#include <thread>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/front_end/front_end_role.h"
#include "rezaz/qmis/dpm/dpm_bandwidth_controller_v1.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/front_end/front_end_arbiter.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/front_end/front_end_drivers.h"

namespace rezaz {

// Thread-safe. A recovery that fails ends the process, as do too many in a row that do not help.
class FrontEndRecovery {
 public:
  // The arbiter's units are CameraHardware. `notify_sensors` may be empty.
  FrontEndRecovery(const FrontEndDrivers& drivers, FrontEndArbiter& arbiter, SensorNotificationFunc notify_sensors,
                   bool enabled);
  ~FrontEndRecovery();

  bool enabled() const { return enabled_; }

  // These two from a driver's event thread; they return at once. A miscount is mended also where recovery is switched
  // off: the pictures that come would all have their neighbours' settings. It is reported again until it is, since one
  // that begins while the sensors resume has to wait.
  void OnFrontEndHang();
  void OnMiscount();

  // Aborted while the blocks are being reset, and afterwards for a window whose frame count is from before.
  Status CheckWindow(const SensorTarget& target) const;

  // Whether a sensor waits for the first frame after a recovery to be programmed.
  bool IsWaitingForWarmUp() const;

  // When the last camera has gone.
  void ResetCounts();

 private:
  enum class State { kIdle, kResetting, kResuming };

  bool Start();  // false: one is under way
  void Run();
  void LetStartingCamerasStart();
  bool FlushCameras(std::span<FrontEndUnit* const> active);
  void ResetBlocks(std::span<FrontEndUnit* const> active);

  const FrontEndDrivers& drivers_;
  FrontEndArbiter& arbiter_;
  const SensorNotificationFunc notify_sensors_;
  const bool enabled_;
  const std::shared_ptr<PerCameraBarrierImpl> recovery_barrier_ = std::make_shared<PerCameraBarrierImpl>();

  std::atomic<State> recovery_state_ = State::kIdle;
  std::atomic<int64_t> pause_time_ns_ = 0;  // boot clock; 0: there was no recovery yet
  std::atomic<int> recovery_count_ = 0;     // since the last that helped
  std::atomic<int> total_recovery_count_ = 0;

  Mutex mutex_;  // never taken by the thread
  std::thread recovery_thread_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
