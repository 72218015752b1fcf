// Switches a branch of a graph on or off for each request: the request's frames pass as they are while the condition
// holds, and become drops otherwise.
#pragma once

#include <deque>

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "rezaz/core/conditional/request_condition.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/ports/request_input_port.h"

namespace rezaz {

class ConditionalNode : public Node {
 public:
  // `num_ports` pairs of ports carry any payload, finished or not; without `forward_request` there must be one.
  // `window_size` is the frames of a batch, each of which is decided by itself.
  static StatusOr<std::shared_ptr<ConditionalNode>> Make(std::string_view name, int32_t num_ports, bool forward_request,
                                                         RequestCondition condition, int32_t window_size);

  ConditionalNode(std::string_view name, int32_t num_ports, bool forward_request, RequestCondition condition,
                  int32_t window_size);

  InputProxy request() { return ProxyOf(this, request_); }
  OutputProxy request_output() { return ProxyOf(this, request_output_); }

  // An index out of range is fatal.
  InputProxy input(size_t index);
  OutputProxy output(size_t index);

  std::string GetClassName() const override { return "ConditionalNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  const bool forward_request_;
  const RequestCondition condition_;
  RequestInputPort request_;
  TypedOutputPort<RequestPayload> request_output_{"request", request_};
  std::deque<InputPort> inputs_;
  std::deque<OutputPort> outputs_;
};

}  // namespace rezaz
