#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "rezaz/api/calibration_data/led_flash_wb_calibration.h"
#include "rezaz/api/controllers/auto_white_balance_controller.h"
#include "rezaz/controllers/external_3a/algorithm_instances.h"

namespace rezaz {

class Z3aParserController;

// White balance by the 3A library. It also reads the flash's calibration, once, and keeps an empty table when there is
// none. Its contexts must not outlive it.
class ExternalAutoWhiteBalanceControllerProxy final : public AutoWhiteBalanceController {
 public:
  // The node that collects the statistics parses them, so the parser controller is not kept.
  ExternalAutoWhiteBalanceControllerProxy(std::shared_ptr<CoordinatorInterface> coordinator_interface,
                                          std::shared_ptr<Z3aParserController> parser_controller,
                                          const std::vector<uint32_t>& cameras);

  std::string GetName() const override { return std::string(kExternal3aControllerName); }
  AwbCharacteristics GetDefaultStatsConfig(const ModuleSpec& module) override;
  StatsWindowParams GetAwbParams(const ModuleSpec& module, int32_t batch_size) override;
  StatusOr<std::unique_ptr<AutoWhiteBalanceContext>> ConfigureForSession(const ControllerRequirements& requirements,
                                                                         const AwbRequirements& config) override;
  void NotifyCaptureSessionOpen(const CameraId& camera, uint64_t device_state) override;
  void NotifyCaptureSessionClose(const CameraId& camera) override;
  const LedFlashWbCalibration& GetFlashCalibration() const override { return flash_calibration_; }
  Status AwbAuxiliaryOperation(const std::map<ModuleSpec, std::vector<WhiteBalanceCalibration>>& calibration) override;

 private:
  const std::shared_ptr<CoordinatorInterface> coordinator_interface_;
  AlgorithmInstances<AwbInterface> instances_;
  LedFlashWbCalibration flash_calibration_;
};

}  // namespace rezaz
