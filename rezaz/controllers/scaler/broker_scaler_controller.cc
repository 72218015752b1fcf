#include "rezaz/controllers/scaler/broker_scaler_controller.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {

BrokerScalerController::BrokerScalerController(std::vector<std::shared_ptr<ScalerController>> controllers) {
  for (std::shared_ptr<ScalerController>& controller : controllers) {
    const std::vector<ScalerSpec> sub_specs = controller->GetScalerSpecs();
    CHECK_EQ(sub_specs.size(), 1u)
        << "BrokerScalerController doesn't support scaler controllers with multiple ScalerSpecs.";
    specs_.push_back(sub_specs.front());
    entries_.push_back({.controller = std::move(controller), .output_count = sub_specs.front().output_count});
  }
}

StatusOr<std::shared_ptr<ScalerContext>> BrokerScalerController::AcquireContext(const ScalerRequirement& requirement) {
  const bool synchronised =
      !requirement.input_connections.empty() && requirement.input_connections.front().hw_dma_sync_enabled;
  const MutexLock lock(mutex_);
  std::ranges::stable_sort(entries_, {}, [synchronised](const Entry& entry) {
    return std::pair(synchronised ? 0 : entry.active_contexts, entry.output_count);
  });
  for (Entry& entry : entries_) {
    StatusOr<std::shared_ptr<ScalerContext>> context = entry.controller->AcquireContext(requirement);
    if (!context.ok()) {
      LOG(INFO) << "Note: failed to acquire context for "
                << CameraIdToString(requirement.camera_id.value_or(CameraId())) << " from "
                << entry.controller->GetName() << " because " << context.status();
      continue;
    }
    ++entry.active_contexts;
    ScalerContext* const handed_out = context->get();
    return std::shared_ptr<ScalerContext>(
        handed_out, [this, owner = *std::move(context), controller = entry.controller.get()](ScalerContext*) mutable {
          owner.reset();
          OnContextReleased(controller);
        });
  }
  return ResourceExhaustedErrorBuilder() << "Unable to acquire processing context from any of the " << entries_.size()
                                         << " scaler controllers.";
}

void BrokerScalerController::OnContextReleased(const ScalerController* controller) {
  const MutexLock lock(mutex_);
  --std::ranges::find(entries_, controller, [](const Entry& entry) { return entry.controller.get(); })->active_contexts;
}

}  // namespace rezaz
