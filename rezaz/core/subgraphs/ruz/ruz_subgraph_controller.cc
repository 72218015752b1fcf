/*
 * Answers the graph builders' calls by passing them on to RuzIspSubgraph or to the chip's
 * revision.
 */
#include "rezaz/core/subgraphs/ruz/ruz_subgraph_controller.h"

#include "rezaz/api/util/chip_revision.h"
#include "rezaz/core/subgraphs/ruz/ruz_isp_subgraph.h"

namespace rezaz {

StatusOr<std::shared_ptr<IspSubgraph>> RuzSubgraphController::MakeIspSubgraph(const IspSubgraphArgs& args) {
  return RuzIspSubgraph::Make(args);
}

// Fails for whatever arguments it gets and leaves the crop untouched, so callers must handle the
// error.
Status RuzSubgraphController::MakeReprocessingSubgraph(const IspSubgraphArgs&, Deferrable<NormalizedCrop>&) {
  return UnavailableError("ReprocessingSubgraph is unavailable");
}

int32_t RuzSubgraphController::GetFeatureRevision() const { return static_cast<int32_t>(kChipRevision.value()); }

}  // namespace rezaz
