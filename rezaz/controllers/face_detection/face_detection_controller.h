// Finds faces for the face detection nodes of all cameras.
//
//   ASSIGN_OR_RETURN(auto context, controller->AcquireContext({.specification = ...}));  // for a session
//   ASSIGN_OR_RETURN(auto faces, context->Process({.frame_number = 7, .image = image}));
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "rezaz/api/algo/data_types/common.h"
#include "rezaz/api/camera/module_spec.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/controllers/power_throttle/power_throttle_controller.h"
#include "rezaz/core/data_types/face_detect_data_impl.h"

namespace rezaz {

// The camera that takes the pictures.
struct FaceDetectionSpecification {
  Size image_size;  // the active array
  CameraPosition position = CameraPosition::kRear;
  double focal_length = 0;         // mm
  SizeF sensor_size;               // mm
  bool fd_inference = false;       // the detector gets the image's file descriptor instead of its pixels
  uint32_t engine_cache_size = 0;  // elements that the detector caches
};

struct FaceDetectionContextOptions {
  FaceDetectionSpecification specification;
  bool state_tracking = false;  // the session may record the detector's states
  rezaz_api::Range<float> frame_rate;
};

struct FaceDetectionContextInput {
  int64_t frame_number = 0;
  std::shared_ptr<Image> image;  // done; semi-planar, of the size that the controller expects
  std::vector<float> ae_values;  // how the frame was exposed; may be empty
  std::shared_ptr<ShutterNotification> shutter_notification;
  ThrottleDecision throttle;  // a frame-rate limit holds for the detector
  std::shared_ptr<const CameraMetadata> request_metadata;

  // These decide when the detector's states are recorded.
  std::optional<bool> is_video_request;
  bool force_state_tracking = false;
  std::optional<uint8_t> af_state;  // ANDROID_CONTROL_AF_STATE
};

// Used by one thread at a time. Its end waits for a detection that is still running.
class FaceDetectionContext {
 public:
  virtual ~FaceDetectionContext() = default;

  // In pixels of the image. The latest earlier result, marked as reused, when this image's takes too long.
  virtual StatusOr<std::shared_ptr<const FaceDetections>> Process(const FaceDetectionContextInput& input) = 0;
  virtual void ReportDetectorStatistics() = 0;
};

// One per device. Thread-safe.
class FaceDetectionController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kFaceDetection;

  virtual StatusOr<std::unique_ptr<FaceDetectionContext>> AcquireContext(
      const FaceDetectionContextOptions& options) = 0;

  // How large the images should be, for pictures of that size, and for the detector that reads file descriptors.
  virtual Size GetExpectedScaledImageSize(Size picture) const = 0;
  virtual Size GetFdInferenceScaledImageSize() const = 0;
};

}  // namespace rezaz
