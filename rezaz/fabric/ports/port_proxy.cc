/*
 * Pairs a port with its node and an enabled flag, so that graph code can connect optional nodes
 * without testing for them each time. A connection is made by the graph of the consumer's node,
 * and a disabled end on either side turns the call into a successful no-op. The variants differ in
 * how they treat errors: some return the status, the OrDie ones end the process.
 */
#include "rezaz/fabric/ports/port_proxy.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/fabric/graph/processing_graph.h"
#include "rezaz/fabric/node/node.h"

namespace rezaz {
namespace {

ProcessingGraph& GraphOf(const Node& node) {
  // A node must have been added to a graph before its inputs can be connected; otherwise this is
  // fatal.
  ProcessingGraph* const graph = node.graph();
  CHECK(graph) << "Node " << node.GetInstanceName() << " does not have a parent graph";
  return *graph;
}

}  // namespace

OutputProxy::OutputProxy(Node* node, OutputPort* port, bool enabled) : node_(node), port_(port), enabled_(enabled) {
  CHECK(node_);
  CHECK(port_);
}

std::string OutputProxy::DebugStr() const {
  return BuildRezazDebugStr("OutputProxy", {{"port", port_->GetFullInstanceName()}});
}

InputProxy::InputProxy(Node* node, InputPort* port, bool enabled) : node_(node), port_(port), enabled_(enabled) {
  CHECK(node_);
  CHECK(port_);
}

Status InputProxy::ConnectIfEnabled(const OutputProxy& output) const {
  if (!enabled_ || !output.enabled()) return OkStatus();
  return GraphOf(*node_).Connect(output.port(), port_);
}

Status InputProxy::MulticamConnectIfEnabled(const OutputProxy& output, int32_t max_num_followers) const {
  if (!enabled_ || !output.enabled()) return OkStatus();
  // Zero followers are allowed. The check comes after the enabled test, so a disabled connection
  // returns before its count is looked at.
  CHECK_GE(max_num_followers, 0) << "Negative max number of followers provided.";
  return GraphOf(*node_).MulticamConnect(output.port(), port_, max_num_followers);
}

std::string InputProxy::DebugStr() const {
  return BuildRezazDebugStr("InputProxy", {{"port", port_->GetFullInstanceName()}});
}

Status ConnectIfEnabled(const InputProxyList& inputs, const OutputProxy& output) {
  for (const InputProxy& input : inputs) {
    // Stops at the first error; inputs connected before it stay connected.
    RETURN_IF_ERROR(input.ConnectIfEnabled(output));
  }
  return OkStatus();
}

Status PortProxy::ConnectIfEnabled(const InputProxy& input, const OutputProxy& output) {
  return input.ConnectIfEnabled(output);
}

void PortProxy::ConnectOrDie(const InputProxy& input, const OutputProxy& output) {
  // A skipped connection returns OkStatus too, so a disabled end is not fatal here.
  CHECK_EQ(input.ConnectIfEnabled(output), OkStatus()) << "Failed to connect nodes";
}

void PortProxy::ConnectOrDie(const InputProxyList& inputs, const OutputProxy& output) {
  for (const InputProxy& input : inputs) ConnectOrDie(input, output);
}

}  // namespace rezaz
