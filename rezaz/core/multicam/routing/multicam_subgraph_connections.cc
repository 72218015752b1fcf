/*
 * Notes which producers and inputs of the cameras' subgraphs belong together, and turns the notes
 * into edges at the end. Routing a source adds to two records at once: the configuration from
 * which the routing node is made, and the list of connections to join to it. Connect must come
 * last, since what is noted after it gets no edge. Until then producers are held through a
 * DeferredPort, as the node whose inputs they feed does not exist yet.
 */
#include "rezaz/core/multicam/routing/multicam_subgraph_connections.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/multicam/camera_fov.h"
#include "rezaz/fabric/graph/processing_graph.h"
#include "rezaz/qmis/stretched_timeout.h"

namespace rezaz {

void MulticamSubgraphConnections::AddRequestSource(const CameraId& camera, DeferredPort& request) {
  MutexLock lock(mutex_);
  // The keys of requests_ become the node's set of cameras, so a camera left out here is not among
  // them.
  requests_[NumberOf(camera)].Connect(request);
}

void MulticamSubgraphConnections::ConfigureFeedbackGroup(Group group, const FeedbackSettings& settings) {
  MutexLock lock(mutex_);
  std::optional<FeedbackSettings>& held = multicam_routing_config_[group].rule.feedback_settings;
  // The first call compares the settings with themselves and passes; a later one that differs is
  // fatal.
  CHECK(held.value_or(settings) == settings)
      << "Mismatching feedback settings provided for group: " << MulticamInputPortGroupIdToNodeName(group);
  held = settings;
}

void MulticamSubgraphConnections::SetFollowerTimeout(Group group, Duration timeout) {
  MutexLock lock(mutex_);
  // Unlike feedback settings, timeouts are not compared: the last call holds.
  multicam_routing_config_[group].rule.follower_timeout = Stretched(timeout);
}

DeferredPort& MulticamSubgraphConnections::AddSource(Group group, const CameraId& camera, const std::string& port,
                                                     const std::optional<InputProxy>& input) {
  multicam_routing_config_[group].ports_per_camera[NumberOf(camera)].insert(port);
  // The connection keeps the address of the new element. That works because a deque does not move
  // its elements when it grows at the end, as a vector may.
  connections_.push_back({group, NumberOf(camera), port, input, &sources_.emplace_back(port)});
  return sources_.back();
}

void MulticamSubgraphConnections::RouteToMergedNode(Group group, const CameraId& camera, const std::string& port,
                                                    const OutputProxy& source) {
  DeferredPort output;
  output.SetOutput(source);
  RouteToMergedNode(group, camera, port, output);
}

void MulticamSubgraphConnections::RouteToMergedNode(Group group, const CameraId& camera, const std::string& port,
                                                    DeferredPort& source) {
  MutexLock lock(mutex_);
  MulticamRoutingGroupConfig& config = multicam_routing_config_[group];
  config.rule.has_merged_feature_node_output = true;
  if (port == "dpm_mode") config.dpm_ports.insert(port);
  AddSource(group, camera, port, std::nullopt).Connect(source);
}

void MulticamSubgraphConnections::SetMergedNode(Group group, MergedInputs inputs) {
  MutexLock lock(mutex_);
  // Connect calls the function with mutex_ held, so it must not call back into this object.
  merged_nodes_[group] = std::move(inputs);
}

void MulticamSubgraphConnections::Route(Group group, const CameraId& camera, const InputProxy& input,
                                        const OutputProxy& source) {
  // Done before locking, because MarkPortDisabled takes the lock itself.
  if (!source.enabled()) return MarkPortDisabled(group, camera, input);
  MutexLock lock(mutex_);
  if (input.enabled()) AddSource(group, camera, input.port()->name(), input).SetOutput(source);
}

void MulticamSubgraphConnections::Route(Group group, const CameraId& camera, const InputProxy& input,
                                        DeferredPort& source) {
  MutexLock lock(mutex_);
  if (input.enabled()) AddSource(group, camera, input.port()->name(), input).Connect(source);
}

void MulticamSubgraphConnections::MarkPortDisabled(Group group, const CameraId& camera, const InputProxy& input) {
  if (!input.enabled()) return;
  MutexLock lock(mutex_);
  MulticamRoutingGroupConfig& config = multicam_routing_config_[group];
  // Makes the camera a member of the group even if it feeds nothing, and leaves alone any ports it
  // already has.
  config.ports_per_camera.try_emplace(NumberOf(camera));
  config.disabled_ports.insert(input.port()->name());
  connections_.push_back({group, NumberOf(camera), input.port()->name(), input, nullptr});
}

Status MulticamSubgraphConnections::Connect(ProcessingGraph& graph, std::string_view node_name,
                                            const MulticamRoutingNode::Options& options) {
  constexpr int32_t kNumFollowers = 1;
  MutexLock lock(mutex_);
  if (connections_.empty()) return OkStatus();
  std::set<uint32_t> cameras;
  for (const auto& [camera, request] : requests_) cameras.insert(camera);
  ASSIGN_OR_RETURN(const auto node, MulticamRoutingNode::Make(node_name, options, cameras, multicam_routing_config_),
                   "Error making MulticamRoutingNode");
  graph.AddNode(node);
  for (auto& [camera, request] : requests_) request.AddInput(node->GetRequestInput(camera));
  for (const auto& [group, inputs] : merged_nodes_) {
    // A port fed by just one camera still gets both its inputs joined. With {a, b} from one camera
    // and {b, c} from another, three ports make six edges.
    std::set<std::string> ports;
    for (const auto& [camera, fed] : multicam_routing_config_[group].ports_per_camera) {
      ports.insert(fed.begin(), fed.end());
    }
    for (const std::string& port : ports) {
      for (const MulticamRole role : {MulticamRole::kLeader, MulticamRole::kFollower}) {
        PortProxy::ConnectOrDie(inputs(port, role), node->GetMergedOutput(group, port, role));
      }
    }
  }
  for (const auto& [group, camera, port, input, source] : connections_) {
    if (source != nullptr) source->AddInput(node->GetInput(camera, group, port));
    if (!input) continue;
    const OutputProxy output = node->GetOutput(group, port, camera);
    // A feedback output carries one frame for each number; otherwise it carries the lead's and the
    // follower's, which takes a multi-camera input. A failure returns at once and leaves the edges
    // made so far.
    RETURN_IF_ERROR(multicam_routing_config_[group].rule.feedback_settings
                        ? input->ConnectIfEnabled(output)
                        : input->MulticamConnectIfEnabled(output, kNumFollowers))
        << "Failed to connect cam" << camera << ", group_id=" << MulticamInputPortGroupIdToNodeName(group)
        << ", port_id=" << port;
  }
  return OkStatus();
}

}  // namespace rezaz
