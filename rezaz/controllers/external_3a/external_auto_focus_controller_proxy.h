#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include <absl/container/flat_hash_map.h>

#include "rezaz/api/controllers/auto_focus_controller.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/external_3a/algorithm_instances.h"

namespace rezaz {

class Multicam3aController;
class Z3aParserController;

// Auto-focus by the 3A library. It remembers where each lens stood, so that the next session starts from there. Its
// contexts must not outlive it.
class ExternalAutoFocusControllerProxy final : public AutoFocusController {
 public:
  // Without a multi-camera controller each camera focuses on its own.
  ExternalAutoFocusControllerProxy(std::shared_ptr<CoordinatorInterface> coordinator_interface,
                                   std::shared_ptr<Z3aParserController> parser_controller,
                                   std::shared_ptr<Multicam3aController> multicam_controller,
                                   const std::vector<uint32_t>& cameras);

  std::string GetName() const override { return std::string(kExternal3aControllerName); }
  AfCharacteristics GetDefaultStatsConfig(const ModuleSpec& module) override;
  StatsWindowParams GetAfParams(const ModuleSpec& module, int32_t batch_size) override;
  StatusOr<std::unique_ptr<AutoFocusContext>> ConfigureForSession(const ControllerRequirements& requirements,
                                                                  const AfConfigData& config) override;
  void NotifyCaptureSessionOpen(const CameraId& camera, uint64_t device_state) override;
  void NotifyCaptureSessionClose(const CameraId& camera) override;
  std::unique_ptr<CdafStatsConfigV1> GetDefaultCdafStatsConfig() override;
  std::unique_ptr<rezaz_api::PdafStatsConfig> GetDefaultPdafConfig(Size image_size) override;
  std::unique_ptr<rezaz_api::PdafStatsConfig> GetDefaultPdafWindowConfig() override;
  int32_t GetMaxMotionSensorWindowSize() const override;
  bool AfCapabilityQuery() const override { return true; }
  StatusOr<std::unique_ptr<AlgorithmTelemeter>> QueryAfInstance(const ControllerRequirements& requirements) override;

 private:
  friend class ExternalAutoFocusContext;

  AfSessionInfo GetSessionInfo(uint32_t camera_id);

  // The session state is replaced, even by null; the lens position only by a value.
  void StoreSessionInfo(uint32_t camera_id, AfSessionInfo info);

  const std::shared_ptr<CoordinatorInterface> coordinator_interface_;
  const std::shared_ptr<Z3aParserController> parser_controller_;
  const std::shared_ptr<Multicam3aController> multicam_controller_;  // may be null
  AlgorithmInstances<AfInterface> instances_;
  const bool parse_af_arguments_;
  const bool parse_af_output_arguments_;

  Mutex session_info_mutex_;
  std::shared_ptr<AfSessionState> session_state_ ABSL_GUARDED_BY(session_info_mutex_);  // shared by all cameras
  absl::flat_hash_map<uint32_t, float> last_lens_positions_ ABSL_GUARDED_BY(session_info_mutex_);
};

}  // namespace rezaz
