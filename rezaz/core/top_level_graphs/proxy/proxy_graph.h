// The graph of a session whose pictures come from a remote camera.
#pragma once

#include <string>

#include "rezaz/core/top_level_graphs/proxy/remapping_graph.h"

namespace rezaz {

// proxy_subgraph.h has its nodes.
class ProxyGraph : public RemappingGraph {
 public:
  // Chooses the stream that the remote camera has to deliver; also tells that camera when it cannot serve the session.
  static StatusOr<Maker> MakeFactory(std::string graph_name, SessionContext* session_context);

  using RemappingGraph::RemappingGraph;

  std::string GetClassName() const override { return "ProxyGraph"; }
};

}  // namespace rezaz
