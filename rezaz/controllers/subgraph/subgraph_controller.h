// Builds the part of a camera's graph that belongs to the chip, so that the graph builders need not know the chip.
#pragma once

#include <cstdint>
#include <memory>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

class IspSubgraph;
struct IspSubgraphArgs;

// Its implementations make nodes, so they live beside the graph builders; the provider hands one to the device context.
class SubgraphController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kSubgraph;

  virtual StatusOr<std::shared_ptr<IspSubgraph>> MakeIspSubgraph(const IspSubgraphArgs& args) = 0;

  // The revision with which features compare their needs.
  virtual int32_t GetFeatureRevision() const = 0;
};

}  // namespace rezaz
