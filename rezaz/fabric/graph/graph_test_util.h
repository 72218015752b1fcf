// Small real nodes, a graph to put them in and a runner for it; for tests and benchmarks of the graph runtime.
//
//   TestGraph graph;
//   TestSource& source = graph.AddSource("source");
//   graph.Add("sink", {.on_process = ...}, source.output());
//   RunnerRig rig(graph);
//   rig.runner().StartGraph();
//   source.SendNext();
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/fabric/graph/graph_runner.h"
#include "rezaz/fabric/graph/graph_runner_deferring_work_queue.h"
#include "rezaz/fabric/graph/graph_runner_priority_queue.h"
#include "rezaz/fabric/node/node.h"
#include "rezaz/fabric/node/node_input_group_holder.h"

namespace rezaz {

struct TestPayload {
  int64_t value = 0;
  std::shared_ptr<SoftwareFence> pending = nullptr;

  Fence* GetFence() const { return pending.get(); }
};

class TestTimeDomain : public TimeDomain {
 public:
  explicit TestTimeDomain(uint32_t camera) : TimeDomain(StrCat("camera", camera)), camera_(camera) {}
  uint32_t GetId() const override { return camera_; }

 private:
  const uint32_t camera_;
};

// Sends frames whose value is their number, from one thread at a time.
class TestSource : public Node {
 public:
  TestSource(std::string_view name, uint32_t camera)
      : Node(name), time_domain_(std::make_shared<TestTimeDomain>(camera)) {
    AddInputGroup({}, {&output_});
  }
  std::string GetClassName() const override { return "TestSource"; }
  bool IsSourceNode() const override { return true; }

  OutputPort* output() { return &output_; }
  void SendNext(std::shared_ptr<SoftwareFence> pending = nullptr) {
    const int64_t number = next_frame_number_++;
    output_.SendPayload(number, TestPayload{number, std::move(pending)});
  }

 private:
  Status StopImpl() override {
    next_frame_number_ = 0;
    return OkStatus();
  }

  TimeDomainHolder time_domain_;
  TypedOutputPort<TestPayload> output_{"out", time_domain_};
  int64_t next_frame_number_ = 0;
};

// One run of a TestNode.
struct TestRun {
  size_t group;
  int64_t frame_number;
  std::optional<TestPayload> payload;  // of the first input; empty for a drop. The node sends what it then is.
};

struct TestNodeSpec {
  std::vector<std::vector<WindowParams>> groups = {{WindowParams()}};  // the inputs of each; each has one output
  bool instance_parallelizable = false;
  SchedulingParams scheduling = {};
  StartStopConfiguration start_options = {};
  std::shared_ptr<Allocator> allocator = nullptr;
  std::function<Status()> on_start = OkStatus;
  std::function<Status()> on_stop = OkStatus;
  std::function<Status(TestRun&)> on_process = nullptr;
};

// Each group passes on the newest frame of its first input. Ports are named "in0", "in1", ... and "out0", ...
class TestNode : public Node {
 public:
  TestNode(std::string_view name, TestNodeSpec spec)
      : Node(name, spec.instance_parallelizable, spec.allocator, spec.start_options), spec_(std::move(spec)) {
    for (const std::vector<WindowParams>& windows : spec_.groups) {
      std::vector<InputPort*> inputs;
      for (const WindowParams& window : windows) {
        inputs.push_back(&inputs_.emplace_back(StrCat("in", inputs_.size()), window));
      }
      first_inputs_.push_back(inputs.front());
      AddInputGroup(inputs, {&outputs_.emplace_back(StrCat("out", outputs_.size()), *inputs.front())},
                    spec_.scheduling);
    }
  }
  std::string GetClassName() const override { return "TestNode"; }

  InputPort* input(size_t index = 0) { return &inputs_[index]; }
  OutputPort* output(size_t group = 0) { return &outputs_[group]; }

  Status ProcessInput(const InputFrameMap& inputs) override {
    size_t group = 0;
    while (!inputs.frames.contains(first_inputs_[group])) ++group;
    const Frame& frame = *At(inputs.frames, first_inputs_[group]).back().frame();
    TestRun run{group, frame.GetAbsoluteFrameNumber(), std::nullopt};
    if (frame.IsUsable()) run.payload = TestPayload{(*frame.GetPayload<TestPayload>())->value};
    if (spec_.on_process) RETURN_IF_ERROR(spec_.on_process(run));
    if (run.payload.has_value()) {
      outputs_[group].SendPayload(run.frame_number, *std::move(run.payload));
    } else {
      outputs_[group].SendDrop(run.frame_number);
    }
    return OkStatus();
  }
  Status ProcessInputEarly(const InputFrameMap& inputs) override { return ProcessInput(inputs); }

 private:
  Status StartImpl() override { return spec_.on_start(); }
  Status StopImpl() override { return spec_.on_stop(); }

  const TestNodeSpec spec_;
  std::deque<TypedInputPort<TestPayload>> inputs_;
  std::deque<TypedOutputPort<TestPayload>> outputs_;
  std::vector<const InputPort*> first_inputs_;
};

class TestGraph : public ProcessingGraph {
 public:
  explicit TestGraph(std::string_view name = "test_graph", std::vector<uint32_t> camera_start_priority = {},
                     bool force_async_start = false, std::shared_ptr<ExternalTaskController> task_controller = nullptr)
      : ProcessingGraph(nullptr, nullptr, std::move(camera_start_priority), name, std::move(task_controller),
                        force_async_start) {}
  using ProcessingGraph::set_timeouts;
  std::string GetClassName() const override { return "TestGraph"; }
  FrameworkEntryPoint* GetRequestInjector() override { return entry_point; }
  bool AreNodeInstanceSequencersEnabled() const override { return sequencers_enabled; }

  TestSource& AddSource(std::string_view name, uint32_t camera = 0) {
    const auto source = std::make_shared<TestSource>(name, camera);
    AddNode(source);
    return *source;
  }

  // Connects the node's first inputs to the producers.
  template <typename... Producers>
  TestNode& Add(std::string_view name, TestNodeSpec spec, Producers*... producers) {
    const auto node = std::make_shared<TestNode>(name, std::move(spec));
    AddNode(node);
    size_t index = 0;
    for (OutputPort* producer : std::vector<OutputPort*>{producers...}) {
      CHECK_EQ(Connect(producer, node->input(index++)), OkStatus());
    }
    return *node;
  }

  NodeInputGroupHolder* FindHolder(std::string_view name) const {
    for (const auto& holder : GetInputGroupHolders()) {
      if (holder->name() == name) return holder.get();
    }
    LOG(FATAL) << "No input group " << name;
  }

  FrameworkEntryPoint* entry_point = nullptr;
  bool sequencers_enabled = false;
};

struct RunnerRigSpec {
  bool priority_queue = false;
  SchedulingConfiguration scheduling = {};
  CpaHandle analyzer = nullptr;
  CommonProfilerAdapter* processing_profiler = nullptr;
  CommonProfilerAdapter* latency_profiler = nullptr;
};

// Finalises the graph and gives it a runner, as a session does. Stops it at the end.
class RunnerRig {
 public:
  explicit RunnerRig(ProcessingGraph& graph, const RunnerRigSpec& spec = {}) {
    CHECK_EQ(graph.Finalize(), OkStatus());
    const auto translator = std::make_shared<GraphRunnerScheduleTranslator>(
        spec.scheduling.scheduling_flags, spec.scheduling.thread_configs, spec.scheduling.scheduling_tuner_enabled);
    std::unique_ptr<GraphRunnerWorkQueue> queue = std::make_unique<GraphRunnerPriorityQueue>();
    if (!spec.priority_queue) {
      queue = std::make_unique<GraphRunnerDeferringWorkQueue>(
          translator, spec.scheduling.thread_configs, graph, &thread_pool_,
          [](const auto&, int64_t frame_number) { return static_cast<uint32_t>(frame_number); }, spec.analyzer);
    }
    runner_ = *GraphRunner::Create(&graph, &thread_pool_, /*shrink_thread_pool=*/true, std::move(queue), spec.analyzer,
                                   spec.processing_profiler, spec.latency_profiler, spec.scheduling.affinity_map,
                                   std::make_shared<GraphConfiguration>(), translator);
  }
  ~RunnerRig() {
    if (runner_->IsRunning()) CHECK_EQ(runner_->StopGraph(/*flush=*/true), OkStatus());
  }

  GraphRunner& runner() { return *runner_; }
  ThreadPool& thread_pool() { return thread_pool_; }

 private:
  ThreadPool thread_pool_{1, "TestRunner"};
  std::shared_ptr<GraphRunner> runner_;
};

}  // namespace rezaz
