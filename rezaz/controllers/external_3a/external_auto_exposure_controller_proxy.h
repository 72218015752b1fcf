#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "rezaz/api/controllers/auto_exposure_controller.h"
#include "rezaz/controllers/external_3a/algorithm_instances.h"

namespace rezaz {

class Z3aParserController;

// Auto-exposure by the 3A library. Its contexts add the frame's noise profile from tuning to what the library gets,
// and must not outlive it.
class ExternalAutoExposureControllerProxy final : public AutoExposureController {
 public:
  // The node that collects the statistics parses them, so the parser controller is not kept.
  ExternalAutoExposureControllerProxy(std::shared_ptr<CoordinatorInterface> coordinator_interface,
                                      std::shared_ptr<Z3aParserController> parser_controller,
                                      const std::vector<uint32_t>& cameras);

  std::string GetName() const override { return std::string(kExternal3aControllerName); }

  // For device set-up: it takes no lock, and reaches only the contexts made afterwards.
  void SetTuningController(std::shared_ptr<TuningController> tuning_controller) override;
  AeCharacteristics GetDefaultStatsConfig(const ModuleSpec& module) override;
  StatsWindowParams GetAeParams(const ModuleSpec& module, int32_t batch_size) override;
  StatusOr<std::unique_ptr<AutoExposureContext>> ConfigureForSession(const ControllerRequirements& requirements,
                                                                     const AeRequirements& config) override;
  MulticamVotes GetAeAuxiliaryConfig(uint32_t logical_camera_id) override;
  void NotifyCaptureSessionOpen(const CameraId& camera, uint64_t device_state) override;
  void NotifyCaptureSessionClose(const CameraId& camera) override;
  bool AeCapabilityQuery1() const override { return true; }
  bool AeCapabilityQuery2() const override { return true; }
  StatusOr<std::unique_ptr<AlgorithmTelemeter>> QueryAeInstance(const ControllerRequirements& requirements) override;

 private:
  const std::shared_ptr<CoordinatorInterface> coordinator_interface_;
  AlgorithmInstances<AeInterface> instances_;
  std::shared_ptr<TuningController> tuning_controller_;  // may be null
};

}  // namespace rezaz
