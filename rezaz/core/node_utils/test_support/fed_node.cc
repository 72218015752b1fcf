#include "rezaz/core/node_utils/test_support/fed_node.h"

#include "rezaz/fabric/test_support/pairing_node.h"

namespace rezaz {

FedNode::Feeds::Feeds(const std::vector<InputPort*>& inputs, std::shared_ptr<TimeDomain> domain)
    : Node("feeds"), source(std::move(domain)) {
  std::vector<OutputPort*> outputs;
  for (const InputPort* input : inputs) {
    const FrameTypePattern& pattern = input->frame_type_pattern();
    ports[input] = std::make_unique<OutputPort>(
        input->name(), pattern.IsMulticamPattern() ? pattern.GetPerCameraPattern() : pattern, source);
    outputs.push_back(ports[input].get());
  }
  AddInputGroup({}, outputs);
}

FedNode::FedNode(const std::shared_ptr<Node>& node, const std::vector<std::pair<InputProxy, OutputProxy>>& edges,
                 std::shared_ptr<TimeDomain> domain) {
  graph.AddNode(node);
  std::vector<InputPort*> inputs = node->input_ports();
  for (const auto& [input, output] : edges) {
    std::erase(inputs, input.port());
    if (output.node()->graph() == nullptr) graph.AddNode(output.node()->shared_from_this());
  }
  feeds_ = graph.Add<Feeds>(inputs, std::move(domain));
  for (InputPort* input : inputs) {
    const InputProxy consumer(node.get(), input);
    const OutputProxy feed(feeds_.get(), feeds_->ports[input].get());
    if (input->frame_type_pattern().IsMulticamPattern()) {
      const auto pair = graph.Add<PairingNode>(*input);
      pair->ConnectTo(consumer);
      PortProxy::ConnectOrDie({pair->lead(), pair->follower()}, feed);  // both cameras send the same
    } else {
      PortProxy::ConnectOrDie(consumer, feed);
    }
  }
  for (const auto& [input, output] : edges) PortProxy::ConnectOrDie(input, output);
  for (OutputPort* output : node->output_ports()) {
    sinks_[output] = graph.AddSink({node.get(), output}, {.asynchronous = true});
  }
  graph.StartAll();
}

void FedNode::Advance(int frames, PowerMode mode) {
  for (int i = 0; i < frames; ++i, ++next_frame_, mode = PowerMode::kUndefined) {
    for (const auto& [input, port] : feeds_->ports) {
      if (port->GetCounters().last_frame_produced == next_frame_) continue;
      if (port->is_dpm_port()) {
        port->Send(std::make_shared<DpmFrame>(port->GetTimeDomain(), next_frame_, mode, PowerModeUpdateInfo()));
      } else {
        port->SendOwnDrop(next_frame_, nullptr);
      }
    }
    graph.RunUntilIdle();
  }
}

const std::vector<std::shared_ptr<Frame>>& FedNode::Sent(const OutputProxy& output) const {
  return sinks_.at(output.port())->frames;
}

std::string FedNode::Pattern(const OutputProxy& output) const {
  std::string pattern;
  for (const auto& frame : Sent(output)) pattern += frame->IsFrameDrop() ? '-' : 'x';
  return pattern;
}

}  // namespace rezaz
