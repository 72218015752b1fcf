#include "rezaz/fabric/node/node.h"

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/core/data_types/dpm.h"
#include "rezaz/fabric/node/scripted_node_test_util.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Key;

TEST(NodeTest, NamesItsGroupsAndPorts) {
  ScriptedNode node("awb");
  InputPort stats("stats"), request("request");
  OutputPort gains("gains", {}, stats);
  node.AddInputGroup({&stats, &stats}, {&gains});
  node.AddInputGroup({}, {&gains});
  node.AddInputGroup({&request, &stats}, {});
  EXPECT_THAT(node.GetPortGroups(), ElementsAre(Key("empty_group"), Key("group1"), Key("group3")));
  EXPECT_THAT(node.GetPortGroups().at("group1").input_ports, ElementsAre(&stats));
  EXPECT_THAT(node.input_ports(), ElementsAre(&stats, &request));
  EXPECT_EQ(gains.GetFullInstanceName(), "awb.gains");
}

TEST(NodeTest, IsStartedOnlyFromASuccessfulStartToAnyStop) {
  LogCapture log;
  ScriptedNode node("awb");
  node.start_and_stop_status = UnavailableError("busy");
  EXPECT_EQ(node.Start(true), node.start_and_stop_status);
  EXPECT_FALSE(node.IsStarted());

  node.start_and_stop_status = OkStatus();
  EXPECT_THAT(node.Start(false), StatusIs(StatusCode::kFailedPrecondition, HasSubstr("No Node::ReadyObservers")));
  EXPECT_TRUE(node.IsStarted());

  node.start_and_stop_status = UnavailableError("busy");
  EXPECT_EQ(node.Stop(), node.start_and_stop_status);
  EXPECT_FALSE(node.IsStarted());
}

TEST(NodeTest, RefusesAConnectionThatBringsASecondTimeDomainIntoAGroup) {
  ManualGraph graph;
  const auto sensor = graph.Add<SourceNode<TestValue>>("sensor");
  const auto gyro = graph.Add<SourceNode<TestValue>>("gyro", std::make_shared<TimeDomain>("motion"));
  const auto filter = graph.Add<ScriptedNode>("filter");
  const auto eis = graph.Add<ScriptedNode>("eis");
  InputPort raw("raw"), samples("samples"), apart("apart");
  TypedOutputPort<TestValue>* const filtered = filter->AddOutput("filtered", &raw);
  filter->AddInputGroup({&raw}, {filtered});
  eis->AddInputGroup(
      {eis->AddInput("image", sensor->output()), &samples, eis->AddInput("smooth", {filter.get(), filtered})}, {});
  eis->AddInputGroup({&apart}, {});

  const auto refused = [](const char* edge, const char* port) {
    return StatusIs(StatusCode::kFailedPrecondition,
                    ::testing::AllOf(HasSubstr(edge), HasSubstr(port), HasSubstr("eis.image in the same group")));
  };
  EXPECT_THAT(graph.Connect(&gyro->port, &samples),
              refused("graph.gyro.output to graph.eis.samples", "eis.samples cannot have time domain"));
  EXPECT_THAT(graph.Connect(&gyro->port, &raw),
              refused("graph.gyro.output to graph.filter.raw", "eis.smooth cannot have time domain"));
  EXPECT_EQ(gyro->port.GetConsumerCount(), 0u);

  EXPECT_OK(graph.Connect(&gyro->port, &apart));
  EXPECT_OK(graph.Connect(&sensor->port, &samples));
  EXPECT_OK(graph.Connect(&sensor->port, &raw));
  EXPECT_OK(graph.Finalize());
}

TEST(NodeTest, ReadsAndAwaitsItsInputs) {
  ScriptedNode node("eis");
  TypedInputPort<TestWork> port("shutter"), stranger("stranger");
  const auto work = std::make_shared<TestWork>();
  InputFrameMap inputs({0, "eis", "group1"});
  inputs.frames[&port].emplace_back(0, std::make_shared<SharedPayloadFrame<TestWork>>(nullptr, false, 7, 7, work));

  EXPECT_THAT(Node::GetInputPayload(port, inputs), IsOkAndHolds(work.get()));
  EXPECT_THAT(Node::GetInputPayload<TestValue>(port, inputs), StatusIs(StatusCode::kFailedPrecondition));
  EXPECT_THAT(Node::GetInputPayload(stranger, inputs), StatusIs(StatusCode::kNotFound, HasSubstr("Ports: [shutter]")));
  {
    LogCapture log;
    EXPECT_THAT(node.WaitForInputFence(port, inputs, ZeroDuration(), true), IsOkAndHolds(nullptr));
    EXPECT_THAT(log.text(), HasSubstr("eis: shutter timed out on frame: 7"));
  }
  work->fence.Signal(OkStatus());
  EXPECT_THAT(node.WaitForInputFence(port, inputs, ZeroDuration()), IsOkAndHolds(work));
  work->fence.ResetFence();
  work->fence.Signal(InternalError("broken"));
  EXPECT_THAT(Node::GetInputSharedPayload(port, inputs), IsOkAndHolds(nullptr));
}

TEST(NodeTest, StandbyReleasesOldFramesAndCompletesWindowsThatLookAhead) {
  ManualGraph graph;
  const auto data = graph.Add<SourceNode<TestValue>>("data");
  const auto modes = graph.Add<SourceNode<TestValue>>("modes", data->source.domain(),
                                                      FrameTypePattern::ForControlType(DpmFrame::control_type_id()));
  const auto node = graph.Add<ScriptedNode>("node");
  InputPort* const previous = node->AddInput("previous", data->output(), {.skip = 2, .offset = -1});
  InputPort* const next = node->AddInput("next", data->output(), {.skip = 2, .offset = 1});
  node->AddInputGroup({previous, next, node->AddInput("dpm_mode", modes->output(), {.skip = 2})}, {});
  std::string seen;
  node->process = [&](const InputFrameMap& inputs) {
    for (const InputPort* port : {previous, next}) seen += *Node::GetInputPayload<TestValue>(*port, inputs) ? 'v' : '-';
    return OkStatus();
  };
  const auto send_mode = [&](int64_t number, PowerMode mode) {
    modes->port.Send(std::make_shared<DpmFrame>(data->source.domain(), number, mode, PowerModeUpdateInfo()));
  };
  graph.StartAll();

  data->port.SendPayload(0, TestValue());
  send_mode(0, PowerMode::kStandby);
  data->port.SendPayload(1, TestValue());  // too late for `next`, and stale for the run after the standby
  EXPECT_EQ(graph.RunUntilIdle(), 1);
  for (const int64_t number : {1, 2, 3, 4}) {
    data->port.SendPayload(number + 1, TestValue());
    send_mode(number, PowerMode::kNormal);
  }
  EXPECT_EQ(graph.RunUntilIdle(), 2);
  EXPECT_EQ(seen, "---vvv");
}

}  // namespace
}  // namespace rezaz
