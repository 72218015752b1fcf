// The auxiliary channel of the system's motion sensor, over which the optical stabilisers get their gyroscope samples.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

enum class SystemImuRole : uint32_t { kMaster = 1, kMonitor = 2 };

// One user of the channel. A master keeps its power while it has monitors.
class SystemImuContext {
 public:
  virtual ~SystemImuContext() = default;
  virtual SystemImuRole GetRole() const = 0;
  virtual bool HasMonitors() const = 0;
  // Ends a mastership on which no monitor depends: whoever comes next is a master. False, and no change, when one does.
  virtual bool Resign() = 0;
  bool IsMaster() const { return GetRole() == SystemImuRole::kMaster; }
};

class AuxChannelController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kSystemImuAuxChannel;

  // `on_last_monitor_gone` is kept by the master of a shared channel only.
  virtual StatusOr<std::shared_ptr<SystemImuContext>> AcquireContext(std::function<void()> on_last_monitor_gone) = 0;
};

// Every user has a channel of its own, is its master and never has monitors.
class DedicatedAuxChannelController : public AuxChannelController {
 public:
  std::string GetName() const override { return "DedicatedAuxChannelController"; }
  StatusOr<std::shared_ptr<SystemImuContext>> AcquireContext(std::function<void()> on_last_monitor_gone) override;
};

}  // namespace rezaz
