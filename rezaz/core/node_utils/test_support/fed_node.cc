#include "rezaz/core/node_utils/test_support/fed_node.h"

namespace rezaz {

FedNode::Feeds::Feeds(const std::vector<InputPort*>& inputs, std::shared_ptr<TimeDomain> domain)
    : Node("feeds"), source(std::move(domain)) {
  std::vector<OutputPort*> outputs;
  for (const InputPort* input : inputs) {
    ports[input] = std::make_unique<OutputPort>(input->name(), input->frame_type_pattern(), source);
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
    PortProxy::ConnectOrDie(InputProxy(node.get(), input), OutputProxy(feeds_.get(), feeds_->ports[input].get()));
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
