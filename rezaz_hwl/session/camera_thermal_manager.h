// Knows how hot the phone's skin is, so that every capture request can carry it. It listens to the thermal service,
// asks it on a thread of its own when the last word is old, and reconnects when the service dies. Thread-safe.
#pragma once

#include <memory>
#include <thread>

#include "platform/android/services/thermal.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/core/data_types/hwl_types.h"

namespace rezaz {

class CameraThermalManager {
 public:
  // The process's manager. The first call may block until the service is up.
  static CameraThermalManager& GetInstance();

  CameraThermalManager();
  ~CameraThermalManager();

  // Never calls the service. Without one: no throttling, at the epoch.
  ThermalThrottlingState GetCurrentThrottlingState();

 private:
  class ThermalChangedCallback;
  using IThermal = aidl::android::hardware::thermal::IThermal;

  static void OnThermalServiceDied(void* manager);
  void Connect();
  std::shared_ptr<IThermal> GetService();
  void UpdateCurrentSeverity();
  void RunMonitor();

  // Holds the state, so that a notification that outlives the manager harms nothing.
  const std::shared_ptr<ThermalChangedCallback> thermal_callback_;
  ndk::ScopedAIBinder_DeathRecipient death_recipient_;
  AIBinder_DeathRecipient* const death_link_ = death_recipient_.get();  // for a reconnection during destruction

  Mutex mutex_;
  std::shared_ptr<IThermal> thermal_ ABSL_GUARDED_BY(mutex_);
  CondVar thread_condition_;
  bool refresh_requested_ ABSL_GUARDED_BY(mutex_) = false;
  bool stop_requested_ ABSL_GUARDED_BY(mutex_) = false;
  std::thread monitor_thread_;
};

}  // namespace rezaz
