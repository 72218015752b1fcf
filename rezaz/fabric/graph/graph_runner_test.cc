#include "rezaz/fabric/graph/graph_runner.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <future>
#include <latch>

#include "platform/android/properties.h"
#include "platform/android/task_profiles.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/core/data_types/graph_request.h"
#include "rezaz/fabric/graph/graph_test_util.h"
#include "rezaz/memory/free_image_buffer.h"

namespace rezaz {
namespace {

using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;
using ::testing::Pair;

Status Hang() {
  SleepFor(InfiniteDuration());
  return OkStatus();
}

TEST(GraphRunnerTest, WorkersGetTheirNameAndProfilesAlsoWhereTheMachineRefusesTheRest) {
  std::string thread_name;
  pid_t tid = 0;
  TestGraph graph;
  TestSource& source = graph.AddSource("source");
  graph.Add("node",
            {.scheduling = {{Priority::kRealtime, CpuAffinity::kBigCore, ProcessGroup::kCameraServicePower}},
             .on_process =
                 [&](TestRun&) { return thread_name = GetCurrentThreadSchedule().name, tid = gettid(), OkStatus(); }},
            source.output());
  RunnerRig rig(graph, {.scheduling = {.affinity_map = {{CpuAffinity::kBigCore, {1000}}}}});
  ASSERT_OK(rig.runner().StartGraph());
  EXPECT_THAT(rig.runner().StartGraph(), StatusIs(StatusCode::kInvalidArgument));
  EXPECT_EQ(rig.thread_pool().GetActiveThreadCount(), 2);
  source.SendNext();
  ASSERT_OK(rig.runner().StopGraph(/*flush=*/false));

  EXPECT_EQ(thread_name, "RunnerR:P-:B:0");
  std::vector<std::string> profiles;
  for (const platform::TaskProfileCall& call : platform::TakeTaskProfileCalls()) {
    if (call.id == tid) profiles.push_back(call.profiles.front());
  }
  EXPECT_THAT(profiles, ElementsAre("NormalPerformance", "CameraServiceHighCapacity"));
}

// Also after a run of short groups, during which the other workers have stopped looking for work.
TEST(GraphRunnerTest, AGroupThatWaitsDoesNotHoldUpTheOthers) {
  for (const bool priority_queue : {false, true}) {
    constexpr int kFrames = 50;
    std::array<std::array<SoftwareFence, 2>, kFrames> arrived;
    const auto meet = [&](TestRun& run) {
      arrived[run.frame_number][run.group].Signal(OkStatus());
      return Fence::WaitWithTimeout(&arrived[run.frame_number][1 - run.group], Seconds(30));
    };
    TestGraph graph;
    TestSource& source = graph.AddSource("source");
    OutputPort* end = source.output();
    for (int i = 0; i < 100; ++i) end = graph.Add(StrCat("short", i), {}, end).output();
    graph.Add("pair", {.groups = {{{}}, {{}}}, .instance_parallelizable = true, .on_process = meet}, end, end);
    RunnerRig rig(graph, {.priority_queue = priority_queue});
    ASSERT_OK(rig.runner().StartGraph());
    for (auto& frame : arrived) {
      source.SendNext();
      ASSERT_OK(Fence::WaitWithTimeout({&frame[0], &frame[1]}, Seconds(30)));
    }
  }
}

TEST(GraphRunnerTest, FlushDropsWhatWaitsAndSparesLaterFrames) {
  struct FlushRecorder : CameraPerformanceAnalyzer {
    void RecordFlush(FlushRecord flush) override { flushes.push_back(std::move(flush)); }
    std::vector<FlushRecord> flushes;
  } analyzer;
  std::vector<bool> has_payload;
  TestGraph graph;
  TestSource& source = graph.AddSource("source", /*camera=*/3);
  graph.Add("sink",
            {.on_process = [&](TestRun& run) { return has_payload.push_back(run.payload.has_value()), OkStatus(); }},
            source.output());
  RunnerRig rig(graph, {.analyzer = &analyzer});
  ASSERT_OK(rig.runner().StartGraph());

  const auto never_filled = std::make_shared<SoftwareFence>();
  source.SendNext(never_filled);
  source.SendNext();
  rig.runner().Flush(FlushIntent::kFlushCurrent);
  source.SendNext();
  ASSERT_OK(rig.runner().StopGraph(/*flush=*/false));

  EXPECT_THAT(has_payload, ElementsAre(false, false, true));
  EXPECT_THAT(Fence::GetStatus(*never_filled), StatusIs(StatusCode::kAborted));
  ASSERT_EQ(analyzer.flushes.size(), 1u);
  EXPECT_THAT(analyzer.flushes[0].marks, ElementsAre(Pair(3, 1)));
}

TEST(GraphRunnerTest, StopWaitsForAFrameInWorkThatAFlushHasSpared) {
  int runs = 0;
  TestGraph graph;
  TestSource& source = graph.AddSource("source");
  graph.Add("sink",
            {.groups = {{{.size = 2, .offset = -1}}}, .on_process = [&](TestRun&) { return ++runs, OkStatus(); }},
            source.output());
  RunnerRig rig(graph);
  ASSERT_OK(rig.runner().StartGraph());
  const auto in_work = std::make_shared<SoftwareFence>();
  source.SendNext(in_work);
  rig.runner().Flush(FlushIntent::kFlushCurrent);  // the next window needs the frame

  std::future<Status> stopped = std::async(std::launch::async, [&] { return rig.runner().StopGraph(/*flush=*/false); });
  EXPECT_EQ(stopped.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
  in_work->Signal(OkStatus());
  EXPECT_OK(stopped.get());
  EXPECT_EQ(runs, 1);
}

TEST(GraphRunnerTest, StopWaitsForAFrameInWorkAndEndsAlwaysReadyGroups) {
  std::latch spinning(3);
  int delivered = 0;
  TestGraph graph;
  TestSource& source = graph.AddSource("source");
  graph.Add("sink", {.on_process = [&](TestRun& run) { return delivered += run.payload.has_value(), OkStatus(); }},
            source.output());
  class Spinner : public Node {
   public:
    explicit Spinner(std::latch& runs) : Node("spinner"), runs_(runs) { AddInputGroup({&input}, {}); }
    std::string GetClassName() const override { return "Spinner"; }
    Status ProcessInput(const InputFrameMap&) override {
      if (!runs_.try_wait()) runs_.count_down();
      std::this_thread::yield();
      return OkStatus();
    }
    TypedInputPort<TestPayload> input{"in", {.acceptable_slack = WindowParams::kAlwaysReady, .asynchronous = true}};

   private:
    std::latch& runs_;
  };
  const auto spinner = std::make_shared<Spinner>(spinning);
  graph.AddNode(spinner);
  ASSERT_OK(graph.Connect(source.output(), &spinner->input));
  RunnerRig rig(graph);
  ASSERT_OK(rig.runner().StartGraph());
  spinning.wait();

  const auto in_work = std::make_shared<SoftwareFence>();
  source.SendNext(in_work);
  std::future<Status> stopped = std::async(std::launch::async, [&] { return rig.runner().StopGraph(/*flush=*/false); });
  EXPECT_EQ(stopped.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
  in_work->Signal(OkStatus());
  EXPECT_OK(stopped.get());
  EXPECT_EQ(delivered, 1);
}

TEST(GraphRunnerTest, ProfilersGetEachRunAndTheTimeFromARequestToItsRun) {
  struct IntervalRecorder : CommonProfilerAdapter {
    void BeginInterval(const std::string& name, int32_t id) override { calls.push_back(StrCat("+", name, " ", id)); }
    void EndInterval(const std::string& name, int32_t id) override { calls.push_back(StrCat("-", name, " ", id)); }
    std::vector<std::string> calls;
  } processing, latency;
  TestGraph graph;
  TestSource& source = graph.AddSource("source");
  graph.Add("a", {}, source.output());
  RunnerRig rig(graph, {.processing_profiler = &processing, .latency_profiler = &latency});
  for (int start = 0; start < 2; ++start) {
    processing.calls.clear();
    latency.calls.clear();
    ASSERT_OK(rig.runner().StartGraph());
    for (int request = 0; request < 2; ++request) rig.runner().RecordRequestInjection();
    for (int request = 0; request < 2; ++request) source.SendNext();
    ASSERT_OK(rig.runner().StopGraph(/*flush=*/false));

    EXPECT_THAT(processing.calls, ElementsAre("+a:group1 0", "+a:group1(first frame) 0", "-a:group1(first frame) 0",
                                              "-a:group1 0", "+a:group1 1", "-a:group1 1"));
    EXPECT_THAT(latency.calls, ElementsAre("+source:empty_group 0", "+a:group1 0", "+source:empty_group 1",
                                           "+a:group1 1", "-a:group1 0", "-a:group1 1"));
  }
}

// Its oldest request never ends. Counts the looks of the watchdog.
class StuckEntryPoint : public FrameworkEntryPoint {
 public:
  Status InjectRequest(std::vector<GraphRequestParam>) override { return OkStatus(); }
  Status InjectFreeImageBuffer(uint32_t, FreeImageBuffer) override { return OkStatus(); }
  Status WaitFlushedRequestsDone(const CameraId&) override { return OkStatus(); }
  Status WaitFlushedReprocessingRequestsDone(const CameraId&) override { return OkStatus(); }
  void DumpInflightRequests(std::ostream& out) override { out << "request 7"; }
  uint64_t GetInflightRequestCount() override {
    ++looks;
    looks.notify_one();
    return requests;
  }
  std::optional<int64_t> GetMaxInflightManualExposureTime() override { return exposure; }
  std::optional<uint32_t> GetOldestInflightRequestId() override { return 7; }
  bool HasResponsesBeingSent() override { return sends_responses; }

  std::atomic<int> looks = 0;
  std::atomic<int> requests = 0;
  std::optional<int64_t> exposure;
  bool sends_responses = false;
};

constexpr GraphTimeouts kImpatient = {.watchdog_tick = Milliseconds(1), .drain = Milliseconds(10)};

TEST(GraphRunnerTest, WatchdogAllowsForIdleGraphsLongExposuresAndCallbacks) {
  const platform::ScopedProperty impatient("vendor.camera.debug.graph_runner_watchdog_count", "1");
  const struct {
    int requests;
    std::optional<int64_t> exposure;
    bool sends_responses;
    ::testing::Matcher<std::string> log;
  } cases[] = {
      {0, std::nullopt, false, Not(HasSubstr("watchdog"))},
      {1, ToInt64Nanoseconds(Seconds(4)), false, HasSubstr("idle_count: 2, watchdog_count: 17000,")},
      {1, ToInt64Nanoseconds(Seconds(10)), false, HasSubstr("idle_count: 2, watchdog_count: 28000,")},
      {1, INT64_MAX, false, HasSubstr("idle_count: 2, watchdog_count: 78000,")},
      {1, std::nullopt, true, HasSubstr("Not triggering the watchdog")},
  };
  for (const auto& c : cases) {
    const LogCapture log;
    StuckEntryPoint entry;
    entry.requests = c.requests;
    entry.exposure = c.exposure;
    entry.sends_responses = c.sends_responses;
    TestGraph graph;
    graph.set_timeouts({.watchdog_tick = kImpatient.watchdog_tick});
    graph.entry_point = &entry;
    graph.Add("node", {}, graph.AddSource("source").output());
    RunnerRig rig(graph);
    ASSERT_OK(rig.runner().StartGraph());
    for (int looks = 0; looks < 3; looks = entry.looks) entry.looks.wait(looks);
    ASSERT_OK(rig.runner().StopGraph(/*flush=*/true));
    EXPECT_THAT(log.text(), c.log);
  }
}

TEST(GraphRunnerTest, AStopWithoutAFlushGivesALongExposureItsTime) {
  StuckEntryPoint entry;
  entry.requests = 1;
  TestGraph graph;
  graph.set_timeouts({.drain = kImpatient.drain});
  graph.entry_point = &entry;
  TestSource& source = graph.AddSource("source");
  graph.Add("node", {}, source.output());
  RunnerRig rig(graph);
  ASSERT_OK(rig.runner().StartGraph());
  const auto exposure = std::make_shared<SoftwareFence>();
  source.SendNext(exposure);
  std::future<Status> stopped = std::async(std::launch::async, [&] { return rig.runner().StopGraph(/*flush=*/false); });
  EXPECT_EQ(stopped.wait_for(ToChronoNanoseconds(10 * kImpatient.drain)), std::future_status::timeout);
  exposure->Signal(OkStatus());
  EXPECT_OK(stopped.get());
}

TEST(GraphRunnerTest, AStopWithoutAFlushDropsALongExposureForAFlushThatWaitsForIt) {
  StuckEntryPoint entry;
  entry.requests = 1;
  TestGraph graph;
  graph.entry_point = &entry;
  TestSource& source = graph.AddSource("source");
  graph.Add("node", {}, source.output());
  RunnerRig rig(graph);
  for (const bool stops_first : {true, false}) {
    ASSERT_OK(rig.runner().StartGraph());
    const auto exposure = std::make_shared<SoftwareFence>();
    source.SendNext(exposure);
    if (!stops_first) rig.runner().AnnounceFlush();
    std::future<Status> stopped =
        std::async(std::launch::async, [&] { return rig.runner().StopGraph(/*flush=*/false); });
    if (stops_first) {
      EXPECT_EQ(stopped.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
      rig.runner().AnnounceFlush();
    }
    EXPECT_OK(stopped.get());
    EXPECT_FALSE(Fence::GetStatus(*exposure).ok());
  }
}

// Sends a frame to a node "culprit" and waits for the end of the process. Request and stop come once the node has it.
void RunUntilCrash(TestNodeSpec culprit, bool has_request, bool stop = false) {
  std::latch entered(1);
  culprit.on_process = [&entered, process = culprit.on_process](TestRun& run) {
    entered.count_down();
    return process ? process(run) : OkStatus();
  };
  StuckEntryPoint entry;
  TestGraph graph;
  graph.set_timeouts(kImpatient);
  graph.entry_point = &entry;
  TestSource& source = graph.AddSource("source");
  graph.Add("culprit", std::move(culprit), source.output());
  RunnerRig rig(graph);
  ASSERT_OK(rig.runner().StartGraph());
  source.SendNext();
  entered.wait();
  entry.requests = has_request;
  if (stop) rig.runner().StopGraph(/*flush=*/false).IgnoreError();
  SleepFor(Seconds(60));
}

TEST(GraphRunnerDeathTest, AFailingGroupEndsTheProcess) {
  EXPECT_DEATH(RunUntilCrash({.on_process = [](TestRun&) { return InternalError("impossible"); }}, false),
               "error running node: .*culprit.* : INTERNAL: impossible");
}

TEST(GraphRunnerDeathTest, WatchdogNamesAGroupThatHangs) {
  EXPECT_DEATH(
      RunUntilCrash({.on_process = [](TestRun&) { return Hang(); }}, true),
      AllOf(HasSubstr("request 7"), HasSubstr("watchdog fired; Not ready nodes (total: 0): None; Queue: empty; "
                                              "Running: culprit:group1;")));
}

TEST(GraphRunnerDeathTest, WatchdogNamesANodeThatProcessesTooLongWithoutHavingStarted) {
  const StartStopConfiguration early{.async_start = true, .allow_early_processing = EarlyProcessingConfig{0}};
  EXPECT_DEATH(RunUntilCrash({.start_options = early, .on_start = Hang}, false),
               AllOf(HasSubstr(">>> culprit, start duration"), HasSubstr("limit reached for: culprit:group1")));
}

TEST(GraphRunnerDeathTest, StopNamesAGroupThatHangs) {
  EXPECT_DEATH(RunUntilCrash({.on_process = [](TestRun&) { return Hang(); }}, false, /*stop=*/true),
               AllOf(HasSubstr("refuses to be done: DEADLINE_EXCEEDED"), HasSubstr("Running: culprit:group1;")));
}

}  // namespace
}  // namespace rezaz
