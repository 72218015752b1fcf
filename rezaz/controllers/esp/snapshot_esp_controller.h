// Enhances a still picture into up to four images of any size. All users share one context, for as long as one of them
// holds it.
#pragma once

#include <memory>
#include <span>
#include <string>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/controllers/esp/esp_node.h"

namespace rezaz {

// Thread-safe.
class SnapshotEspContext {
 public:
  // All images are YCBCR_420_888; an output may be the input. They are not signalled, and the caller logs a failure.
  Status Process(const EspInput& input, std::span<const std::shared_ptr<Image>> outputs);

 private:
  EspNode node_{MurNodeType::kSnapshotEspNode};
};

class SnapshotEspController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kSnapshotEsp;

  std::string GetName() const override { return "SnapshotEspController"; }

  std::shared_ptr<SnapshotEspContext> GetContext();

 private:
  Mutex mutex_;
  std::weak_ptr<SnapshotEspContext> context_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
