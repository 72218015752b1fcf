// Tells apart what is in a picture: people and pets, each as an instance of its own, skin, sky and more. The
// multi-class segmentation node makes a context for its session.
#pragma once

#include <cstdint>
#include <memory>

#include "rezaz/api/algo/data_types/face_detect_data.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/status/status.h"
#include "rezaz/core/data_types/per_frame_io.h"

namespace rezaz {

struct MultiClassSegmentationRequirements {
  Size active_array_size;
  bool saliency_output = false;
  bool rgb_two_frames = false;
  bool subject_list_output = false;
};

struct MultiClassRunRequest {
  std::shared_ptr<Image> image;
  std::shared_ptr<Image> previous_image;  // may be null
  float aspect_ratio = 0;                 // of what the image shows
  bool reduced_map_set = false;           // the outputs lack the algorithm's own maps
};

struct AssociationInput {
  int64_t frame_number = 0;
  const rezaz_api::FaceDetectData& faces;
  const AssociationIo& segmentation;
};

// Thread-safe: the stages of consecutive frames overlap. None of its calls signals an output's fence.
class MultiClassSegmentationContext {
 public:
  virtual ~MultiClassSegmentationContext() = default;

  // Chooses format and size of an output by its kind, 0 to 19. The fences of the image are pending.
  virtual StatusOr<std::shared_ptr<Image>> AllocateOutput(Allocator& allocator, const Image::Sideband& sideband,
                                                          int32_t kind, const AllocationLogMetadata& metadata) = 0;

  virtual Status Run(const MultiClassRunRequest& request, const SegmentationOutputs& outputs) = 0;

  // The same in two steps. The first answers the descriptor of a kernel fence, which is then the caller's; once it is
  // done, the second makes the outputs that the hardware leaves open.
  virtual StatusOr<int> RunOffloadStage(const MultiClassRunRequest& request, const SegmentationOutputs& outputs) = 0;
  virtual Status RunResultStage(const MultiClassRunRequest& request, const SegmentationOutputs& outputs) = 0;

  virtual Status Associate(const AssociationInput& input, SubjectAssociation& result) = 0;

  virtual void Flush() = 0;
};

class MultiClassSegmentationController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kMultiClassSegmentation;

  virtual StatusOr<std::shared_ptr<MultiClassSegmentationContext>> CreateContext(
      const MultiClassSegmentationRequirements& requirements) = 0;
};

}  // namespace rezaz
