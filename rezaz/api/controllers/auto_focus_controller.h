#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "platform/algorithms/z3a/z3a_coordinator.h"
#include "rezaz/api/controllers/capture_session_observer.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/controllers/controller_requirements.h"
#include "rezaz/api/motion/motion_samples.h"
#include "rezaz/api/statistics/pdaf_types.h"
#include "rezaz/api/statistics/stats_config.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/time/time.h"

namespace rezaz {

// The focus of one camera in one session.
class AutoFocusContext {
 public:
  virtual ~AutoFocusContext() = default;
  // The motion contexts may be null.
  virtual StatusOr<std::vector<AutoFocusResult>> Process(AfInput& input, ResultMetadata response_metadata,
                                                         GyroContext* gyro, GravityContext* gravity) = 0;
  virtual void GetFrameDuration(const AfInput& input, ResultMetadata response_metadata, int32_t batch_size,
                                Duration* duration) = 0;
  virtual void CollectInstanceOutputs(ResultMetadata debug_metadata) = 0;
  virtual Status Flush() = 0;
};

// Gives the focus capabilities of each camera and makes the contexts that focus its sessions.
class AutoFocusController : public Controller, public CaptureSessionObserver {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kAutoFocus;

  // What the camera publishes about the algorithm; it does not configure statistics.
  virtual AfCharacteristics GetDefaultStatsConfig(const ModuleSpec& module) = 0;
  // How many frames of statistics one run sees.
  virtual StatsWindowParams GetAfParams(const ModuleSpec& module, int32_t batch_size) = 0;
  virtual StatusOr<std::unique_ptr<AutoFocusContext>> ConfigureForSession(const ControllerRequirements& requirements,
                                                                          const AfConfigData& config) = 0;
  virtual std::unique_ptr<CdafStatsConfigV1> GetDefaultCdafStatsConfig() = 0;
  virtual std::unique_ptr<rezaz_api::PdafStatsConfig> GetDefaultPdafConfig(Size image_size) = 0;  // may be null
  virtual std::unique_ptr<rezaz_api::PdafStatsConfig> GetDefaultPdafWindowConfig() = 0;           // may be null
  virtual int32_t GetMaxMotionSensorWindowSize() const = 0;
  virtual bool AfCapabilityQuery() const = 0;  // has telemetry
  // Makes a telemeter.
  virtual StatusOr<std::unique_ptr<AlgorithmTelemeter>> QueryAfInstance(const ControllerRequirements& requirements) {
    return UnimplementedError("Unsupported");
  }
};

}  // namespace rezaz
