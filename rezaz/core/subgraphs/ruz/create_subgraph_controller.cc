// Nothing else may be defined here, or the bench's library would have the function twice.
#include "rezaz/core/subgraphs/ruz/create_subgraph_controller.h"

#include "rezaz/core/subgraphs/ruz/ruz_subgraph_controller.h"

namespace rezaz {

std::shared_ptr<SubgraphController> CreateSubgraphController() { return std::make_shared<RuzSubgraphController>(); }

}  // namespace rezaz
