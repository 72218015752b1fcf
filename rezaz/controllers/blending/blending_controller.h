// Blends the pictures of a logical camera's cameras around a change of lens, in place. The products that have it bring
// their own; the blending node uses it.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

class Allocator;
class ImageProcessingCoordinator;

// What face rectification has to say about how a frame is to be blended, in a form that only the controller knows.
struct BlendingMetadata {
  std::vector<uint8_t> bytes;
};

struct BlendingRequirements {
  CameraId camera;
  Size stream_size;
  bool dual_stream_blending = false;  // the old lead camera streams on for a while after a change of lens
  std::shared_ptr<ImageProcessingCoordinator> image_processing;
  std::shared_ptr<Allocator> allocator;
};

struct BlendingInput {
  uint32_t request_id = 0;
  uint32_t camera_id = 0;
  int64_t frame_number = 0;
  std::shared_ptr<const CameraMetadata> request_metadata;
  std::shared_ptr<Image> image;                      // is changed; null when the camera has none for the request
  std::shared_ptr<const BlendingMetadata> metadata;  // this and the mask may be null
  std::shared_ptr<const Image> mask;
  bool lens_changes_next = false;  // or it is not known whether the next request changes it
};

// Of one camera in one session. Not thread-safe.
class BlendingContext {
 public:
  virtual ~BlendingContext() = default;

  // After OK the context signals the image, also when it fails later; after an error it leaves that to the caller.
  virtual Status Process(const BlendingInput& input) = 0;
};

// Thread-safe.
class BlendingController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kBlending;

  virtual bool NeedsNextRequest() const = 0;  // for BlendingInput::lens_changes_next
  virtual bool SupportsDualStreamBlending() const = 0;
  virtual StatusOr<std::unique_ptr<BlendingContext>> CreateContext(const BlendingRequirements& requirements) = 0;
};

}  // namespace rezaz
