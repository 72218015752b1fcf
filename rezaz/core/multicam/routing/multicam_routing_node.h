// Carries frames between the subgraphs of the physical cameras. Each camera numbers its own frames; its requests say
// which request of the logical camera each is, and who leads and follows in it. Every output sends one frame or drop
// for each number, in order, however the inputs arrive. Thread-safe.
#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <tuple>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/core/multicam/multicam_routing_utils.h"
#include "rezaz/core/multicam/routing/routed_port.h"
#include "rezaz/fabric/node/node.h"
#include "rezaz/fabric/ports/port_proxy.h"

namespace rezaz {

struct MulticamRoutingGroupConfig {
  std::map<uint32_t, std::set<std::string>>
      ports_per_camera;                  // the cameras with a node in the group, and what they feed
  std::set<std::string> disabled_ports;  // that have outputs although some camera feeds nothing
  std::set<std::string> dpm_ports;       // that carry the power mode
  RoutingRule rule;
};
using MulticamRoutingConfig = std::map<MulticamInputPortGroupId, MulticamRoutingGroupConfig>;

class MulticamRoutingNode : public Node {
 public:
  struct Options {
    bool realtime_priority = false;
    int32_t debug_logging_level = 0;
  };

  // Cameras are numbers. InvalidArgument for a rule that would make a node wait for itself.
  static StatusOr<std::shared_ptr<MulticamRoutingNode>> Make(std::string_view name, const Options& options,
                                                             const std::set<uint32_t>& cameras,
                                                             const MulticamRoutingConfig& config);
  MulticamRoutingNode(std::string_view name, const Options& options, const std::set<uint32_t>& cameras,
                      const MulticamRoutingConfig& config);

  // Fatal for what is not configured. Requests carry their multi-camera state; other frames need not.
  InputProxy GetRequestInput(uint32_t camera);
  InputProxy GetInput(uint32_t camera, MulticamInputPortGroupId group, const std::string& port);
  OutputProxy GetOutput(MulticamInputPortGroupId group, const std::string& port, uint32_t camera);
  OutputProxy GetMergedOutput(MulticamInputPortGroupId group, const std::string& port, MulticamRole role);

  // What is held or awaited; for tests and reports.
  size_t CountPendingFrames();

  std::string GetClassName() const override { return "MulticamRoutingNode"; }
  bool IsSourceNode() const override { return true; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  // A request is passed on as it was sent. To look at it here would be too early for the overrides of later ones.
  class RoutedInputPort : public InputPort {
   public:
    using InputPort::InputPort;
    bool SkipsRequestReprocessing() const override { return true; }
  };

  using PortKey = std::pair<MulticamInputPortGroupId, std::string>;

  struct Source {
    uint32_t camera;
    RoutedPort* routed;  // null: the camera's requests
  };

  void AddPort(const PortKey& key, const MulticamRoutingGroupConfig& group);
  InputPort& AddInput(std::string name, FrameTypePattern pattern, WindowParams window, Source source);
  Status StopImpl() override;

  const Options options_;
  const SchedulingParams scheduling_;
  TimeDomainHolder time_domain_;  // of the merged outputs, numbered as the logical camera's requests

  // Fixed once the node is made.
  std::deque<RoutedInputPort> inputs_;
  std::deque<OutputPort> outputs_;
  std::map<const InputPort*, Source> sources_;
  std::map<uint32_t, InputPort*> request_inputs_;

  Mutex mutex_;  // guards the state in ports_; held while frames are sent, so that they leave in order
  std::map<PortKey, RoutedPort> ports_;
};

}  // namespace rezaz
