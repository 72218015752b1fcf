// What the physical cameras of a logical one have for the adaptive-stream node that serves them all.
#pragma once

#include <vector>

#include "rezaz/core/adaptive_stream/multicam_adaptive_stream_node.h"
#include "rezaz/core/top_level_graphs/generic_subgraph.h"
#include "rezaz/fabric/ports/deferred_port.h"

namespace rezaz {

struct AdaptiveStreamMember {
  MulticamAdaptiveStreamCameraConfig config;
  DeferredPort result;  // that the node will send to this camera
};

// When all cameras are built, and nothing is routed yet. Without a camera that takes part there is no such node.
Status AddMergedAdaptiveStream(const std::vector<GenericSubgraphInstance>& cameras, const DeviceContext& device_context,
                               const std::shared_ptr<Allocator>& graph_allocator, ProcessingGraph& graph,
                               MulticamSubgraphConnections& routing);

}  // namespace rezaz
