#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "rezaz/api/controllers/auto_scene_detection_controller.h"
#include "rezaz/controllers/external_3a/algorithm_instances.h"

namespace rezaz {

class Z3aParserController;

// Scene detection by the 3A library. Its contexts parse the statistics themselves, as often as the library's last
// result asked for, and must not outlive it.
class ExternalAutoSceneDetectionControllerProxy final : public AutoSceneDetectionController {
 public:
  // The library has no use for the device's `asd_option`.
  ExternalAutoSceneDetectionControllerProxy(std::shared_ptr<CoordinatorInterface> coordinator_interface,
                                            std::shared_ptr<Z3aParserController> parser_controller,
                                            const std::vector<uint32_t>& cameras, bool asd_option);

  std::string GetName() const override { return std::string(kExternal3aControllerName); }
  StatusOr<std::unique_ptr<AutoSceneDetectionContext>> ConfigureForSession(const ControllerRequirements& requirements,
                                                                           const AsdConfigData& config) override;
  bool AsdCapabilityQuery() const override;
  void NotifyCaptureSessionOpen(const CameraId& camera, uint64_t device_state) override;
  void NotifyCaptureSessionClose(const CameraId& camera) override;

 private:
  const std::shared_ptr<CoordinatorInterface> coordinator_interface_;
  AlgorithmInstances<AsdInterface> instances_;
  const std::shared_ptr<Z3aParserController> parser_controller_;
};

}  // namespace rezaz
