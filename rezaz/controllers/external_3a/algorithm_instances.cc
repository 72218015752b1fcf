/*
 * Helpers for binding a session to a physical camera and for timing a step.
 */
#include "rezaz/controllers/external_3a/algorithm_instances.h"

namespace rezaz {

StatusOr<uint32_t> GetSessionCamera(std::string_view proxy, const ControllerRequirements& requirements,
                                    std::optional<uint32_t> configured_camera) {
  const auto refuse = [&](std::string_view reason) -> Status {
    return InvalidArgumentErrorBuilder() << proxy << " [" << kExternal3aControllerName << "]" << reason;
  };
  if (!requirements.camera_id) return refuse(": Invalid requirements: missing CameraId");
  const uint32_t camera_id = requirements.camera_id->GetVorivuCameraHalIdDeprecated();
  // Without a configured camera any camera passes; with 2 configured, requirements that name 3 are
  // refused.
  if (configured_camera && configured_camera != camera_id)
    return refuse(": Physical camera ID does not match context: Unable to complete ConfigureForSession");
  return camera_id;
}

// The step ends when the returned timer is destroyed, so callers must keep it in a named variable;
// a discarded one would measure next to nothing.
NodePerformanceAnalyzer::ScopedTimer TimeStep(const NodePerformanceAnalyzer& performance, int64_t frame_number,
                                              std::string label) {
  constexpr Duration kNeverLog = Nanoseconds(-1);
  return {performance.analyzer(), performance.key(), frame_number, std::move(label), kNeverLog};
}

}  // namespace rezaz
