// The part of the graph state report that says of each node what it does and what it waits for.
#pragma once

#include <memory>
#include <ostream>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/fabric/connector/connector.h"
#include "rezaz/fabric/node/node_input_group_holder.h"

namespace rezaz {

class GraphRunnerWorkQueue;
class ProcessingGraph;

// Copies what other threads change when it is made, one object at a time, and holds no lock while it prints.
class NodeSections {
 public:
  explicit NodeSections(const ProcessingGraph& graph);

  void Write(std::ostream& os, GraphRunnerWorkQueue& queue) const;

 private:
  struct ConnectorState {
    const OutputPort* producer;
    ConnectorDebugState queue;
  };
  struct WindowState {
    const InputPort* port;
    std::vector<std::weak_ptr<Frame>> frames;  // a slow report must not keep buffers from their pools
  };
  struct HolderState {
    const NodeInputGroupHolder* holder;
    NodeInputGroupHolderDebugState run;  // without its frames
    std::vector<WindowState> windows_in_process;
    BlockingWork sequencer_blockers;
  };

  static HolderState CopyState(const NodeInputGroupHolder& holder);

  void WriteInputGroup(std::ostream& os, const HolderState& state, GraphRunnerWorkQueue& queue) const;
  void WriteInputPort(std::ostream& os, const InputPort& port) const;
  void WriteOutputs(std::ostream& os, const Node& node) const;

  const ProcessingGraph& graph_;
  absl::flat_hash_map<const InputPort*, ConnectorState> connector_states_;
  absl::flat_hash_map<const OutputPort*, OutputPortCounters> output_counters_;
  absl::flat_hash_map<const Node*, std::vector<HolderState>> holders_by_node_;
};

}  // namespace rezaz
