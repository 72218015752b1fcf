// Knows how hot the phone's skin is, so that every capture request can carry it. It listens to the thermal service,
// asks it in the background when the last word is old, and reconnects when the service dies. Thread-safe.
#pragma once

#include <atomic>
#include <memory>

#include "platform/android/services/thermal.h"
#include "rezaz/core/data_types/hwl_types.h"
#include "rezaz/thread/peer.h"

namespace rezaz {

// Its calls of the service keep it alive.
class CameraThermalManager : public std::enable_shared_from_this<CameraThermalManager> {
 public:
  // The process's manager.
  static CameraThermalManager& GetInstance();

  // Begins to connect.
  static std::shared_ptr<CameraThermalManager> Create();
  ~CameraThermalManager();

  // Returns when the state is known, or the service does not answer.
  void AwaitService();

  // Never waits. Without a service: no throttling, at the epoch.
  ThermalThrottlingState GetCurrentThrottlingState();

 private:
  class ThermalChangedCallback;
  using IThermal = aidl::android::hardware::thermal::IThermal;

  CameraThermalManager();

  static void OnThermalServiceDied(void* manager);
  // Nobody waits for the step.
  void Run(void (CameraThermalManager::*step)());
  void Connect();
  void UpdateCurrentSeverity();

  Peer process_{"thermal service"};
  // Holds the state, so that a notification that outlives the manager harms nothing.
  const std::shared_ptr<ThermalChangedCallback> thermal_callback_;
  std::shared_ptr<IThermal> thermal_;  // only for the calls, one of which is made at a time
  std::atomic<bool> is_updating_ = false;
  const ndk::ScopedAIBinder_DeathRecipient death_recipient_;
};

}  // namespace rezaz
