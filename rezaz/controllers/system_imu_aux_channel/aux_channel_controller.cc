/*
 * Hands each caller a context of its own whose role is fixed as master and which can always
 * resign. The callback passed in is dropped without being called.
 */
#include "rezaz/controllers/system_imu_aux_channel/aux_channel_controller.h"

namespace rezaz {
namespace {

class DedicatedContext : public SystemImuContext {
 public:
  SystemImuRole GetRole() const override { return SystemImuRole::kMaster; }
  bool HasMonitors() const override { return false; }
  bool Resign() override { return true; }
};

}  // namespace

StatusOr<std::shared_ptr<SystemImuContext>> DedicatedAuxChannelController::AcquireContext(std::function<void()>) {
  return std::shared_ptr<SystemImuContext>(std::make_shared<DedicatedContext>());
}

}  // namespace rezaz
