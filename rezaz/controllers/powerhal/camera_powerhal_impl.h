// The client of the power service's extension. It switches every hint off whenever it connects, since a process before
// it may have died with some on, and connects again with the first call after a failure or the service's death.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "platform/android/services/power.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/powerhal/boost_mode.h"
#include "rezaz/controllers/powerhal/camera_powerhal.h"
#include "rezaz/thread/peer.h"

namespace rezaz {

// Thread-safe. Failures are logged, not reported, and a service that does not answer has failed. The constructor waits
// for a service that is starting.
class CameraPowerHalImpl : public CameraPowerHal {
 public:
  CameraPowerHalImpl();
  ~CameraPowerHalImpl() override;

  // The name is one of kBoostNames. A negative duration cancels.
  void SetPowerBoost(std::string_view name, int32_t duration_ms) override;
  void CancelPowerBoost(std::string_view name) override;
  bool IsBoostSupported(std::string_view name);  // true when the service does not say

  // Sets of StreamingModeBit. A set replaces the one before; an empty one changes nothing.
  void SetPowerStreamingMode(uint64_t modes);
  void UnsetPowerStreamingMode();
  uint64_t GetPowerStreamingMode();

  void IncrementActiveSessions() { ++active_sessions_; }
  void DecrementActiveSessions() { --active_sessions_; }
  int32_t GetActiveSessions() const { return active_sessions_; }

 private:
  using IPowerExt = aidl::vorivu::hardware::power::extension::orlex::IPowerExt;

  static void OnServiceDied(void* self);

  bool EnsureConnected() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  bool Connect(Duration limit = Peer::kLimit) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  bool CleanUpHints() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void Disconnect() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  // False when the call fails. One that ends a hint is made in any case, be it late, since others may have no end.
  bool Call(std::function<ndk::ScopedAStatus(IPowerExt&)> call, bool ends_hint = false)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  bool SetBoost(std::string_view name, int32_t duration_ms) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  bool SetMode(const std::string& name, bool on) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  bool UnsetModes() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  std::atomic<int32_t> active_sessions_ = 0;

  Peer process_{"power service"};
  Mutex mutex_;
  std::shared_ptr<IPowerExt> extension_ ABSL_GUARDED_BY(mutex_);
  uint64_t streaming_modes_ ABSL_GUARDED_BY(mutex_) = 0;
  bool video_call_supported_ ABSL_GUARDED_BY(mutex_) = false;

  // The last member: its end waits for a death notice that is being delivered.
  const ndk::ScopedAIBinder_DeathRecipient death_recipient_{AIBinder_DeathRecipient_new(OnServiceDied)};
};

}  // namespace rezaz
