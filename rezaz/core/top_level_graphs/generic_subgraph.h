// The part of a graph that belongs to one camera: its sensor, image processor, 3A and features.
#pragma once

#include <memory>
#include <vector>

#include "rezaz/api/status/status.h"
#include "rezaz/core/top_level_graphs/generic_subgraph_options.h"
#include "rezaz/fabric/graph/framework_entry_point.h"

namespace rezaz {

class AutocalNode;
class IspSubgraph;
struct AdaptiveStreamMember;
class MulticamSubgraphConnections;
class ProcessingGraph;

// What is left of a build besides the nodes. The graph keeps it.
struct GenericSubgraphInstance {
  std::shared_ptr<Allocator> graph_allocator;                    // of which the nodes' own draw
  RequestInjectionInterface* request_injector = nullptr;         // a node of the graph
  RequestInjectionInterface* reprocessing_injector = nullptr;    // null: frames of this camera do not come back
  AutocalNode* autocal = nullptr;                                // null: none; it must know those of the other cameras
  std::shared_ptr<AdaptiveStreamMember> adaptive_stream_member;  // null: it takes no part in a node of all cameras
  std::shared_ptr<IspSubgraph> isp;  // until its pictures' sizes are known, on which those of the nodes rest
};

// Adds the camera's nodes to the graph and connects them. After a failure the graph is of no use.
StatusOr<GenericSubgraphInstance> BuildNodeGraph(const GenericSubgraphOptions& options, ProcessingGraph& graph,
                                                 MulticamSubgraphConnections* multicam_routing = nullptr);

}  // namespace rezaz
