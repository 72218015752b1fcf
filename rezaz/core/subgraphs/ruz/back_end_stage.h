// Builds the nodes that develop raw images into YUV: the image pipe of the realtime streams, and a second one for a
// JPEG that is larger than the video.
#pragma once

#include <memory>
#include <vector>

#include "rezaz/core/subgraphs/ruz/isp_plan.h"

namespace rezaz {

class IlkNode;
class StatisticsNode;

// A picture on its way to the warp and the scalers.
struct BackEndImage {
  OutputProxy output;
  HalImageFormat format;
  Deferrable<Size>& size;
};

// Empty where the streams need no such picture.
struct BackEndStage {
  std::optional<BackEndImage> intermediate;  // as it leaves the image pipe
  std::optional<BackEndImage> final;
  std::optional<BackEndImage> snapshot;
  IlkNode* ilk = nullptr;  // wants a small copy of the intermediate picture
  std::shared_ptr<CropCalculator> crop_calculator;
};

// `statistics` must crop as the image pipe does, and so has a say in what that may do.
StatusOr<BackEndStage> AddBackEndStage(const IspSubgraphArgs& args, const IspPlan& plan, StatisticsNode& statistics);

}  // namespace rezaz
