// The client of the power service's extension. Cameras share it, so nobody waits for a hint: the service gets them in
// their order, in the background. The client switches every hint off whenever it connects, since a process before it
// may have died with some on, and connects again with the first hint after a failure or the service's death.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/powerhal/boost_mode.h"
#include "rezaz/controllers/powerhal/camera_powerhal.h"
#include "rezaz/thread/peer.h"

namespace rezaz {

// Thread-safe. Failures are logged, not reported. Hints for a service that does not answer are dropped, except those
// that end others. The constructor waits for a service that is starting.
class CameraPowerHalImpl : public CameraPowerHal {
 public:
  CameraPowerHalImpl();
  ~CameraPowerHalImpl() override;

  // The name is one of kBoostNames. A negative duration cancels.
  void SetPowerBoost(std::string_view name, int32_t duration_ms) override;
  void CancelPowerBoost(std::string_view name) override;
  // Asks the service; true when it does not say.
  bool IsBoostSupported(std::string_view name);

  // Sets of StreamingModeBit. A set replaces the one before; an empty one changes nothing.
  void SetPowerStreamingMode(uint64_t modes);
  void UnsetPowerStreamingMode();
  uint64_t GetPowerStreamingMode() const { return streaming_modes_; }

  // Returns when the service has got all hints so far, or does not answer.
  void AwaitHints();

  void IncrementActiveSessions() { ++active_sessions_; }
  void DecrementActiveSessions() { --active_sessions_; }
  int32_t GetActiveSessions() const { return active_sessions_; }

 private:
  class Connection;

  void Send(std::function<void(Connection&)> hint, bool ends_others = false);

  std::atomic<int32_t> active_sessions_ = 0;
  Mutex modes_mutex_;                          // held to change them, so that the service gets the latest ones last
  std::atomic<uint64_t> streaming_modes_ = 0;  // that are asked for
  const std::shared_ptr<Connection> connection_;
  Peer process_{"power service"};
};

}  // namespace rezaz
