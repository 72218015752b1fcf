/*
 * Drives input group holders through a graph that is worked by hand: the tests put payloads or
 * drops into source nodes, let the graph run until it is idle, and compare the number of runs and
 * the holder's own report with what was sent. Two sources in one time domain feed the two inputs
 * of a scripted node, whose process callback can look at the holder from inside a run. One test
 * lets threads send and run at the same time instead.
 */
#include "rezaz/fabric/node/node_input_group_holder.h"

#include <thread>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/fabric/node/scripted_node_test_util.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;

class NodeInputGroupHolderTest : public ::testing::Test {
 protected:
  // A node with one group, of the inputs `first_` and `second_`.
  std::shared_ptr<ScriptedNode> AddNode(WindowParams window = {}, StartStopConfiguration options = {}) {
    auto node = graph_.Add<ScriptedNode>("node", options);
    first_ = node->AddInput("first", a_->output(), window);
    second_ = node->AddInput("second", b_->output(), window);
    node->AddInputGroup({first_, second_}, {});
    return node;
  }

  void SendBoth(int64_t number) {
    a_->port.SendPayload(number, TestValue());
    b_->port.SendPayload(number, TestValue());
  }

  // The holder of the group added last; with several nodes, that of the last node.
  NodeInputGroupHolder& holder() { return *graph_.GetInputGroupHolders().back(); }

  ManualGraph graph_;
  const std::shared_ptr<SourceNode<TestValue>> a_ = graph_.Add<SourceNode<TestValue>>("a");
  // Takes over the domain of `a_`, since the ports of a group must share one; `a_` therefore has
  // to be declared first.
  const std::shared_ptr<SourceNode<TestValue>> b_ = graph_.Add<SourceNode<TestValue>>("b", a_->source.domain());
  InputPort* first_ = nullptr;
  InputPort* second_ = nullptr;
};

// With size 2 and skip 2, frames 0 to 4 fill the windows {0, 1} and {2, 3} and leave 4 waiting for
// 5: two runs. The second session expects the same numbers, so neither the count nor the run left
// over at the stop may survive into it.
TEST_F(NodeInputGroupHolderTest, RunsOnceForEachCompleteSetOfWindowsOfAStartedNode) {
  const auto node = AddNode({.size = 2, .skip = 2});
  for (int session = 0; session < 2; ++session) {
    graph_.StartEdges();
    for (int64_t number = 0; number < 5; ++number) SendBoth(number);
    // Two sets of windows are complete, but the node has not started and was given no early
    // processing.
    EXPECT_EQ(graph_.RunUntilIdle(), 0);
    ASSERT_OK(node->Start(false));
    EXPECT_EQ(graph_.RunUntilIdle(), 2);
    // A drop fills its place in a window as a payload does, yet `second` still lacks frame 5.
    a_->port.SendDrop(5);
    EXPECT_EQ(graph_.RunUntilIdle(), 0);
    // Two runs in steps of 2 put the next one at frame 4. The latest number stays 3, because no
    // run has taken the window of 4 and 5.
    EXPECT_EQ(holder().GetCurrentFrameNumber(), 4);
    EXPECT_EQ(holder().GetLatestReceivedFrameNumber(), 3);
    b_->port.SendDrop(5);  // ready, but stopped before it runs
    graph_.StopAll();
  }
}

TEST_F(NodeInputGroupHolderTest, RunsEarlyUntilTheNodeHasStarted) {
  // With a limit of 0 ms, the single early run is enough to reach it.
  const auto node = AddNode({}, {.allow_early_processing = EarlyProcessingConfig{.max_time_ms = 0}});
  graph_.StartEdges();
  SendBoth(0);
  EXPECT_EQ(graph_.RunUntilIdle(), 1);
  ASSERT_OK(node->Start(false));
  SendBoth(1);
  EXPECT_EQ(graph_.RunUntilIdle(), 1);
  EXPECT_EQ(node->early_runs, 1);
  EXPECT_EQ(graph_.early_limits_reached, 1);
}

TEST_F(NodeInputGroupHolderTest, ReportsWhatWentWrongAndKeepsNoFrames) {
  const auto node = AddNode();
  graph_.StartAll();
  // Called directly, before any frame has come. The refusal names both inputs, and it is not
  // counted: the count further down is 1 after the one real run.
  EXPECT_THAT(holder().Run(), StatusIs(StatusCode::kFailedPrecondition,
                                       ::testing::AllOf(HasSubstr("node.first"), HasSubstr("node.second"))));

  // Weak, so that the test does not keep the frame alive itself; it must expire once the run has
  // let go of its windows.
  std::weak_ptr<Frame> frame;
  node->process = [&](const InputFrameMap&) {
    frame = holder().GetDebugState().frames_in_process.at(first_).at(0);
    // The outer run has not ended, so a second one is refused even from the same thread.
    EXPECT_THAT(holder().Run(),
                StatusIs(StatusCode::kFailedPrecondition, HasSubstr("more than one thread in node:group1")));
    return InternalError("broken");
  };
  SendBoth(0);
  // The node's error comes back as it is, and the failed run still counts, which moves the group
  // on to the next frame.
  EXPECT_THAT(holder().Run(), StatusIs(StatusCode::kInternal, "broken"));
  EXPECT_EQ(holder().GetDebugState().processed_count, 1);
  EXPECT_EQ(holder().GetDebugState().last_status, InternalError("broken"));
  EXPECT_TRUE(frame.expired());
}

TEST_F(NodeInputGroupHolderTest, WarnsOfAnOutputThatFallsBehind) {
  const auto node = AddNode();
  TypedOutputPort<TestValue>* const output = node->AddOutput("out", first_);
  node->AddNamedInputGroup("group1", {first_, second_}, {output});
  graph_.AddSink({node.get(), output});
  graph_.StartAll();
  // Puts the output at frame 0 beforehand: it is level after run 0, and one frame behind after run
  // 1, for which nothing is sent.
  output->SendDrop(0);

  LogCapture log;
  SendBoth(0);
  graph_.RunUntilIdle();
  EXPECT_EQ(log.text(), "");
  SendBoth(1);
  graph_.RunUntilIdle();
  EXPECT_THAT(log.text(), HasSubstr("of node:group1 is 1 frames behind"));
}

TEST_F(NodeInputGroupHolderTest, InstancesOfSeveralCamerasRunInTheSequencersOrder) {
  const auto other_camera = graph_.Add<SourceNode<TestValue>>("c", std::make_shared<CameraTimeDomain>(1));
  std::string order;
  for (const auto& [name, source] : {std::pair{"0", a_}, {"1", other_camera}}) {
    const auto node = graph_.Add<ScriptedNode>(name);
    node->AddInputGroup({node->AddInput("in", source->output())}, {});
    node->process = [&order](const InputFrameMap& inputs) {
      order += inputs.key.node_name();
      return OkStatus();
    };
    graph_.AddNodeInstanceSequencer(node.get(), "group1", {OrderingLogicOrder::kLeaderFirst});
  }
  const CameraId cameras[] = {CameraId(nullptr, 0, 0), CameraId(nullptr, 1, 1)};

  for (int session = 0; session < 2; ++session) {
    graph_.StartAll();
    // The frames of camera 1 come first, so that the order seen later cannot be that of arrival.
    for (const int64_t number : {0, 1}) other_camera->port.SendDrop(number);
    graph_.GetMulticamInfoHub()->Publish({20, cameras[0], {cameras[1]}, {}});
    graph_.GetMulticamInfoHub()->Publish({21, cameras[1], {cameras[0]}, {}});
    EXPECT_EQ(graph_.RunUntilIdle(), 0);
    // The holder is that of node "1", which has its frames but waits for camera 0 to finish its
    // frame 0, for request 20.
    EXPECT_EQ(holder().GetBlockingWork(), (BlockingWork{{0, {20, 0}}}));
    for (const int64_t number : {0, 1}) a_->port.SendDrop(number);
    graph_.RunUntilIdle();
    // Request 20 runs 0 before 1, and request 21, led by camera 1, runs 1 before 0. The exchange
    // empties the string for the next session.
    EXPECT_EQ(std::exchange(order, ""), "0110");
    graph_.StopAll();
  }
}

TEST_F(NodeInputGroupHolderTest, NoRunIsLostOrDoubledBetweenProducersAndWorkers) {
  constexpr int64_t kFrames = 5000;
  const auto node = AddNode();
  std::atomic<int64_t> runs = 0;
  node->process = [&](const InputFrameMap& inputs) {
    // The expected number is the count of finished runs, so a skipped or repeated frame shows as a
    // mismatch, while a lost run would leave the workers looping.
    const int64_t number = runs;
    for (const InputPort* port : {first_, second_}) {
      EXPECT_EQ((*Node::GetSingleFrame(*port, inputs))->GetAbsoluteFrameNumber(), number);
    }
    ++runs;
    return OkStatus();
  };
  graph_.StartAll();

  std::vector<std::jthread> threads;
  for (const auto& source : {a_, b_}) {
    threads.emplace_back([source] {
      for (int64_t number = 0; number < kFrames; ++number) source->port.SendPayload(number, TestValue());
    });
    threads.emplace_back([&] {
      while (runs < kFrames) {
        if (graph_.RunOne()) continue;
        // Reads the report while another thread may be in a run, so that the two are tried against
        // each other as well.
        holder().GetDebugState();
        std::this_thread::yield();
      }
    });
  }
  // Destroying the threads joins them; a run signalled once too often would still be waiting in
  // the graph now.
  threads.clear();
  EXPECT_EQ(graph_.RunUntilIdle(), 0);
}

using NodeInputGroupHolderDeathTest = NodeInputGroupHolderTest;

TEST_F(NodeInputGroupHolderDeathTest, AGroupHasOneStepAndOneTimeDomain) {
  const auto gyro = graph_.Add<SourceNode<TestValue>>("gyro");
  const auto node = AddNode();
  // `first` moves by one frame a run and `batched` by two, so run 1 would begin at frame 1 of the
  // one and frame 2 of the other.
  node->AddNamedInputGroup("steps", {first_, node->AddInput("batched", a_->output(), {.skip = 2})}, {});
  node->AddNamedInputGroup("domains", {first_, node->AddInput("samples", gyro->output())}, {});
  EXPECT_DEATH(NodeInputGroupHolder::MakeShared(node, "steps", &graph_), "same skip values.*batched");
  EXPECT_DEATH(NodeInputGroupHolder::MakeShared(node, "domains", &graph_), "mismatched time domain: samples");
}

}  // namespace
}  // namespace rezaz
