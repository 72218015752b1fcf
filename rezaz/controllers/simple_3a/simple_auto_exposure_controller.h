#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "rezaz/api/controllers/auto_exposure_controller.h"

namespace rezaz {

// Exposure without the 3A library, for "vendor.camera.debug.force_simple_ae": at a fixed gain the exposure time follows
// the statistics by at most a quarter stop a frame, from 1 to 30 ms. The request's controls are not looked at.
class SimpleAutoExposureController : public AutoExposureController {
 public:
  std::string GetName() const override { return "SimpleAutoExposureController"; }
  void SetTuningController(std::shared_ptr<TuningController> tuning_controller) override {}
  AeCharacteristics GetDefaultStatsConfig(const ModuleSpec& module) override;
  StatsWindowParams GetAeParams(const ModuleSpec& module, int32_t batch_size) override { return {}; }

  // InvalidArgument without a sensor mode.
  StatusOr<std::unique_ptr<AutoExposureContext>> ConfigureForSession(const ControllerRequirements& requirements,
                                                                     const AeRequirements& config) override;
  MulticamVotes GetAeAuxiliaryConfig(uint32_t logical_camera_id) override { return {}; }
  void NotifyCaptureSessionOpen(const CameraId& camera, uint64_t device_state) override {}
  void NotifyCaptureSessionClose(const CameraId& camera) override {}
  bool AeCapabilityQuery1() const override { return false; }
  bool AeCapabilityQuery2() const override { return false; }
};

}  // namespace rezaz
