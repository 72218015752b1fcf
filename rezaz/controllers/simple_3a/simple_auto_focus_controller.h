#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "rezaz/api/algo/three_a/af_state_machine.h"
#include "rezaz/api/algo/three_a/thin_lens.h"
#include "rezaz/api/controllers/auto_focus_controller.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/simple_3a/simple_cdaf_algorithm.h"

namespace rezaz {

// Contrast autofocus without the 3A library, for "vendor.camera.debug.force_simple_af". All contexts share the
// controller's one focus state, which outlives their sessions; they must not outlive the controller.
class SimpleAutoFocusController : public AutoFocusController {
 public:
  SimpleAutoFocusController(std::unique_ptr<AfStateMachine> state_machine,
                            std::unique_ptr<SimpleCdafAlgorithm> cdaf_algorithm);

  std::string GetName() const override { return "SimpleAutoFocusController"; }
  AfCharacteristics GetDefaultStatsConfig(const ModuleSpec& module) override;
  StatsWindowParams GetAfParams(const ModuleSpec& module, int32_t batch_size) override { return {}; }
  StatusOr<std::unique_ptr<AutoFocusContext>> ConfigureForSession(const ControllerRequirements& requirements,
                                                                  const AfConfigData& config) override;
  void NotifyCaptureSessionOpen(const CameraId& camera, uint64_t device_state) override {}
  void NotifyCaptureSessionClose(const CameraId& camera) override {}
  std::unique_ptr<CdafStatsConfigV1> GetDefaultCdafStatsConfig() override;
  std::unique_ptr<rezaz_api::PdafStatsConfig> GetDefaultPdafConfig(Size image_size) override { return nullptr; }
  std::unique_ptr<rezaz_api::PdafStatsConfig> GetDefaultPdafWindowConfig() override { return nullptr; }
  int32_t GetMaxMotionSensorWindowSize() const override { return 20; }
  bool AfCapabilityQuery() const override { return false; }

 private:
  class SimpleAutoFocusContext;

  // What a flush forgets. A control that a request leaves out keeps its value, except the focus distance.
  struct FocusState {
    uint8_t control_mode = ANDROID_CONTROL_MODE_AUTO;
    uint8_t af_mode = ANDROID_CONTROL_AF_MODE_AUTO;
    uint8_t af_trigger = ANDROID_CONTROL_AF_TRIGGER_IDLE;
    std::optional<float> focus_distance;              // diopters
    ThinLens lens;                                    // the camera's, unless the request knows better
    float reported_position = kInfinityLensPosition;  // where the lens is
    float lens_position = kInfinityLensPosition;      // where it is to go
  };

  StatusOr<std::vector<AutoFocusResult>> Process(const AfInput& input, const ThinLens& lens,
                                                 ResultMetadata response_metadata);
  void Reset();
  void ReadRequest(const CameraMetadata& request) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status RunAutoFocus(const rezaz_api::CdafCommonStatistics& stats) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void WriteResponse(CameraMetadata& response) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  Mutex mutex_;  // the cameras of a logical camera focus on different threads
  const std::unique_ptr<AfStateMachine> state_machine_;
  const std::unique_ptr<SimpleCdafAlgorithm> cdaf_algorithm_;
  FocusState state_ ABSL_GUARDED_BY(mutex_);
  std::optional<float> lens_position_override_ ABSL_GUARDED_BY(mutex_);
  uint32_t frame_count_ ABSL_GUARDED_BY(mutex_) = 0;
  int32_t recent_focus_frames_ ABSL_GUARDED_BY(mutex_) = 0;  // for how many more frames the image counts as in focus
};

}  // namespace rezaz
