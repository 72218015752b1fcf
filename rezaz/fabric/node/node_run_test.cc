#include "rezaz/fabric/node/node_run.h"

#include <functional>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/fabric/test_support/manual_graph.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;

struct Number {
  int value = 0;
};

// Works in batches of three and does what the test says.
class BatchNode : public Node {
 public:
  explicit BatchNode(std::string_view name) : Node(name) { AddInputGroup({&input}, {&first, &second}); }
  std::string GetClassName() const override { return "BatchNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override {
    NodeRun run(*this, inputs, input);
    return run.Finish(work(run));
  }

  std::function<Status(NodeRun&)> work;
  TypedInputPort<Number> input{"input", {.size = 4, .skip = 3, .offset = -1}};
  TypedInputPort<Number> unused_input{"unused_input"};
  TypedOutputPort<Number> first{"first", input};
  TypedOutputPort<Number> second{"second", input};
  TypedOutputPort<Number> unused_output{"unused_output", input};
};

class NodeRunTest : public testing::Test {
 protected:
  NodeRunTest() {
    PortProxy::ConnectOrDie(InputProxy(node_.get(), &node_->input), source_->output());
    graph_.StartAll();
  }

  void SendBatch(int64_t first) {
    for (int64_t number = first; number < first + 3; ++number) {
      source_->port.SendPayload(number, Number{10 + static_cast<int>(number)},
                                Frame::MulticamState{.lead_camera_id = 2, .multicam_frame_number = 100 + number});
    }
    graph_.RunUntilIdle();
  }

  // -1 for a drop.
  static std::vector<int> Values(const SinkNode& sink) {
    std::vector<int> values;
    for (const auto& frame : sink.frames) {
      EXPECT_EQ(frame->GetAbsoluteFrameNumber(), std::ssize(values));
      values.push_back(frame->IsFrameDrop() ? -1 : (*frame->GetPayload<Number>())->value);
    }
    return values;
  }

  ManualGraph graph_;
  const std::shared_ptr<SourceNode<Number>> source_ = graph_.Add<SourceNode<Number>>("source");
  const std::shared_ptr<BatchNode> node_ = graph_.Add<BatchNode>("node");
  const std::shared_ptr<SinkNode> first_ = graph_.AddSink({node_.get(), &node_->first});
  const std::shared_ptr<SinkNode> second_ = graph_.AddSink({node_.get(), &node_->second});
};

TEST_F(NodeRunTest, FillsWhatAFailedRunLeftOutAndKeepsEachFramesState) {
  node_->work = [&](NodeRun& run) {
    EXPECT_EQ(run.Get(node_->unused_input), nullptr);
    run.Send(node_->unused_output, Number{});
    run.Send(node_->first, *run.Get(node_->input, 2), 1);
    node_->second.SendPayload(run.frame_number(), Number{7});
    return UnavailableError("busy");
  };
  SendBatch(0);
  SendBatch(3);
  EXPECT_THAT(Values(*first_), ElementsAre(-1, 11, -1, -1, 14, -1));
  EXPECT_THAT(Values(*second_), ElementsAre(7, -1, -1, 7, -1, -1));
  EXPECT_EQ(node_->unused_output.GetCounters().total_frames, 0u);
  for (const auto& frame : first_->frames) {
    EXPECT_EQ((*frame->GetMulticamState())->multicam_frame_number, 100 + frame->GetAbsoluteFrameNumber());
  }
}

TEST_F(NodeRunTest, ForwardsFramesAndSendsOnePayloadToTheBatch) {
  node_->work = [&](NodeRun& run) {
    run.SetMulticamState(Frame::MulticamState{.multicam_frame_number = 50});
    run.Send(node_->first, std::shared_ptr<Number>(), 0);
    run.Forward(node_->first, *run.GetFrame(node_->input, 1), 2);
    run.SendToBatch(node_->second, Number{5});
    return OkStatus();
  };
  SendBatch(0);
  EXPECT_THAT(Values(*first_), ElementsAre(-1, -1, 10));
  EXPECT_EQ((*first_->frames[2]->GetMulticamState())->multicam_frame_number, 52);
  EXPECT_THAT(Values(*second_), ElementsAre(5, 5, 5));
}

}  // namespace
}  // namespace rezaz
