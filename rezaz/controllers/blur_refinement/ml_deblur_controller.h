// Deblurs a video's pictures by a model that compares each with the last sharp one. The two kinds of context align that
// one to the picture, and deblur.
#pragma once

#include <cstdint>
#include <memory>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/status/status.h"
#include "rezaz/core/data_types/warp_mesh.h"

namespace rezaz {

struct MLDeblurRequirements {
  enum class Kind { kFrameAlignment = 0, kDeblur = 1 };

  CameraId camera;
  Kind kind = Kind::kFrameAlignment;
  Size input_size;
  float max_frame_rate_fps = 30;
  bool use_10bit_pipeline = false;
};

// All images are complete.
struct MLDeblurInput {
  uint32_t request_id = 0;
  CameraId camera;
  int64_t frame_number = 0;
  std::shared_ptr<const CameraMetadata> request_metadata;  // may be null
  const Image* sharp_scaled = nullptr;                     // warped to the picture when it is deblurred
  const Image* scaled = nullptr;
  // Only to deblur:
  const Image* sharp_full = nullptr;
  const Image* full = nullptr;  // is changed
};

// Used by one thread at a time.
class MLDeblurContext {
 public:
  virtual ~MLDeblurContext() = default;

  // `mesh` is filled by frame alignment, which does not signal it, and null otherwise.
  virtual Status Process(const MLDeblurInput& input, WarpMesh* mesh) = 0;
};

// Thread-safe.
class MLDeblurController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kMLDeblur;

  virtual Size GetWarpMeshSize() const = 0;
  virtual StatusOr<std::unique_ptr<MLDeblurContext>> CreateContext(const MLDeblurRequirements& requirements) = 0;
};

}  // namespace rezaz
