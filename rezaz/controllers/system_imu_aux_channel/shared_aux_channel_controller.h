// For stabilisers that share one auxiliary channel. Its first user is the master, and all who come while the master
// lives are monitors; when the last of them lets go, the master's callback runs on that thread, without a lock.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/system_imu_aux_channel/aux_channel_controller.h"

namespace rezaz {

// Thread-safe. Releasing a master that has monitors is fatal.
class SharedAuxChannelController : public AuxChannelController {
 public:
  std::string GetName() const override { return "SharedAuxChannelController"; }
  StatusOr<std::shared_ptr<SystemImuContext>> AcquireContext(std::function<void()> on_last_monitor_gone) override;

 private:
  class Group;
  class Context;

  Mutex mutex_;  // taken before a group's
  std::weak_ptr<Group> group_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
