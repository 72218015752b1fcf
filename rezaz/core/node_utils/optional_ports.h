// For nodes whose spec switches ports on and off. The condition of a port is written once, where its group is declared:
//
//   AddInputGroup(EnabledInputs({{&request_}, {&faces_, spec.enable_faces}}), EnabledOutputs({{&result_}}));
//   InputProxy faces() { return ProxyOf(this, faces_); }  // enabled when it is in a group
#pragma once

#include <initializer_list>
#include <vector>

#include "rezaz/fabric/node/node.h"
#include "rezaz/fabric/ports/port_proxy.h"

namespace rezaz {

template <typename Port>
struct OptionalPort {
  Port* port;
  bool enabled = true;
};

std::vector<InputPort*> EnabledInputs(std::initializer_list<OptionalPort<InputPort>> ports);
std::vector<OutputPort*> EnabledOutputs(std::initializer_list<OptionalPort<OutputPort>> ports);

InputProxy ProxyOf(Node* node, InputPort& port);
OutputProxy ProxyOf(Node* node, OutputPort& port);

}  // namespace rezaz
