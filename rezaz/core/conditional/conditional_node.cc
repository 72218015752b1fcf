/*
 * Gates pairs of ports by a condition on the request. ProcessInput walks the batch, asks
 * condition_ about the request at each index, and routes the frames at that index to their
 * outputs, either as they are or as drops. Only the request's payload is read, so the decision
 * doesn't depend on the others being finished.
 */
#include "rezaz/core/conditional/conditional_node.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/fabric/node/node_run.h"

namespace rezaz {

StatusOr<std::shared_ptr<ConditionalNode>> ConditionalNode::Make(std::string_view name, int32_t num_ports,
                                                                 bool forward_request, RequestCondition condition,
                                                                 int32_t window_size) {
  const PerfTrace trace(0, "ConditionalNode::Make");
  // With neither a forwarded request nor a pair of ports the node would have no output at all.
  const int32_t kMinNumPorts = forward_request ? 0 : 1;
  CHECK_GE(num_ports, kMinNumPorts);
  CHECK(condition != nullptr);
  return std::make_shared<ConditionalNode>(name, num_ports, forward_request, std::move(condition), window_size);
}

ConditionalNode::ConditionalNode(std::string_view name, int32_t num_ports, bool forward_request,
                                 RequestCondition condition, int32_t window_size)
    : Node(name),
      forward_request_(forward_request),
      condition_(std::move(condition)),
      request_("request", MetadataAccessList(), {.size = window_size, .skip = window_size},
               /*skips_request_reprocessing=*/true) {
  std::vector<InputPort*> inputs = {&request_};
  std::vector<OutputPort*> outputs = EnabledOutputs({{&request_output_, forward_request}});
  // Asynchronous, so that a batch can run while the payloads on these ports are still unfinished.
  const WindowParams window = {.size = window_size, .skip = window_size, .asynchronous = true};
  for (int32_t i = 0; i < num_ports; ++i) {
    // A deque leaves its elements in place when it grows at the end, so the pointers collected
    // here stay valid; a vector could move them.
    inputs.push_back(&inputs_.emplace_back("input_" + std::to_string(i), FrameTypePattern(), window));
    outputs.push_back(&outputs_.emplace_back("output_" + std::to_string(i), FrameTypePattern(), request_));
  }
  AddInputGroup(inputs, outputs);
}

InputProxy ConditionalNode::input(size_t index) {
  CHECK_LT(index, inputs_.size());
  return {this, &inputs_[index]};
}

OutputProxy ConditionalNode::output(size_t index) {
  CHECK_LT(index, outputs_.size());
  return {this, &outputs_[index]};
}

Status ConditionalNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, request_);
  for (int32_t index = 0; index < run.batch_size(); ++index) {
    const RequestPayload* const request = run.Get(request_, index);
    // A dropped request closes the branch for its index, whatever the other inputs hold.
    const bool passes = request != nullptr && condition_(*request);
    // The frames themselves go on, so that they keep their routing and their original numbers.
    const auto route = [&](const InputPort& input, OutputPort& output) {
      const std::shared_ptr<Frame>& frame = inputs.frames.at(&input)[index].frame();
      // A frame that came in as a drop goes on as that drop, so an output can lack a payload even
      // where the condition holds.
      output.Send(passes ? frame : frame->MakeDropFrame());
    };
    if (forward_request_) route(request_, request_output_);
    for (size_t i = 0; i < inputs_.size(); ++i) route(inputs_[i], outputs_[i]);
  }
  return run.Finish();
}

}  // namespace rezaz
