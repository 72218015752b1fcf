// A graph without threads, and nodes to stand before and behind the node that a test is about:
//
//   ManualGraph graph;
//   auto source = graph.Add<SourceNode<Image>>("source");
//   auto node = graph.Add<SharpnessNode>("sharpness", SharpnessNodeSpec());
//   auto sink = graph.AddSink(node->sharpness());
//   PortProxy::ConnectOrDie(node->yuv_image(), source->output());
//   graph.StartAll();
//   source->port.SendPayload(0, image);
//   graph.RunUntilIdle();  // sink->frames has what came of it
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/fabric/graph/processing_graph.h"
#include "rezaz/fabric/node/node_input_group_holder.h"
#include "rezaz/fabric/node/node_instance_sequencer.h"
#include "rezaz/fabric/ports/port_proxy.h"

namespace rezaz {

// The frames of one camera.
class CameraTimeDomain : public TimeDomain {
 public:
  explicit CameraTimeDomain(uint32_t camera) : TimeDomain("camera" + std::to_string(camera)), camera_(camera) {}
  uint32_t GetId() const override { return camera_; }

 private:
  const uint32_t camera_;
};

// Has a port that the test sends on.
template <typename T>
class SourceNode : public Node {
 public:
  explicit SourceNode(std::string_view name, std::shared_ptr<TimeDomain> domain = std::make_shared<CameraTimeDomain>(0),
                      FrameTypePattern pattern = FrameTypePattern::For<T>())
      : Node(name), source(std::move(domain)), port("output", source, std::move(pattern)) {
    AddInputGroup({}, {&port});
  }

  OutputProxy output() { return {this, &port}; }
  std::string GetClassName() const override { return "SourceNode"; }
  bool IsSourceNode() const override { return true; }

  TimeDomainHolder source;
  TypedOutputPort<T> port;
};

// Keeps every frame that it gets.
class SinkNode : public Node {
 public:
  SinkNode(std::string_view name, FrameTypePattern pattern, WindowParams window = {})
      : Node(name), port("input", std::move(pattern), window) {
    AddInputGroup({&port}, {});
  }

  InputProxy input() { return {this, &port}; }
  std::string GetClassName() const override { return "SinkNode"; }

  Status ProcessInput(const InputFrameMap& inputs) override {
    ASSIGN_OR_RETURN(const RelFrameBundle* window, GetRelFrameBundle(port, inputs));
    for (const RelFrame& entry : *window) frames.push_back(entry.frame());
    return OkStatus();
  }

  InputPort port;
  std::vector<std::shared_ptr<Frame>> frames;
};

// Ready groups wait until a thread of the test runs them. Whatever fails is fatal, as it is under a runner.
class ManualGraph : public ProcessingGraph {
 public:
  explicit ManualGraph(std::shared_ptr<RequestOverrideTracker> tracker = nullptr)
      : ProcessingGraph(nullptr, std::move(tracker), {}, "graph", nullptr, /*force_async_start=*/false) {}
  ~ManualGraph() override {
    if (started_) StopAll();
  }

  template <typename N, typename... Args>
  std::shared_ptr<N> Add(Args&&... args) {
    auto node = std::make_shared<N>(std::forward<Args>(args)...);
    AddNode(node);
    return node;
  }

  std::shared_ptr<SinkNode> AddSink(const OutputProxy& output, WindowParams window = {}) {
    auto sink = Add<SinkNode>(output.port()->name() + "_sink", output.port()->frame_type_pattern(), window);
    PortProxy::ConnectOrDie(sink->input(), output);
    return sink;
  }

  // Frames flow from now on, but no node has started. The first call finalizes the graph.
  void StartEdges() {
    if (!std::exchange(finalized_, true)) CHECK_EQ(Finalize(), OkStatus());
    for (const auto& edge : GetEdges()) CHECK_EQ(edge->Start(), OkStatus());
    started_ = true;
  }

  void StartAll() {
    StartEdges();
    for (const auto& node : GetNodes()) CHECK_EQ(node->Start(/*allow_no_ready_observers=*/false), OkStatus());
  }

  void StopAll() {
    CHECK_EQ(Stop(), OkStatus());
    started_ = false;
    const MutexLock lock(mutex_);
    ready_.clear();
  }

  // Runs the group that became ready first; false when there is none.
  bool RunOne() {
    NodeInputGroupHolder* holder = nullptr;
    {
      MutexLock lock(mutex_);
      if (ready_.empty()) return false;
      holder = ready_.front();
      ready_.pop_front();
    }
    CHECK_EQ(holder->Run().status(), OkStatus());
    if (!holder->IsAlwaysReady()) holder->MaybeSignalReady(NodeInputGroupHolder::Reason::kNodeReady);
    return true;
  }

  // Returns the number of runs.
  int RunUntilIdle() {
    int runs = 0;
    while (RunOne()) ++runs;
    return runs;
  }

  std::string GetClassName() const override { return "ManualGraph"; }
  bool AreNodeInstanceSequencersEnabled() const override { return true; }

  void OnNodeAndInputBecameReady(NodeInputGroupHolder* holder) override {
    MutexLock lock(mutex_);
    ready_.push_back(holder);
  }
  void OnNodeInputGroupEarlyProcessLimitReached(NodeInputGroupHolder*) override { ++early_limits_reached; }

  int early_limits_reached = 0;

 private:
  bool finalized_ = false;
  bool started_ = false;
  Mutex mutex_;
  std::deque<NodeInputGroupHolder*> ready_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
