// Marks the people in a camera's small pictures. The segmentation node makes a context for its session, and gives it
// each picture with an empty mask.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "rezaz/api/algo/data_types/face_detect_data.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/util/containers.h"

namespace rezaz {

struct SegmentationInput {
  uint32_t request_id = 0;
  rezaz_api::FaceDetectData* face_detect_data = nullptr;  // used if it is ready; may be null
  const Image* yuv_image = nullptr;                       // with its crop region
  std::optional<int32_t> device_orientation;              // quarter turns, 0 to 3
};

// Not thread-safe.
class SegmentationContext {
 public:
  virtual ~SegmentationContext() = default;

  // Fills a mask for each input and signals its fence, with an error for a picture that has failed or is older than the
  // last one. After an error of the call itself the masks' fences are the caller's. The lists are of equal length.
  virtual Status Process(Span<const SegmentationInput> inputs, Span<const std::shared_ptr<Image>> masks) = 0;
};

class SegmentationController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kSegmentation;

  virtual StatusOr<std::shared_ptr<SegmentationContext>> CreateContext(Size active_array_size) = 0;
};

}  // namespace rezaz
