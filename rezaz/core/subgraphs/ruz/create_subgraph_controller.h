// Chooses the product's builder of the chip's part of a graph. The provider manager asks once. A library for another
// product links its own definition before this folder's.
#pragma once

#include <memory>

#include "rezaz/controllers/subgraph/subgraph_controller.h"

namespace rezaz {

std::shared_ptr<SubgraphController> CreateSubgraphController();

}  // namespace rezaz
