// Gives the graph builders this chip's part of a camera's graph.
#pragma once

#include <string>

#include "rezaz/controllers/subgraph/subgraph_controller.h"

namespace rezaz {

class RuzSubgraphController : public SubgraphController {
 public:
  std::string GetName() const override { return "RuzSubgraphController"; }
  StatusOr<std::shared_ptr<IspSubgraph>> MakeIspSubgraph(const IspSubgraphArgs& args) override;
  Status MakeReprocessingSubgraph(const IspSubgraphArgs& args, Deferrable<NormalizedCrop>& post_warp_crop) override;
  int32_t GetFeatureRevision() const override;
};

}  // namespace rezaz
