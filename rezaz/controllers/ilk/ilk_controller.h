// Finds the motion between developed frames with the capture-pipeline library, for the ILK aligner node. It takes the
// place of the align block on the chips that have the library's accelerator.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/image/alignment_map.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

class TuningController;
class TuningPoint;

struct IlkRequirements {
  CameraId camera_id;
  Size input_image_size;  // of the images that Process gets: about a quarter of the frame's width and height
  AllocationFlags allocation_flags = kAllocDefault;  // of the maps that are not yet filtered
};

struct IlkProcessInput {
  int64_t frame_number = 0;                    // of the first frame
  std::vector<std::shared_ptr<Image>> images;  // complete; one for each frame of the batch, null for a dropped one
  std::shared_ptr<const TuningPoint> tuning_point = nullptr;  // null: as before
  Size tnr_input_size = {};                                   // of the whole frames; the same in every batch
  Size tnr_gp_input_size = {};                                // of their raw images
};

// One node at a time uses it, from one thread at a time.
class IlkContext {
 public:
  virtual ~IlkContext() = default;

  // Writes a map for each image, from it to the one before it, and signals the map. The map of a dropped frame is
  // signalled with an error. After an error of the call the caller signals those that are left.
  virtual Status Process(const IlkProcessInput& input, std::span<const std::shared_ptr<AlignmentMap>> outputs) = 0;

  // The next frame has none before it.
  virtual void RestartAlignPipeline() = 0;
};

// One per device. Thread-safe.
class IlkController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kIlk;

  // Fatal when the library refuses.
  explicit IlkController(std::shared_ptr<TuningController> tuning_controller);

  std::string GetName() const override { return "IlkController"; }

  // The allocator serves memory that the CPU can reach.
  StatusOr<std::shared_ptr<IlkContext>> CreateContext(const IlkRequirements& requirements,
                                                      std::shared_ptr<Allocator> allocator);

 private:
  const std::shared_ptr<TuningController> tuning_controller_;
};

}  // namespace rezaz
