// Gives the finished pictures of one stream the look that the request's nibbe tags ask for, in place. The products that
// have it bring their own; the nibbe processing node uses it.
#pragma once

#include <cstdint>
#include <memory>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

struct NibbeProcessingInput {
  uint32_t request_id = 0;
  uint32_t camera_id = 0;
  int64_t frame_number = 0;
  std::shared_ptr<const CameraMetadata> request_metadata;
  std::shared_ptr<const Image> image;
  int32_t operation_mode = 0;  // never 0, which means that nothing is done
};

// Of one camera in one session. Not thread-safe.
class NibbeProcessingContext {
 public:
  virtual ~NibbeProcessingContext() = default;

  // `output` has the memory of the input's image and fences of its own, which the context signals in every case.
  virtual Status Process(const NibbeProcessingInput& input, const std::shared_ptr<Image>& output) = 0;
};

// Thread-safe.
class NibbeProcessingController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kNibbeProcessing;

  virtual StatusOr<std::unique_ptr<NibbeProcessingContext>> CreateContext(const CameraId& camera, Size stream_size) = 0;
};

}  // namespace rezaz
