#include "rezaz/core/subgraphs/ruz/create_subgraph_controller.h"

#include "rezaz/core/bench/bench_subgraph_controller.h"

namespace rezaz {

std::shared_ptr<SubgraphController> CreateSubgraphController() {
  return std::make_shared<bench::BenchSubgraphController>();
}

}  // namespace rezaz
