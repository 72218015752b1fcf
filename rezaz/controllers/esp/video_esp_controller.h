// Enhances video frames in place. All nodes of one camera share a context, for as long as one of them holds it.
#pragma once

#include <memory>
#include <string>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/controllers/esp/esp_node.h"

namespace rezaz {

// Thread-safe.
class VideoEspContext {
 public:
  // The caller logs a failure.
  Status Process(const EspInput& input);

 private:
  EspNode node_{MurNodeType::kVideoEspNode};
};

class VideoEspController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kVideoEsp;

  VideoEspController() { EspNode::InitializeType(MurNodeType::kVideoEspNode); }

  std::string GetName() const override { return "VideoEspController"; }

  // InvalidArgument for a size that the library has no model for.
  StatusOr<std::shared_ptr<VideoEspContext>> GetContext(Size stream_size, const CameraId& camera);

 private:
  Mutex mutex_;
  absl::flat_hash_map<CameraId, std::weak_ptr<VideoEspContext>> contexts_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
