// Turns what happens in a session into hints for the platform's power service.
#pragma once

#include <cstdint>
#include <memory>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/time/time.h"
#include "rezaz/controllers/powerhal/camera_powerhal.h"
#include "rezaz/controllers/powerhal/power_hal_session_config.h"

namespace rezaz {

enum class BoostMode : uint32_t { kLaunch = 2 };

// Thread-safe.
class PowerHalController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kPowerHal;

  // The life of a session, in this order.
  virtual void OnCameraOpen(bool no_relaunch_boost) = 0;
  virtual void IncrementActiveSessions() = 0;
  virtual void OnConfigureStreams(const PowerHalSessionConfig& config) = 0;
  virtual void UnsetPowerStreamingMode() = 0;
  virtual void DecrementActiveSessions() = 0;
  virtual void OnSessionClose() = 0;  // ends the boosts that are still on

  virtual void SetBoost(BoostMode mode, Duration duration) = 0;
  virtual void SetFixedFpsCondition(bool fixed_frame_rate) = 0;
  virtual std::shared_ptr<CameraPowerHal> GetPowerHal() const = 0;
};

}  // namespace rezaz
