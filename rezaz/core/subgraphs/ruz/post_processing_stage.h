// Builds the chains that turn the back end's pictures into those of the streams: one for the realtime streams, one for
// a video that is bifurcated, one for a JPEG that exceeds the video, and a scaler alone for what must not be cropped.
#pragma once

#include <optional>

#include "rezaz/core/subgraphs/ruz/back_end_stage.h"

namespace rezaz {

struct PostProcessingStage {
  std::optional<OutputProxy> result_crop;  // of the realtime streams, when they have a scaler
};

// Enters what it delivers in the stream outputs and the signals of the JPEG. `post_warp_crop` is what the warp leaves
// of the picture.
StatusOr<PostProcessingStage> AddPostProcessingStage(const IspSubgraphArgs& args, const IspPlan& plan,
                                                     const BackEndStage& back_end,
                                                     Deferrable<NormalizedCrop>& post_warp_crop);

}  // namespace rezaz
