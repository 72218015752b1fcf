// A node whose ports, groups and work are whatever a test says.
#pragma once

#include <deque>
#include <functional>
#include <string>
#include <utility>

#include "rezaz/fabric/test_support/manual_graph.h"
#include "rezaz/fabric/test_support/test_payloads.h"

namespace rezaz {

class ScriptedNode : public Node {
 public:
  explicit ScriptedNode(std::string_view name, StartStopConfiguration options = {}) : Node(name, false, options) {}

  using Node::AddInputGroup;
  using Node::AddNamedInputGroup;

  // Connected to `output`, and in no group yet.
  InputPort* AddInput(std::string name, const OutputProxy& output, WindowParams window = {}) {
    InputPort* const port = &inputs_.emplace_back(std::move(name), output.port()->frame_type_pattern(), window);
    PortProxy::ConnectOrDie({this, port}, output);
    return port;
  }
  TypedOutputPort<TestValue>* AddOutput(std::string name, InputPort* source) {
    return &outputs_.emplace_back(std::move(name), *source);
  }

  std::string GetClassName() const override { return "ScriptedNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override { return process(inputs); }
  Status ProcessInputEarly(const InputFrameMap&) override {
    ++early_runs;
    return OkStatus();
  }

  std::function<Status(const InputFrameMap&)> process = [](const InputFrameMap&) { return OkStatus(); };
  Status start_and_stop_status;
  int early_runs = 0;

 private:
  Status StartImpl() override { return start_and_stop_status; }
  Status StopImpl() override { return start_and_stop_status; }

  std::deque<InputPort> inputs_;
  std::deque<TypedOutputPort<TestValue>> outputs_;
};

}  // namespace rezaz
