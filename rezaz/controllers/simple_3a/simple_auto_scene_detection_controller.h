/*
 * A caller gets a context from ConfigureForSession() and runs its frames through that. The
 * controller itself has no state, so it can ignore cameras opening and closing.
 */
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "rezaz/api/controllers/auto_scene_detection_controller.h"

namespace rezaz {

// For "vendor.camera.debug.force_simple_asd": detects nothing, so that the nodes run unchanged without the 3A library.
class SimpleAutoSceneDetectionController : public AutoSceneDetectionController {
 public:
  std::string GetName() const override { return "SimpleAutoSceneDetectionController"; }
  StatusOr<std::unique_ptr<AutoSceneDetectionContext>> ConfigureForSession(const ControllerRequirements& requirements,
                                                                           const AsdConfigData& config) override;
  // Yes, although the contexts return only default results; the answer says nothing about what a
  // session will detect.
  bool AsdCapabilityQuery() const override { return true; }
  void NotifyCaptureSessionOpen(const CameraId& camera, uint64_t device_state) override {}
  void NotifyCaptureSessionClose(const CameraId& camera) override {}
};

}  // namespace rezaz
