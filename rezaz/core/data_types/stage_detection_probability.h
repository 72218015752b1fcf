#pragma once

#include "rezaz/api/thread/fence.h"

namespace rezaz {

// How likely a frame shows a stage, as multi-class segmentation tells scene detection.
struct StageDetectionProbability {
  float probability = 0;
  SoftwareFence fence;
};

}  // namespace rezaz
