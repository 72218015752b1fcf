// What a frame costs that is routed between two cameras, in hops of a plain chain: at most ten.
#include <benchmark/benchmark.h>

#include "rezaz/api/test_support/benchmark_references.h"
#include "rezaz/core/multicam/routing/multicam_routing_node.h"
#include "rezaz/fabric/test_support/manual_graph.h"

namespace rezaz {
namespace {

constexpr int kFrames = 2000;

struct Marked {
  int64_t mark;
};

// Sends a new frame with a copy of the payload instead of handing on the one it got, so a hop
// includes the making of a frame.
class PassingNode : public Node {
 public:
  explicit PassingNode(std::string_view name) : Node(name) { AddInputGroup({&input}, {&output}); }
  std::string GetClassName() const override { return "PassingNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override {
    const Frame& frame = *At(inputs.frames, &input).front().frame();
    output.SendPayload(frame.GetAbsoluteFrameNumber(), Marked(**frame.GetPayload<Marked>()));
    return OkStatus();
  }

  // Must be declared before output, which is constructed from it.
  TypedInputPort<Marked> input{"input"};
  TypedOutputPort<Marked> output{"output", input};
};

// The time of one step through a graph, taken over a chain of 20 nodes so that the source's own
// send weighs little in the result. Each call runs until idle, so there is one frame in the chain
// at a time.
double SecondsPerPlainHop() {
  constexpr int kLength = 20;
  ManualGraph graph;
  const auto source = graph.Add<SourceNode<Marked>>("source");
  OutputPort* end = &source->port;
  for (int i = 0; i < kLength; ++i) {
    const auto node = graph.Add<PassingNode>("node" + std::to_string(i));
    CHECK_EQ(graph.Connect(end, &node->input), OkStatus());
    end = &node->output;
  }
  graph.StartAll();
  int64_t frame = 0;
  return SecondsPerCall(kFrames,
                        [&] {
                          source->port.SendPayload(frame, Marked{frame});
                          ++frame;
                          graph.RunUntilIdle();
                        }) /
         kLength;
}

// The follower's frames go to the lead, whose own go nowhere, as the turns of autofocus do.
void RoutedFrame(benchmark::State& state) {
  using enum MulticamRole;
  constexpr auto kGroup = MulticamInputPortGroupId::kTestFeatureNodeGroup0;
  const std::set<uint32_t> cameras = {2, 4};
  ManualGraph graph;
  // With the delay of 1, camera 2 gets for request 5 the frame that camera 4 made for request 4,
  // while camera 4 gets a drop.
  const auto node = graph.Add<MulticamRoutingNode>(
      "routing", MulticamRoutingNode::Options(), cameras,
      MulticamRoutingConfig{{kGroup,
                             {.ports_per_camera = {{2, {"port"}}, {4, {"port"}}},
                              .rule = {.feedback_settings = FeedbackSettings{kFollower, kLeader, 1}}}}});
  std::vector<std::shared_ptr<SourceNode<Marked>>> sources;
  for (const uint32_t camera : cameras) {
    const auto domain = std::make_shared<CameraTimeDomain>(camera);
    for (const InputProxy& input : {node->GetRequestInput(camera), node->GetInput(camera, kGroup, "port")}) {
      sources.push_back(graph.Add<SourceNode<Marked>>("source" + std::to_string(sources.size()), domain));
      PortProxy::ConnectOrDie(input, sources.back()->output());
    }
    graph.AddSink(node->GetOutput(kGroup, "port", camera));
  }
  graph.StartAll();

  int64_t frame = 0;
  const auto route = [&] {
    const Frame::MulticamState cameras_of_request = {2, 4, frame};
    // Both cameras take part in every request here, so their own numbers equal the logical
    // camera's and one counter serves all four sources.
    for (const auto& source : sources) {
      source->port.SendPayload(frame, Marked{frame}, StatusOr<Frame::MulticamState>(cameras_of_request));
    }
    ++frame;
    graph.RunUntilIdle();
  };
  for (auto _ : state) route();
  // Measured apart from the loop above, by a further run of route that goes on from the same
  // counter, since an output waits for the number after its last. Divided by the two cameras
  // because each request makes both outputs send.
  state.counters["hops"] = SecondsPerCall(kFrames, route) / cameras.size() / SecondsPerPlainHop();
}
BENCHMARK(RoutedFrame)->Iterations(kFrames)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace rezaz
