// Where the builders of the cameras' subgraphs note what must go through the routing node, which is made when all are
// built. The same input of the same node is one port on every camera. Thread-safe.
//
//   connections.ConfigureFeedbackGroup(kAeLeadToLead, {kLeader, kLeader, /*delay=*/1});
//   connections.Route(kAeLeadToLead, camera, ae->ae_input_from_lead_to_lead(), ae->ae_output_from_lead_to_lead());
#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/core/multicam/routing/multicam_routing_node.h"
#include "rezaz/fabric/ports/deferred_port.h"

namespace rezaz {

class ProcessingGraph;

class MulticamSubgraphConnections {
 public:
  using Group = MulticamInputPortGroupId;

  // For every camera.
  void AddRequestSource(const CameraId& camera, DeferredPort& request);

  // Every camera may say so, and must say the same.
  void ConfigureFeedbackGroup(Group group, const FeedbackSettings& settings);
  void SetFollowerTimeout(Group group, Duration timeout);  // stretched on a simulated device

  // Unless the group is one of feedback, the input is a multi-camera one, and gets the frames of lead and follower. A
  // disabled input is left out; a disabled output is as MarkPortDisabled.
  void Route(Group group, const CameraId& camera, const InputProxy& input, const OutputProxy& source);
  void Route(Group group, const CameraId& camera, const InputProxy& input, DeferredPort& source);

  // This camera has no producer for the input, which gets drops in its place.
  void MarkPortDisabled(Group group, const CameraId& camera, const InputProxy& input);

  // The same for one node that serves all cameras together. It is made after them, and has two inputs for each port: of
  // the lead's frames and of the follower's. Its power mode goes on "dpm_mode".
  using MergedInputs = std::function<InputProxy(const std::string& port, MulticamRole role)>;
  void RouteToMergedNode(Group group, const CameraId& camera, const std::string& port, const OutputProxy& source);
  void RouteToMergedNode(Group group, const CameraId& camera, const std::string& port, DeferredPort& source);
  void SetMergedNode(Group group, MergedInputs inputs);

  // Adds the node, unless nothing is routed, and makes all edges.
  Status Connect(ProcessingGraph& graph, std::string_view node_name, const MulticamRoutingNode::Options& options);

 private:
  struct Connection {
    Group group;
    uint32_t camera;
    std::string port;
    std::optional<InputProxy> input;  // empty: the merged node's
    DeferredPort* source;             // null: none
  };

  DeferredPort& AddSource(Group group, const CameraId& camera, const std::string& port,
                          const std::optional<InputProxy>& input) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  Mutex mutex_;
  MulticamRoutingConfig multicam_routing_config_ ABSL_GUARDED_BY(mutex_);
  std::map<uint32_t, DeferredPort> requests_ ABSL_GUARDED_BY(mutex_);
  std::deque<DeferredPort> sources_ ABSL_GUARDED_BY(mutex_);  // they outlive the signals of the cameras' builders
  std::vector<Connection> connections_ ABSL_GUARDED_BY(mutex_);
  std::map<Group, MergedInputs> merged_nodes_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
