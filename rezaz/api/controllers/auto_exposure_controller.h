#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "platform/algorithms/z3a/z3a_coordinator.h"
#include "rezaz/api/controllers/capture_session_observer.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/controllers/controller_requirements.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

class TuningController;

// The exposure of one camera in one session.
class AutoExposureContext {
 public:
  virtual ~AutoExposureContext() = default;

  // Called after each Process() with what it returned.
  virtual Status ParseInputs(const std::vector<AeControllerResult>& results) { return OkStatus(); }

  // One result per frame of the batch.
  virtual StatusOr<std::vector<AeControllerResult>> Process(const AeControllerInput& input, ResultMetadata metadata,
                                                            const NodePerformanceAnalyzer& performance) = 0;
  virtual StatusOr<std::vector<ZovaAeOutput>> ProcessMl(const AeMlInput& input,
                                                        const NodePerformanceAnalyzer& performance) = 0;
  virtual Status Flush() = 0;
};

// Gives the exposure capabilities of each camera and makes the contexts that meter its sessions.
class AutoExposureController : public Controller, public CaptureSessionObserver {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kAutoExposure;

  virtual void SetTuningController(std::shared_ptr<TuningController> tuning_controller) = 0;
  // What the camera publishes about the algorithm; it does not configure statistics.
  virtual AeCharacteristics GetDefaultStatsConfig(const ModuleSpec& module) = 0;
  // How many frames of statistics one run sees.
  virtual StatsWindowParams GetAeParams(const ModuleSpec& module, int32_t batch_size) = 0;
  virtual StatusOr<std::unique_ptr<AutoExposureContext>> ConfigureForSession(const ControllerRequirements& requirements,
                                                                             const AeRequirements& config) = 0;
  virtual MulticamVotes GetAeAuxiliaryConfig(uint32_t logical_camera_id) = 0;
  virtual bool AeCapabilityQuery1() const = 0;  // fires the flash
  virtual bool AeCapabilityQuery2() const = 0;  // has telemetry
  // Makes a telemeter.
  virtual StatusOr<std::unique_ptr<AlgorithmTelemeter>> QueryAeInstance(const ControllerRequirements& requirements) {
    return UnimplementedError("Unsupported");
  }
};

}  // namespace rezaz
