// Builds the nodes that denoise the image pipe's pictures over time.
#pragma once

#include "rezaz/core/subgraphs/ruz/back_end_stage.h"

namespace rezaz {

// In which the image pipe hands its pictures to the merge block.
HalImageFormat GetTemporalDenoiseInputFormat(const DeviceContext& device_context);

// Gives the denoised pictures. Their size is that of the source.
StatusOr<BackEndImage> AddTemporalDenoiseStage(const IspSubgraphArgs& args, const IspPlan& plan,
                                               const BackEndImage& source, StatisticsNode& statistics);

}  // namespace rezaz
