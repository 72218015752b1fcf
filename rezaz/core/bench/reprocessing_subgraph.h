// The nodes that develop a raw image which comes back from memory, where the chip's front end takes none.
#pragma once

#include "rezaz/core/subgraphs/isp_subgraph.h"

namespace rezaz::bench {

// Of `args` only the context counts. `post_warp_crop` is what the warp leaves of the picture.
Status AddReprocessingStages(const IspSubgraphArgs& args, Deferrable<NormalizedCrop>& post_warp_crop);

}  // namespace rezaz::bench
