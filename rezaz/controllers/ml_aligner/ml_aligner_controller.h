// Finds the motion between frames with a learned algorithm, for the aligner node. A product that has one registers it.
#pragma once

#include <cstdint>
#include <memory>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/image/alignment_map.h"
#include "rezaz/api/image/image_pyramid.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/status/status.h"
#include "rezaz/core/data_types/dump_options.h"

namespace rezaz {

class TuningPoint;

// This program's controllers do not read request_frame_number or tuning_point.
struct MlAlignerInput {
  int64_t frame_number = 0;
  uint32_t request_frame_number = 0;
  Size gp_input_size;  // of the image from which the pyramid was made
  DumpOptions dump_options;
  std::shared_ptr<const ImagePyramid> gaussian_pyramid;       // complete
  std::shared_ptr<const TuningPoint> tuning_point = nullptr;  // null: as before
};

struct MlAlignerOutput {
  std::shared_ptr<AlignmentMap> alignment_map;       // to be written; the caller signals it
  std::shared_ptr<CamDataDump> dump_data = nullptr;  // to be added to; null: nobody wants it
};

// One node at a time uses it, from one thread at a time.
class MlAlignerContext {
 public:
  virtual ~MlAlignerContext() = default;

  // Maps the motion from this frame to the one before it.
  virtual Status Process(const MlAlignerInput& input, MlAlignerOutput& output) = 0;

  // The next frame has none before it.
  virtual void Flush() = 0;
};

// Thread-safe.
class MlAlignerController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kMlAligner;

  virtual bool SupportsCamera(const CameraId& camera) const = 0;
  virtual StatusOr<std::shared_ptr<MlAlignerContext>> AcquireContext(std::shared_ptr<Allocator> allocator) = 0;
};

}  // namespace rezaz
