// What multi-class segmentation makes of one frame. Its node, its algorithm and the hardware fill it together, after
// the outputs were sent on: so each output has a fence of its own, and none of them stays pending when the run fails.
// No graph makes that node yet.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>

#include "rezaz/api/algo/data_types/mcssd_detection_result.h"
#include "rezaz/api/algo/data_types/saliency_data.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/fence.h"
#include "rezaz/core/data_types/stage_detection_probability.h"
#include "rezaz/core/data_types/subject_list.h"

namespace rezaz {

enum class SegmentationImage : uint32_t {
  kClassMask,
  kClassProbabilityMask,
  kPersonProbabilityMask,
  kSegmentationMask,
  kSkinProbabilityMask,
  kFilteredPersonProbabilityMask,
  kClassMap1,  // 1 to 4: the algorithm's own
  kClassMap2,
  kClassMap3,
  kClassMap4,
  kStageDetectionMask,
  kInstanceIdMask,
  kInstanceMap1,  // 1 and 2: the algorithm's own
  kInstanceMap2,
  kFaceCategoryMap,
  kCount,
};

// What is needed to find out which faces, bodies and instances belong together.
struct AssociationIo {
  std::shared_ptr<McssdDetectionResult> detection_result;
  std::shared_ptr<Image> instance_id_mask;
  std::shared_ptr<Image> face_category_map;
  std::shared_ptr<InstanceIdProbabilityMap> instance_probabilities;
  SoftwareFence fence;
};

// Null where the frame has no such output. A copy shares them.
struct SegmentationOutputs {
  const std::shared_ptr<Image>& image(SegmentationImage image) const { return images[static_cast<size_t>(image)]; }
  std::shared_ptr<Image>& image(SegmentationImage image) { return images[static_cast<size_t>(image)]; }

  // Ends the wait for all outputs that are still pending.
  void Signal(const Status& status) const;

  // Takes the probability from the mask in which the model writes it.
  Status ReadStageProbability() const;

  std::array<std::shared_ptr<Image>, static_cast<size_t>(SegmentationImage::kCount)> images;
  std::shared_ptr<McssdDetectionResult> detection_result;
  std::shared_ptr<StageDetectionProbability> stage_detection_probability;
  std::shared_ptr<SaliencyData> saliency_data;
  std::shared_ptr<InstanceIdProbabilityMap> instance_id_probability_map;
  std::shared_ptr<AssociationIo> association_io;
};

// Its own fence tells when the hardware is through with the frame; an error there fails the outputs too. Held by
// std::shared_ptr. The last owner to let go fails what is pending then.
class PerFrameIo : public FencedObject, public std::enable_shared_from_this<PerFrameIo> {
 public:
  static std::shared_ptr<PerFrameIo> Make();
  ~PerFrameIo() override;

  Fence* GetFence() const override { return &main_fence_; }

  // For a run of the hardware: its success also releases the outputs that need nothing more. Fails when nobody can
  // listen to the fence.
  Status FollowHardware(std::shared_ptr<Fence> completion_fence);

  SegmentationOutputs outputs;
  std::shared_ptr<Image> input_image;  // of an offloaded run
  bool wants_portrait_mask = false;
  bool reused = false;  // the outputs are an earlier frame's

 private:
  void FinishHardwareRun(const Status& status);

  mutable SoftwareFence main_fence_{"PerFrameIo.main_fence"};
  std::shared_ptr<Fence> hardware_fence_;
};

}  // namespace rezaz
