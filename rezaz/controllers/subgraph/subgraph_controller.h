// Builds the part of a camera's graph that belongs to the chip, so that the graph builders need not know the chip.
#pragma once

#include <cstdint>
#include <memory>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

class IspSubgraph;
struct IspSubgraphArgs;

// Its implementations make nodes, so they live beside the graph builders; the provider hands one to the device context.
class SubgraphController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kSubgraph;

  virtual StatusOr<std::shared_ptr<IspSubgraph>> MakeIspSubgraph(const IspSubgraphArgs& args) = 0;

  // The nodes that develop raw images which come back from memory, from the signal `raw_bayer_dma` on. `post_warp_crop`
  // is what the warp leaves of the picture. Unavailable for a product that takes none.
  virtual Status MakeReprocessingSubgraph(const IspSubgraphArgs& args, Deferrable<NormalizedCrop>& post_warp_crop) = 0;

  // The revision with which features compare their needs.
  virtual int32_t GetFeatureRevision() const = 0;
};

}  // namespace rezaz
