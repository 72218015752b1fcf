#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "rezaz/api/controllers/auto_white_balance_controller.h"

namespace rezaz {

// White balance without the 3A library, for "vendor.camera.debug.force_simple_awb": grey-world gains from each frame's
// own statistics, and a fixed colour correction.
class SimpleAutoWhiteBalanceController : public AutoWhiteBalanceController {
 public:
  std::string GetName() const override { return "SimpleAutoWhiteBalanceController"; }
  AwbCharacteristics GetDefaultStatsConfig(const ModuleSpec& module) override;
  StatsWindowParams GetAwbParams(const ModuleSpec& module, int32_t batch_size) override { return {}; }

  // Needs a sensor mode.
  StatusOr<std::unique_ptr<AutoWhiteBalanceContext>> ConfigureForSession(const ControllerRequirements& requirements,
                                                                         const AwbRequirements& config_data) override;
  void NotifyCaptureSessionOpen(const CameraId& camera, uint64_t device_state) override {}
  void NotifyCaptureSessionClose(const CameraId& camera) override {}
  const LedFlashWbCalibration& GetFlashCalibration() const override;
  Status AwbAuxiliaryOperation(const std::map<ModuleSpec, std::vector<WhiteBalanceCalibration>>& calibration) override {
    return OkStatus();
  }
};

// The gains that raise the mean of each channel to that of the strongest; red and green by at most 1.5.
WhiteBalanceConfig AnalyzeGridStatsGrayWorld(const ParsedAwbSimpleStatistics::Grid& grid, uint32_t num_regions);

}  // namespace rezaz
