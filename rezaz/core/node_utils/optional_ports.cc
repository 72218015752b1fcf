#include "rezaz/core/node_utils/optional_ports.h"

#include "absl/algorithm/container.h"

namespace rezaz {
namespace {

template <typename Port>
std::vector<Port*> SelectEnabled(std::initializer_list<OptionalPort<Port>> ports) {
  std::vector<Port*> selected;
  for (const auto& [port, enabled] : ports) {
    if (enabled) selected.push_back(port);
  }
  return selected;
}

}  // namespace

std::vector<InputPort*> EnabledInputs(std::initializer_list<OptionalPort<InputPort>> ports) {
  return SelectEnabled(ports);
}

std::vector<OutputPort*> EnabledOutputs(std::initializer_list<OptionalPort<OutputPort>> ports) {
  return SelectEnabled(ports);
}

InputProxy ProxyOf(Node* node, InputPort& port) {
  return {node, &port, absl::c_linear_search(node->input_ports(), &port)};
}

OutputProxy ProxyOf(Node* node, OutputPort& port) {
  return {node, &port, absl::c_linear_search(node->output_ports(), &port)};
}

}  // namespace rezaz
