// Turns what happens in a session into hints for the platform's power service.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/time/time.h"
#include "rezaz/controllers/powerhal/boost_mode.h"
#include "rezaz/controllers/powerhal/camera_powerhal.h"
#include "rezaz/controllers/powerhal/power_hal_session_config.h"
#include "rezaz/core/data_types/app_config_hints.h"

namespace rezaz {

class CameraId;
class CameraMetadata;

// The pointers are only looked at during the call, and may be null.
struct PowerHalRequestInfo {
  const CameraMetadata* request_metadata = nullptr;
  uint32_t thermal_status = 0;  // the thermal service's severity: 0 none to 6 shutdown
  int64_t frame_number = 0;
  int32_t active_camera_count = 1;
  const CameraId* camera_id = nullptr;
  bool uclamp_candidate = false;
};

// Thread-safe.
// Nothing in this program calls GetFixedFpsCondition, CancelBoost or IsBoostActive.
class PowerHalController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kPowerHal;

  // The life of a session, in this order.
  virtual void OnCameraOpen(bool no_relaunch_boost) = 0;
  virtual void IncrementActiveSessions() = 0;
  virtual void OnConfigureStreams(const PowerHalSessionConfig& config) = 0;
  virtual void OnRequest(const PowerHalRequestInfo& info) = 0;
  virtual void UnsetPowerStreamingMode() = 0;
  virtual void DecrementActiveSessions() = 0;
  virtual void OnSessionClose() = 0;  // ends the boosts that are still on

  // What the following requests are judged by. `update` runs under the controller's lock.
  virtual void UpdateSessionConfig(const std::function<PowerHalSessionConfig(PowerHalSessionConfig)>& update) = 0;
  virtual void SetExternalAppHints(AppConfigHintMap hints) = 0;
  virtual void SetFixedFpsCondition(bool fixed_frame_rate) = 0;
  virtual bool GetFixedFpsCondition() const = 0;

  virtual void SetBoost(BoostMode mode, Duration duration) = 0;  // an infinite one lasts until it is cancelled
  virtual void CancelBoost(BoostMode mode) = 0;
  virtual bool IsBoostSupported(BoostMode mode) const = 0;
  virtual bool IsBoostActive(BoostMode mode) const = 0;

  virtual void SetPowerStreamingMode(uint64_t modes) = 0;  // of StreamingModeBit
  virtual uint64_t GetPowerStreamingMode() const = 0;
  virtual int32_t GetActiveSessions() const = 0;
  virtual std::shared_ptr<CameraPowerHal> GetPowerHal() const = 0;
};

}  // namespace rezaz
