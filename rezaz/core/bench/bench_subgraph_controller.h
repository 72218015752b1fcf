// Builds the chip's part of a graph as on the tablet, with what only a later chip has: pictures of 12 bits for a video
// that goes past warp and scalers. "vendor.camera.bench.feature_revision" says which chip the features take it for.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "rezaz/core/subgraphs/ruz/ruz_subgraph_controller.h"

namespace rezaz::bench {

class BenchSubgraphController : public RuzSubgraphController {
 public:
  BenchSubgraphController();

  std::string GetName() const override { return "BenchSubgraphController"; }
  StatusOr<std::shared_ptr<IspSubgraph>> MakeIspSubgraph(const IspSubgraphArgs& args) override;
  Status MakeReprocessingSubgraph(const IspSubgraphArgs& args, Deferrable<NormalizedCrop>& post_warp_crop) override;
  int32_t GetFeatureRevision() const override { return feature_revision_; }

 private:
  const int32_t feature_revision_;
};

}  // namespace rezaz::bench
