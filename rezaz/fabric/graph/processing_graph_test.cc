/*
 * Builds small graphs from test sources and nodes whose callbacks fail, hang or record, and checks
 * the statuses, log text and call orders that result. A test adds and connects its nodes first,
 * then calls Finalize() itself or hands the graph to a RunnerRig, whose runner starts, flushes and
 * stops it. The callbacks capture locals of the test by reference, so what they use is declared
 * before the graph and outlives it. Nodes that hang are released by a promise or by the very log
 * message under test, not by a fixed sleep.
 */
#include "rezaz/fabric/graph/processing_graph.h"

#include <gtest/gtest.h>

#include <future>

#include "platform/android/properties.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/external_task/external_task_controller_impl.h"
#include "rezaz/fabric/graph/graph_test_util.h"
#include "rezaz/fabric/node/node_instance_sequencer.h"

namespace rezaz {
namespace {

using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;

constexpr GraphTimeouts kImpatient = {.node_start = Milliseconds(5), .node_stop = Milliseconds(5)};

// A node's way to hang until somebody has noticed.
Status WaitForLog(const LogCapture& log, std::string_view text) {
  while (log.text().find(text) == std::string::npos) SleepFor(Milliseconds(1));
  // Nothing limits the wait: if the report never comes, the test hangs here instead of failing an
  // expectation.
  return OkStatus();
}

TEST(ProcessingGraphTest, RefusesAnUnconnectedInputByNameAndCanBeMended) {
  TestGraph graph;
  TestSource& source = graph.AddSource("source");
  // One group with two inputs but a single output to feed it: join.in0 gets connected and join.in1
  // stays open, which is what Finalize() has to name.
  TestNode& join = graph.Add("join", {.groups = {{{}, {}}}}, source.output());
  EXPECT_THAT(graph.Finalize(),
              StatusIs(StatusCode::kFailedPrecondition, AllOf(HasSubstr("unconnected input: "), HasSubstr("join.in1"),
                                                              Not(HasSubstr("join.in0")), HasSubstr("test_graph"))));

  ASSERT_OK(graph.Connect(source.output(), join.input(1)));
  ASSERT_OK(graph.Finalize());
  EXPECT_EQ(graph.GetInputGroupHolders().size(), 2u);
  EXPECT_THAT(graph.Finalize(), StatusIs(StatusCode::kFailedPrecondition, "Finalize() has already been called"));
  EXPECT_THAT(graph.Connect(source.output(), join.input(1)), StatusIs(StatusCode::kFailedPrecondition));
  EXPECT_THAT(graph.Start(), StatusIs(StatusCode::kFailedPrecondition, "No graph runner, not ready"));
}

TEST(ProcessingGraphTest, RefusesAConnectorToAForeignNode) {
  TestNode stranger("stranger", {});
  TestGraph graph;
  // Connect() accepts an input whose node was never added to the graph; it is Finalize() that
  // looks for the owner and refuses.
  ASSERT_OK(graph.Connect(graph.AddSource("source").output(), stranger.input()));
  EXPECT_THAT(graph.Finalize(), StatusIs(StatusCode::kNotFound, HasSubstr("does not seem to belong to a node")));
}

TEST(ProcessingGraphTest, RefusesFeedbackOnlyWhenItWaitsForItself) {
  // Each feedback window goes with whether the loop is accepted. With size 2 and offset -1 the
  // window for frame 5 covers 4 and 5, so it still waits for the frame being computed; offset -1
  // alone covers just 4. Making the input asynchronous does not break the wait, whereas slack, a
  // variable offset or ignoring the first window does.
  const std::pair<WindowParams, bool> cases[] = {
      {{}, false},
      {{.size = 2, .offset = -1}, false},
      {{.asynchronous = true}, false},
      {{.offset = -1}, true},
      {{.offset = VariableOffset(0, 2)}, true},
      {{.acceptable_slack = 1}, true},
      {{.ignore_first_window = true}, true},
  };
  for (const auto& [feedback, is_accepted] : cases) {
    SCOPED_TRACE(feedback);
    TestGraph graph;
    TestNode& a = graph.Add("a", {.groups = {{{}, feedback}}}, graph.AddSource("source").output());
    TestNode& b = graph.Add("b", {}, a.output());
    TestNode& c = graph.Add("c", {}, b.output());
    graph.Add("bystander", {}, c.output());
    ASSERT_OK(graph.Connect(c.output(), a.input(1)));
    if (is_accepted) {
      EXPECT_OK(graph.Finalize());
    } else {
      EXPECT_THAT(graph.Finalize(), StatusIs(StatusCode::kFailedPrecondition,
                                             HasSubstr(": a:group1 -> b:group1 -> c:group1 -> a:group1; ")));
    }
  }
}

std::vector<std::string> GetStartOrder(bool force_async_start) {
  // One start thread makes the order repeatable and keeps the callbacks from pushing into the
  // vector at the same time.
  const platform::ScopedProperty one_by_one("vendor.camera.debug.set_node_start_number_of_threads", "1");
  std::vector<std::string> order;
  const auto recorded = [&order](std::string name, TestNodeSpec spec) {
    spec.on_start = [&order, name] { return order.push_back(name), OkStatus(); };
    return spec;
  };
  // Camera 2 comes first, 7 has no nodes and 0 follows; camera 1 is not listed and its nodes start
  // last. A node fed by several cameras starts with the first one reached, so "both" goes with
  // camera 2 and not again with 1.
  TestGraph graph("graph", {2, 7, 0}, force_async_start);
  OutputPort* cameras[] = {graph.AddSource("s0", 0).output(), graph.AddSource("s1", 1).output(),
                           graph.AddSource("s2", 2).output()};
  graph.Add("one", recorded("one", {}), cameras[1]);
  graph.Add("async", recorded("async", {.start_options = {.async_start = true}}), cameras[0]);
  graph.Add("zero", recorded("zero", {}), cameras[0]);
  graph.Add("first", recorded("first", {.start_options = {.should_start_first = true}}), cameras[0]);
  graph.Add("both", recorded("both", {.groups = {{{}}, {{}}}}), cameras[1], cameras[2]);
  RunnerRig rig(graph);
  EXPECT_EQ(graph.GetHighestCameraId(), 2u);
  EXPECT_OK(rig.runner().StartGraph());
  // StartGraph() may return while asynchronous starts are still running, and the vector must be
  // complete before it is returned.
  graph.AwaitNodeStarts();
  return order;
}

TEST(ProcessingGraphTest, StartsEachNodeOnceCameraByCamera) {
  // Within camera 0 the synchronous nodes go in the order they were added, then the asynchronous
  // one. With all starts forced to be asynchronous, plain order of addition is left.
  EXPECT_THAT(GetStartOrder(false), ElementsAre("both", "zero", "first", "async", "one"));
  EXPECT_THAT(GetStartOrder(true), ElementsAre("both", "async", "zero", "first", "one"));
  const platform::ScopedProperty critical("vendor.camera.debug.force_enable_node_start_critical_order", "true");
  // should_start_first counts only here, with the property set and asynchronous starts forced; the
  // next expectation shows that the property alone changes nothing.
  EXPECT_THAT(GetStartOrder(true), ElementsAre("both", "first", "async", "zero", "one"));
  EXPECT_THAT(GetStartOrder(false), ElementsAre("both", "zero", "first", "async", "one"));
}

TEST(ProcessingGraphTest, AfterAFailedStartStopWaitsForTheOthersAndReportsEveryFailure) {
  std::promise<void> start_has_failed;
  bool slow_has_started = false;
  TestGraph graph;
  OutputPort* frames = graph.AddSource("source").output();
  graph.Add("broken", {.on_start = [] { return InternalError("no sensor"); }}, frames);
  // Stays in on_start until the test has seen StartGraph() fail. Its stop then tells by the
  // message whether it was called after the start had ended ("busy") or in the middle of it.
  graph.Add("slow",
            {.on_start = [&] { return start_has_failed.get_future().wait(), slow_has_started = true, OkStatus(); },
             .on_stop = [&] { return InternalError(slow_has_started ? "busy" : "stopped while starting"); }},
            frames);
  graph.Add("other", {.on_stop = [] { return InternalError("lost"); }}, frames);
  RunnerRig rig(graph);

  // This must return without waiting for slow, whose promise is set only afterwards.
  EXPECT_THAT(rig.runner().StartGraph(), StatusIs(StatusCode::kInternal, HasSubstr("no sensor")));
  start_has_failed.set_value();
  EXPECT_THAT(
      rig.runner().StopGraph(/*flush=*/true),
      StatusIs(StatusCode::kFailedPrecondition, AllOf(HasSubstr("One or more nodes failed in stop(): "),
                                                      HasSubstr("busy"), HasSubstr("on: slow"), HasSubstr("lost"))));
}

TEST(ProcessingGraphTest, ANodeThatCouldNotStartDropsItsFramesUntilTheNextStart) {
  const LogCapture log;
  std::promise<void> frame_waits;
  Status start = InternalError("too many outputs");
  std::vector<std::string> runs;
  TestGraph graph;
  TestSource& source = graph.AddSource("source");
  // The start waits for the promise only when it is going to fail. The second start must skip the
  // wait, because get_future() may be called only once per promise.
  TestNode& broken =
      graph.Add("broken",
                {.groups = {{{.size = 2, .offset = -1}}},
                 .start_options = {.async_start = true},
                 .on_start = [&] { return start.ok() ? start : (frame_waits.get_future().wait(), start); }},
                source.output());
  graph.Add("sink",
            {.on_process =
                 [&](TestRun& run) {
                   runs.push_back(StrCat(run.frame_number, run.payload.has_value() ? "" : " dropped"));
                   return OkStatus();
                 }},
            broken.output());
  RunnerRig rig(graph);

  ASSERT_OK(rig.runner().StartGraph());
  // Frame 0 is sent while the start is still pending, frame 1 after the promise has released it.
  // Both must be dropped the same way.
  source.SendNext();
  frame_waits.set_value();
  rig.runner().Flush(FlushIntent::kFlushCurrent);
  source.SendNext();
  ASSERT_OK(rig.runner().StopGraph(/*flush=*/false));
  // A drop still passes downstream: the sink runs for each frame with an empty payload, so the
  // counts balance and the audit passes.
  EXPECT_THAT(runs, ElementsAre("0 dropped", "1 dropped"));
  EXPECT_THAT(log.text(), AllOf(HasSubstr("failed to Start: INTERNAL: too many outputs"), HasSubstr("audit passed")));

  runs.clear();
  // on_start reads this variable by reference, so the same node now starts; frame numbers begin at
  // 0 again and the payload arrives.
  start = OkStatus();
  ASSERT_OK(rig.runner().StartGraph());
  source.SendNext();
  ASSERT_OK(rig.runner().StopGraph(/*flush=*/false));
  EXPECT_THAT(runs, ElementsAre("0"));
}

TEST(ProcessingGraphTest, ANodeThatDidNotStopCountsItsFramesAnewAllTheSame) {
  const LogCapture log;
  TestGraph graph;
  TestSource& source = graph.AddSource("source");
  graph.Add("busy", {.on_stop = [] { return InternalError("busy"); }}, source.output());
  RunnerRig rig(graph);
  // Two rounds are needed, since a count carried over from the first would no longer match the
  // frames of the second.
  for (int start = 0; start < 2; ++start) {
    ASSERT_OK(rig.runner().StartGraph());
    source.SendNext();
    EXPECT_THAT(rig.runner().StopGraph(/*flush=*/false), StatusIs(StatusCode::kFailedPrecondition));
  }
  EXPECT_THAT(log.text(), Not(HasSubstr("audit anomaly")));
}

TEST(ProcessingGraphTest, NamesNodesThatHangInStartOrStopAndKeepsWaiting) {
  const LogCapture log;
  int processed = 0;
  TestGraph graph;
  graph.set_timeouts(kImpatient);
  TestSource& source = graph.AddSource("source");
  graph.Add("quick", {}, source.output());
  // Hangs in start and in stop until the log names it, so StopGraph() can return OK only if the
  // graph reports the node and then goes on waiting for it.
  graph.Add("sleeper",
            {.start_options = {.async_start = true},
             .on_start = [&] { return WaitForLog(log, "stuck during start: sleeper"); },
             .on_stop = [&] { return WaitForLog(log, "stuck during stop: sleeper"); },
             .on_process = [&](TestRun&) { return ++processed, OkStatus(); }},
            source.output());
  RunnerRig rig(graph);
  ASSERT_OK(rig.runner().StartGraph());
  source.SendNext();
  ASSERT_OK(rig.runner().StopGraph(/*flush=*/false));

  EXPECT_EQ(processed, 1);
  EXPECT_THAT(log.text(), AllOf(HasSubstr("1 nodes are stuck during start: sleeper\n"),
                                HasSubstr("1 nodes are stuck during stop: sleeper\n"), HasSubstr("audit passed")));
}

TEST(ProcessingGraphTest, UsesThePoolOfATaskControllerAndNamesOnlyTheNodesThatOccupyIt) {
  const LogCapture log;
  // Two threads for three nodes: a and b take both while queued waits its turn, so the reports
  // must leave it out.
  const auto controller = std::make_shared<ExternalTaskControllerImpl>(2);
  const auto hang_until = [&](std::string_view report) {
    return [&, report] {
      EXPECT_TRUE(controller->GetThreadPool()->GetTid(std::this_thread::get_id()).has_value());
      return WaitForLog(log, report);
    };
  };
  TestGraph graph("graph", {}, /*force_async_start=*/true, controller);
  graph.set_timeouts(kImpatient);
  OutputPort* frames = graph.AddSource("source").output();
  for (const char* name : {"a", "b", "queued"}) {
    // All three wait for a report that begins with a. By the time queued gets a thread, that text
    // is in the log and it returns at once.
    graph.Add(name, {.on_start = hang_until("during start: a"), .on_stop = hang_until("during stop: a")}, frames);
  }
  RunnerRig rig(graph);
  ASSERT_OK(rig.runner().StartGraph());
  ASSERT_OK(rig.runner().StopGraph(/*flush=*/false));
  EXPECT_THAT(log.text(), AllOf(HasSubstr("2 nodes are stuck during start: a, b\n"),
                                HasSubstr("2 nodes are stuck during stop: a, b\n")));
}

// As a sensor does for its front end. The cameras' nodes may have been added at the same time.
TEST(ProcessingGraphTest, ANodeMayWaitUntilOthersOfItsCameraHaveStopped) {
  std::promise<void> stopped[3];
  // Two threads and three cameras: if the sensors' stops came first, two of them would occupy the
  // pool and no front end could run to release them.
  TestGraph graph("graph", {}, /*force_async_start=*/false, std::make_shared<ExternalTaskControllerImpl>(2));
  std::vector<OutputPort*> cameras;
  for (uint32_t camera = 0; camera < std::size(stopped); ++camera) {
    cameras.push_back(graph.AddSource("source", camera).output());
    graph.Add("sensor",
              {.on_stop =
                   [&, camera] {
                     // The time limit turns such a deadlock into an error in the result of
                     // StopGraph().
                     return stopped[camera].get_future().wait_for(std::chrono::seconds(10)) == std::future_status::ready
                                ? OkStatus()
                                : DeadlineExceededError("front end");
                   }},
              cameras.back());
  }
  for (uint32_t camera = 0; camera < std::size(stopped); ++camera) {
    graph.Add("front_end", {.on_stop = [&, camera] { return stopped[camera].set_value(), OkStatus(); }},
              cameras[camera]);
  }
  RunnerRig rig(graph);
  ASSERT_OK(rig.runner().StartGraph());
  EXPECT_OK(rig.runner().StopGraph(/*flush=*/false));
}

// Hands out no memory; it notes the name given to Preallocate() and each Flush(), so that a test
// can compare the sequence of calls.
class RecordingAllocator : public Allocator {
 public:
  RecordingAllocator() : Allocator({}, GetDoneFenceFactory()) {}
  StatusOr<Allocation> Allocate(const AllocationSpec&, const AllocationLogMetadata&, SourceLocation) override {
    return UnimplementedError("only records");
  }
  using Allocator::Preallocate;
  Status Preallocate(const std::vector<AllocationSpec>&, const AllocationLogMetadata& metadata) override {
    calls.push_back(metadata.name);
    return ResourceExhaustedError("which fails no start");
  }
  void Flush() override { calls.push_back("flush"); }
  void DumpState(std::ostream&) override {}
  std::string GetInstanceName() const override { return "recorder"; }
  std::string DebugStr() const override { return GetInstanceName(); }

  std::vector<std::string> calls;
};

TEST(ProcessingGraphTest, PreallocatesForANodeThatStartedAndFlushesForOneThatStopped) {
  // Preallocation follows a successful start and is left out when the property says "false" or
  // on_start fails. The flush depends on the stop instead: it comes even after a failed start and
  // is missing only when on_stop fails.
  const struct {
    const char* preallocate;
    Status start;
    Status stop;
    std::vector<std::string> calls;
  } cases[] = {
      {"", OkStatus(), OkStatus(), {"ProcessingGraph::Start_node", "flush"}},
      {"false", OkStatus(), OkStatus(), {"flush"}},
      {"", InternalError("no sensor"), OkStatus(), {"flush"}},
      {"", OkStatus(), InternalError("busy"), {"ProcessingGraph::Start_node"}},
  };
  for (const auto& c : cases) {
    const platform::ScopedProperty preallocate("persist.vendor.camera.memory_preallocate", c.preallocate);
    const auto allocator = std::make_shared<RecordingAllocator>();
    TestGraph graph;
    graph.Add("node", {.allocator = allocator, .on_start = [&] { return c.start; }, .on_stop = [&] { return c.stop; }},
              graph.AddSource("source").output());
    RunnerRig rig(graph);
    EXPECT_EQ(rig.runner().StartGraph().code(), c.start.code());
    EXPECT_EQ(rig.runner().StopGraph(/*flush=*/true).ok(), c.stop.ok());
    EXPECT_EQ(allocator->calls, c.calls);
  }
}

TEST(ProcessingGraphTest, AuditNamesAnOutputThatSentMoreThanItsNodeTook) {
  const LogCapture log;
  TestGraph graph;
  TestNode& node = graph.Add("eager", {}, graph.AddSource("source").output());
  ASSERT_OK(graph.Finalize());
  // Sends frame 0 from the output though the node has taken no input. The audit then counts 1
  // frame where only {0} is expected.
  node.output()->SendDrop<TestPayload>(0);
  graph.AuditOutputPortProduction();
  EXPECT_THAT(log.text(), AllOf(HasSubstr("eager.out0"), HasSubstr("number of frames: 1, expected values: {0}"),
                                HasSubstr("detected anomalies")));
}

TEST(ProcessingGraphTest, InstancesOfAClassShareASequencerThatOrdersThem) {
  std::vector<std::string> order;
  TestGraph graph;
  graph.sequencers_enabled = true;
  std::vector<TestSource*> sources;
  std::vector<NodeInstanceSequencer*> sequencers;
  for (const uint32_t camera : {0, 1}) {
    sources.push_back(&graph.AddSource(StrCat("source", camera), camera));
    const auto record = [&order, camera](TestRun& run) {
      order.push_back(StrCat("camera ", camera, " frame ", run.frame_number));
      return OkStatus();
    };
    TestNode& node = graph.Add(StrCat("node", camera), {.on_process = record}, sources.back()->output());
    sequencers.push_back(graph.AddNodeInstanceSequencer(&node, "group1", {}));
  }
  EXPECT_EQ(sequencers[0], sequencers[1]);
  RunnerRig rig(graph);

  // The second round checks that a stop and a new start leave nothing behind in the sequencer:
  // frames begin at 0 again and the same order is expected.
  for (int run = 0; run < 2; ++run) {
    order.clear();
    ASSERT_OK(rig.runner().StartGraph());
    for (uint32_t request = 0; request < 2; ++request) {
      for (TestSource* source : sources) source->SendNext();
      // Request 0 is led by camera 1 and request 1 by camera 0. The leader's node must run first,
      // hence cameras 1, 0 for frame 0 and 0, 1 for frame 1.
      const uint32_t leader = 1 - request;
      // The leader becomes known only after the frames have been sent, so the sequencer has to
      // hold them back until then.
      graph.GetMulticamInfoHub()->Publish(
          {request, CameraId(nullptr, leader, leader), {CameraId(nullptr, request, request)}, {}});
    }
    ASSERT_OK(rig.runner().StopGraph(/*flush=*/false));
    EXPECT_THAT(order, ElementsAre("camera 1 frame 0", "camera 0 frame 0", "camera 0 frame 1", "camera 1 frame 1"));
  }
}

}  // namespace
}  // namespace rezaz
