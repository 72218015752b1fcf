// Chooses the region that the tele camera's tracker follows while it zooms. The ROI configuration node holds a context
// for its camera and asks it for each frame.
#pragma once

#include <cstdint>
#include <memory>

#include "rezaz/api/algo/data_types/face_detect_data.h"
#include "rezaz/api/algo/data_types/roi_tracking_types.h"
#include "rezaz/api/algo/data_types/saliency_data.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/fenced_optional.h"

namespace rezaz {

struct AiZoomContextConfig {
  CameraId camera;
  Size active_array_size;
};

struct AiZoomInput {
  uint32_t request_id = 0;
  int64_t frame_number = 0;  // for the log
  std::shared_ptr<const CameraMetadata> request_metadata;
  // Each may be null.
  std::shared_ptr<const rezaz_api::FaceDetectData> faces = nullptr;
  std::shared_ptr<const SaliencyData> saliency = nullptr;
  std::shared_ptr<const FencedPayload<RoiTrackingOutputs>> roi_tracking_outputs = nullptr;  // the latest; done
};

class AiZoomContext {
 public:
  virtual ~AiZoomContext() = default;

  // Replaces `output` when the tracker has something to do, and leaves it as it is otherwise, and after an error.
  virtual Status ProcessFrame(const AiZoomInput& input, std::shared_ptr<RoiTrackingConfig>& output) = 0;
};

// Thread-safe, as are contexts among each other.
class AiZoomController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kAiZoom;

  virtual StatusOr<std::unique_ptr<AiZoomContext>> CreateContext(const AiZoomContextConfig& config) = 0;
};

}  // namespace rezaz
