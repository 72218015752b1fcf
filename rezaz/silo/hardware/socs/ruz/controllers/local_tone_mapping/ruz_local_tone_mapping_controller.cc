/*
 * Prepares the library's node type when the controller is built, and afterwards makes the contexts
 * that process the frames. The static set-up comes first because a context drives a node of that
 * same type. The tuning and the debug interception are shared by all contexts made here.
 */
#include "rezaz/silo/hardware/socs/ruz/controllers/local_tone_mapping/ruz_local_tone_mapping_controller.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/murlane/mur_node_wrapper.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/local_tone_mapping/ruz_local_tone_mapping_context.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/local_tone_mapping/tone_mapping_images.h"
#include "rezaz/utils/node_bypass_settings.h"

namespace rezaz {

RuzLocalToneMappingController::RuzLocalToneMappingController(
    std::shared_ptr<TuningController> tuning_controller,
    std::shared_ptr<MotionSensorController> motion_sensor_controller,
    std::shared_ptr<DebugInterceptController> debug_intercept_controller)
    : tuning_controller_(std::move(tuning_controller)),
      motion_sensor_controller_(std::move(motion_sensor_controller)),
      debug_intercept_controller_(std::move(debug_intercept_controller)) {
  constexpr MurNodeType kNodeType = MurNodeType::kLocalToneMappingNode;
  if (GetNodeBypassSettings().bypass_ltm) return;
  // Both calls concern the node type and not a single node, so they run here and not for each
  // context.
  CHECK_EQ(MurNodeWrapper::UpdateStaticSystemProperties(kNodeType), OkStatus());
  CHECK_EQ(MurNodeWrapper::InitStatic(kNodeType), OkStatus());
}

Size RuzLocalToneMappingController::GetScaledImageSize() const { return kToneMappingImageSize; }

StatusOr<std::shared_ptr<LocalToneMappingContext>> RuzLocalToneMappingController::CreateContext() {
  StatusOr<std::shared_ptr<GyroContext>> gyro = motion_sensor_controller_->GetGyroContext();
  // A gyroscope that cannot be had is logged but is no error: value_or turns it into null, which
  // Make accepts.
  if (!gyro.ok()) LOG(ERROR) << GetName() << " failed to get gyro context, " << gyro.status();
  return RuzLocalToneMappingContext::Make(tuning_controller_, gyro.value_or(nullptr), debug_intercept_controller_);
}

}  // namespace rezaz
