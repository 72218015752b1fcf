// Builds the four nodes that receive a sensor's frames and turn them into statistics, small pictures and corrected raw
// images.
#pragma once

#include "rezaz/core/subgraphs/ruz/isp_plan.h"

namespace rezaz {

class StatisticsNode;

// The caller assigns the sizes of the statistics node that it returns.
StatusOr<StatisticsNode*> AddFrontEndStage(const IspSubgraphArgs& args, const IspPlan& plan);

}  // namespace rezaz
