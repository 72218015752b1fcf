#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "platform/algorithms/z3a/z3a_coordinator.h"
#include "rezaz/api/controllers/capture_session_observer.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/controllers/controller_requirements.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

// The white balance of one camera in one session.
class AutoWhiteBalanceContext {
 public:
  virtual ~AutoWhiteBalanceContext() = default;

  // Called after each Process() with what it returned.
  virtual Status ParseInputs(const std::vector<AwbControllerResult>& results) { return OkStatus(); }
  virtual StatusOr<std::vector<AwbControllerResult>> Process(const AwbControllerInput& input, ResultMetadata metadata,
                                                             const NodePerformanceAnalyzer& performance) = 0;
  virtual Status Flush() = 0;
};

// Gives the white-balance capabilities of each camera and makes the contexts for its sessions.
class AutoWhiteBalanceController : public Controller, public CaptureSessionObserver {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kAutoWhiteBalance;

  // What the camera publishes about the algorithm; it does not configure statistics.
  virtual AwbCharacteristics GetDefaultStatsConfig(const ModuleSpec& module) = 0;
  // How many frames of statistics one run sees.
  virtual StatsWindowParams GetAwbParams(const ModuleSpec& module, int32_t batch_size) = 0;
  virtual StatusOr<std::unique_ptr<AutoWhiteBalanceContext>> ConfigureForSession(
      const ControllerRequirements& requirements, const AwbRequirements& config) = 0;
  virtual const LedFlashWbCalibration& GetFlashCalibration() const = 0;  // may be empty

  // Hands over the factory calibration of all modules.
  virtual Status AwbAuxiliaryOperation(
      const std::map<ModuleSpec, std::vector<WhiteBalanceCalibration>>& calibration) = 0;
};

}  // namespace rezaz
