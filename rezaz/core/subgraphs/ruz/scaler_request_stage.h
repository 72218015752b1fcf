// Builds the node that tells the image pipe and every scaler what a request wants of them.
#pragma once

#include <optional>

#include "rezaz/core/subgraphs/ruz/back_end_stage.h"

namespace rezaz {

// Feeds the signals of the scaler requests and of the requested crop, and makes `result_crop`, which the preview scaler
// has applied, a part of the results.
Status AddScalerRequestStage(const IspSubgraphArgs& args, const IspPlan& plan, const BackEndStage& back_end,
                             const std::optional<OutputProxy>& result_crop);

}  // namespace rezaz
