#include "rezaz/utils/profiling/full/graph_description.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/profiling/camera_performance_data.pb.h"
#include "rezaz/api/profiling/port_key_hash.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/fabric/connector/connector.h"
#include "rezaz/fabric/graph/processing_graph.h"
#include "rezaz/fabric/node/node_input_group_holder.h"

namespace rezaz {
namespace {

enum class SlackClass : uint32_t { kInvalid = 0, kNone = 1, kAlwaysReady = 2, kSome = 4 };

SlackClass ClassifySlack(int32_t slack) {
  if (slack < 0) return SlackClass::kInvalid;
  if (slack == 0) return SlackClass::kNone;
  return slack == WindowParams::kAlwaysReady ? SlackClass::kAlwaysReady : SlackClass::kSome;
}

void Fill(const WindowParams& window, GraphRepresentation::Connection& out) {
  out.set_window_size(window.size);
  out.set_window_skip(window.skip);
  out.set_window_offset(window.offset.GetValue());
  out.set_slack_class(EnumToValue(ClassifySlack(window.acceptable_slack)));
  out.set_asynchronous(window.asynchronous);
  out.set_slack(window.acceptable_slack);
}

}  // namespace

GraphRepresentation DescribeGraph(const ProcessingGraph& graph) {
  GraphRepresentation description;
  description.set_name(graph.GetInstanceName());
  absl::flat_hash_map<const Node*, GraphRepresentation::Node*> nodes;
  for (const std::shared_ptr<Node>& node : graph.GetNodes()) {
    nodes[node.get()] = description.add_nodes();
    nodes[node.get()]->set_name(node->GetInstanceName());
  }

  absl::flat_hash_map<const Printable*, std::string> node_of_port;
  for (const std::shared_ptr<NodeInputGroupHolder>& holder : graph.GetInputGroupHolders()) {
    GraphRepresentation::Node& node = *At(nodes, holder->node().get());
    GraphRepresentation::InputGroup& group = *node.add_input_groups();
    group.set_name(holder->key().group_name());
    group.set_camera_id(TimeDomain::CameraOf(holder->key().camera_id()));
    for (const InputPort* port : holder->group().input_ports) {
      group.add_input_ports(port->name());
      node_of_port[port] = node.name();
    }
    for (const OutputPort* port : holder->group().output_ports) {
      group.add_output_ports(port->name());
      node_of_port[port] = node.name();
    }
  }

  for (const std::shared_ptr<Connector>& edge : graph.GetEdges()) {
    GraphRepresentation::Connection& connection = *description.add_connections();
    connection.set_from_node(node_of_port[edge->GetOutputPort()]);
    connection.set_from_port(edge->GetOutputPort()->name());
    connection.set_to_node(node_of_port[edge->GetInputPort()]);
    connection.set_to_port(edge->GetInputPort()->name());
    Fill(edge->GetInputPort()->window_params(), connection);
  }
  return description;
}

PortKeyTable::PortKeyTable(const GraphRepresentation& graph) {
  for (const GraphRepresentation::Node& node : graph.nodes()) {
    for (const GraphRepresentation::InputGroup& group : node.input_groups()) {
      for (const std::string& port : group.output_ports()) {
        output_ports_.try_emplace(PortKeyHash(port, node.name()), PortKey{node.name(), port});
      }
      for (const std::string& port : group.input_ports()) {
        input_ports_.try_emplace(PortKeyHash(port, node.name()), PortKey{node.name(), port});
      }
    }
  }
}

PortKey PortKeyTable::LookupPortKey(uint64_t port_id, bool output) const {
  const auto& ports = output ? output_ports_ : input_ports_;
  if (const auto found = ports.find(port_id); found != ports.end()) return found->second;
  LOG_EVERY_N_SEC(ERROR, 5) << "[CPA] " << (output ? "Output" : "Input") << " Port key hash not found: " << port_id;
  return {.node_name = "", .port_name = StrCat(port_id)};
}

std::vector<FramePortEntry> PortKeyTable::BuildFramePortTable(const FrameRecord& frame) const {
  std::vector<FramePortEntry> table;
  absl::flat_hash_map<uint64_t, size_t> rows;
  const auto entry_of = [&](uint64_t port_id) -> FramePortEntry& {
    const auto [row, is_new] = rows.try_emplace(port_id, table.size());
    if (is_new) table.push_back({.port = LookupPortKey(port_id, /*output=*/true)});
    return table[row->second];
  };
  for (const PortEvent& sent : frame.port_sends) {
    FramePortEntry& entry = entry_of(sent.port_id);
    entry.send_time = sent.time;
    entry.dropped = sent.flag;
  }
  for (const PortEvent& done : frame.port_outputs) {
    FramePortEntry& entry = entry_of(done.port_id);
    entry.completion_time = done.time;
    entry.failed = done.flag;
  }
  return table;
}

}  // namespace rezaz
