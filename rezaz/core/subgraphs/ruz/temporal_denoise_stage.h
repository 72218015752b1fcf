// Builds the nodes that denoise the image pipe's pictures over time.
#pragma once

#include "rezaz/core/subgraphs/ruz/back_end_stage.h"

namespace rezaz {

// In which the image pipe hands its pictures to the merge block.
HalImageFormat GetTemporalDenoiseInputFormat(const DeviceContext& device_context);

// Makes the stage's final pictures of the intermediate ones.
Status AddTemporalDenoiseStage(const IspSubgraphArgs& args, const IspPlan& plan, StatisticsNode& statistics,
                               BackEndStage& stage);

}  // namespace rezaz
