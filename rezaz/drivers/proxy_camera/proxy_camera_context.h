// One session on a remote camera. The graph's node asks it for pictures, and the driver reports into it what the remote
// side answers.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "rezaz/api/memory/image.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/time/time.h"

namespace rezaz {

// One frame. It is done when its image is.
struct ProxyCaptureResult : public FencedObject {
  explicit ProxyCaptureResult(std::shared_ptr<Image> frame_image) : image(std::move(frame_image)) {}

  Fence* GetFence() const override { return image != nullptr ? image->GetFence() : nullptr; }

  const std::shared_ptr<Image> image;
  std::shared_ptr<const CameraMetadata> metadata;  // set before the frame is done; may stay null
};

// Thread-safe. The driver holds it weakly, and may answer from inside its own ProcessCaptureRequest.
class ProxyCameraContext {
 public:
  virtual ~ProxyCameraContext() = default;

  // Has the remote camera fill an image with these settings, and waits for it.
  virtual StatusOr<std::shared_ptr<ProxyCaptureResult>> AllocateImage(Duration timeout,
                                                                      const CameraMetadata& settings) = 0;

  // The answers to the driver's ProcessCaptureRequest with that frame number: what came as metadata, and how many
  // buffers were returned. InvalidArgument for a frame that nobody waits for.
  virtual Status HandleCaptureResult(uint32_t frame_number, StatusOr<std::shared_ptr<const CameraMetadata>> metadata,
                                     int32_t num_buffers) = 0;
  virtual Status HandleError(uint32_t frame_number, std::string_view message) = 0;

  // Ends every wait with Aborted.
  virtual Status Flush() = 0;
};

}  // namespace rezaz
