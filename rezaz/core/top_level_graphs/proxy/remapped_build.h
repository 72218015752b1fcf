// The state of a graph with a remote camera, or with none, while its nodes are made.
#pragma once

#include <memory>

#include "rezaz/core/metadata_aggregator/metadata_aggregator_node.h"
#include "rezaz/core/privacy_switch/camera_off_nodes.h"
#include "rezaz/core/proxy_camera/remapping_request_processor.h"
#include "rezaz/core/retiming/retiming_node.h"
#include "rezaz/core/subgraphs/subgraph_build_context.h"
#include "rezaz/fabric/graph/processing_graph.h"

namespace rezaz {

struct RemappedBuild {
  // Makes the nodes at which requests enter and that stamp their frames.
  static StatusOr<RemappedBuild> Begin(RemappingRequestProcessor& session, ProcessingGraph& graph);

  // Makes the node that merges the results of the sources in `metadata`, and connects it to the entry.
  StatusOr<MetadataAggregatorNode*> AddAggregator();

  // Puts a node that was just made into the graph, or passes on why it was not made.
  template <typename N>
  StatusOr<N*> Add(StatusOr<std::shared_ptr<N>> made) {
    if (!made.ok()) return made.status();
    graph.AddNode(*made);
    return made->get();
  }

  RemappingRequestProcessor& session;
  ProcessingGraph& graph;
  const DeviceContext& device_context;
  const GraphConfiguration& graph_configuration;
  const CameraId camera_id;  // the session's
  const std::shared_ptr<Allocator> allocator;
  RetimingNode* retiming = nullptr;
  CameraOffShutterNode* shutter = nullptr;
  MetadataSources metadata = {};
};

}  // namespace rezaz
