#include "rezaz/utils/profiling/full/camera_performance_analyzer_impl.h"

#include <gmock/gmock.h>
#include <malloc.h>

#include <latch>
#include <set>
#include <sstream>
#include <thread>

#include "platform/android/trace_packet.pb.h"
#include "rezaz/api/memory/allocation_tracker.h"
#include "rezaz/api/profiling/camera_perfetto_data_source.h"
#include "rezaz/api/profiling/port_key_hash.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/utils/profiling/full/analyzer_test_util.h"

namespace rezaz {
namespace {

using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::StartsWith;
using ::testing::UnorderedElementsAre;

const uint64_t kSourceOut = PortKeyHash("out", "source0");
const uint64_t kSinkIn = PortKeyHash("in0", "sink0");
const uint64_t kSinkOut = PortKeyHash("out0", "sink0");

// With the lock-free queues and without them: reports must not differ.
class AnalyzerQueuesTest : public AnalyzerTest, public testing::WithParamInterface<bool> {
 protected:
  AnalyzerQueuesTest() {
    SetOption("lockless_payload_timing_queues", GetParam() ? "true" : "false");
    SetOption("lockless_node_profiling", GetParam() ? "true" : "false");
  }

  // What the runtime reports when camera 0's sink runs.
  void RunSink(int64_t frame_number) {
    analyzer().RecordPortDrop(0, frame_number, "source0", "out", kSourceOut, false);
    analyzer().RecordPortOutput(0, frame_number, "source0", "out", kSourceOut, false);
    analyzer().RecordInputGroupReady(sink_key(), "in0", 1);
    analyzer().RecordQueuePush("queue", QueuePushKind::kWoken, {"sink0", "group", "a label of some length"});
    ASSERT_OK(analyzer().RecordProcessInput(sink_key(), std::nullopt, [&] {
      analyzer().RecordTimedCall(sink_key(), frame_number, StrCat("allocate (frame ", frame_number, ")"), 1, 2);
      analyzer().RecordInputPortLatency(0, frame_number, kSinkIn, 1);
      return frame_number;
    }));
  }
};
INSTANTIATE_TEST_SUITE_P(Lockless, AnalyzerQueuesTest, testing::Bool());

TEST_P(AnalyzerQueuesTest, ReportsEveryNodeAndFrameOfARunningGraph) {
  constexpr int kFrames = 50;
  SetOption("always_on_recording");
  TestGraph graph;
  std::latch done(kFrames);
  TestSource& source = graph.AddSource("source");
  TestNode& filter = graph.Add("filter",
                               {.on_process =
                                    [](TestRun& run) {
                                      if (run.frame_number == 7) run.payload.reset();
                                      if (run.frame_number == 9) SleepFor(Milliseconds(2));
                                      return OkStatus();
                                    }},
                               source.output());
  graph.Add("sink", {.on_process = [&](TestRun&) { return done.count_down(), OkStatus(); }}, filter.output());
  RunnerRig rig(graph);
  analyzer_.emplace(graph, GraphConfiguration(), SystemProperties::GetInstance(), 1);
  rig.runner().SetPerformanceAnalyzer(&analyzer());
  for (const auto& node : graph.GetNodes()) node->SetPerformanceAnalyzer(&analyzer());
  EXPECT_EQ(analyzer().GetNodeStartDuration("filter"), std::nullopt);
  ASSERT_OK(rig.runner().StartGraph());
  for (int n = 0; n < kFrames; ++n) source.SendNext();
  done.wait();
  ASSERT_OK(rig.runner().StopGraph(/*flush=*/false));

  const CameraPerformanceDataFile report = analyzer().ConvertToProto();
  ASSERT_EQ(report.cameras(0).frames_size(), kFrames);
  for (const FramePerformanceData& frame : report.cameras(0).frames()) {
    SCOPED_TRACE(frame.frame_number());
    std::vector<std::string> nodes, ports;
    for (const NodePerformanceData& node : frame.nodes()) {
      nodes.push_back(StrCat(node.node_name(), "<", node.ready_port()));
      EXPECT_GT(node.queue_latency(), 0);
      EXPECT_LT(node.queue_latency(), node.start_time() - report.node_lifetimes(0).start_begin_time() + 1e9);
      if (node.node_name() == "filter" && frame.frame_number() == 9) EXPECT_GE(node.duration(), 2'000'000);
    }
    for (const auto& port : frame.payloads()) {
      ports.push_back(StrCat(port.node_name(), ":", port.port_name()));
      EXPECT_EQ(port.dropped(), frame.frame_number() == 7 && port.node_name() != "source");
      EXPECT_GE(port.completion_time(), port.send_time());
    }
    EXPECT_THAT(nodes, UnorderedElementsAre("filter<in0", "sink<in0"));
    EXPECT_THAT(ports, UnorderedElementsAre("source:out", "filter:out0", "sink:out0"));
  }
  for (const AggregateNodePerformanceData& node : report.cameras(0).session().nodes()) {
    EXPECT_EQ(node.processing_duration().count(), kFrames);
  }
  ASSERT_EQ(report.node_lifetimes_size(), 3);
  EXPECT_GT(report.node_lifetimes(0).stop_end_time(), report.node_lifetimes(0).start_end_time());
  EXPECT_NE(analyzer().GetNodeStartDuration("filter"), std::nullopt);
  EXPECT_GE(report.queues(0).total_pushes(), 2 * kFrames);
  std::set<std::string> pushed;  // in any order: a push is recorded after its worker has been woken
  for (const auto& push : report.queues(0).pushes()) pushed.insert(push.node_name());
  EXPECT_THAT(pushed, ElementsAre("filter", "sink"));
  EXPECT_THAT(report.graph().connections(0).ShortDebugString(),
              StartsWith(R"(from_node: "source" from_port: "out" to_node: "filter" to_port: "in0")"));

  std::ostringstream stats;
  analyzer().DumpGraphRunnerStats(stats);
  EXPECT_THAT(stats.str(), AllOf(StartsWith("GraphRunner Aggregate Stats (average per 1 of 2 NodeInputGroupHolders)"),
                                 testing::ContainsRegex("Per Node Input Stats:\n.* filter:[^\n]* after 50 invoc")));
}

TEST_P(AnalyzerQueuesTest, NodeEventsLieWithTheirFrameAndTheLaterCounts) {
  SetOption("always_on_recording");
  for (uint64_t value = 1; value <= 1000; ++value) analyzer().IncrementNodeCounter(sink_key(), 1, "tries", value);
  analyzer().RecordTimedCall(sink_key(), 1, "Fetch", 100, 250);
  analyzer().RecordNodeWarning(sink_key(), 1, "slow", Microseconds(3));

  const CameraPerformanceData camera = analyzer().ConvertToProto().cameras(0);
  EXPECT_THAT(camera.frames(0).nodes(), IsEmpty());
  ASSERT_EQ(camera.frames(1).nodes_size(), 1);
  const NodePerformanceData& node = camera.frames(1).nodes(0);
  EXPECT_EQ(node.counters().at("tries"), 1000);
  EXPECT_EQ(node.durations().at("Fetch"), 150);
  EXPECT_EQ(node.durations().at("slow"), 3000);
  EXPECT_EQ(node.event_times().at("Fetch::end"), 250);
  EXPECT_EQ(node.event_times().size(), 2);
  EXPECT_EQ(camera.session().nodes(0).name_counts().at("tries"), 1000);
}

TEST_P(AnalyzerQueuesTest, WatchdogNamesTheFramesThatWereSentAndNeverDone) {
  for (int64_t n = 0; n < 50; ++n) RunSink(n);
  analyzer().RecordPortDrop(0, 47, "sink0", "out0", kSinkOut, /*dropped=*/true);
  analyzer().RecordPortDrop(0, 48, "sink0", "out0", kSinkOut, /*dropped=*/false);
  analyzer().RecordPortDrop(0, 49, "", "stray", 12345, /*dropped=*/true);
  analyzer().DumpUnsignaledFrames(0);

  const std::string log = log_.text();
  EXPECT_THAT(log, HasSubstr(">>> Frame not signaled: sink0:out0 frame 48\n"));
  EXPECT_EQ(log.find("not signaled"), log.rfind("not signaled"));
  const std::vector<std::string> reports = ListReports();
  ASSERT_THAT(reports, ElementsAre(StartsWith("watchdog-")));
  CameraPerformanceDataFile report;
  ASSERT_OK(ReadBinaryProto(JoinPath(DevicePath(kReportDirectory), reports[0]), &report));
  EXPECT_TRUE(report.cameras(0).session().watchdog_fired());
  EXPECT_EQ(report.cameras(0).frames(0).frame_number(), 39);
}

TEST_P(AnalyzerQueuesTest, MemoryStopsGrowing) {
  SetOption("working_buffer_capacity", "20");
  SetOption("final_buffer_capacity", "30");
  properties_.emplace_back("vendor.camera.debug.graph_runner_queue_performance_analyzer.buffer_capacity", "100");
  android::base::SetMinimumLogSeverity(android::base::FATAL);
  const ActivationVote vote;
  int64_t n = 0;
  // Each frame does all that could make a list longer. The report's size also shows under a sanitizer's allocator.
  const auto measure_after = [&](int64_t frames) {
    for (const int64_t end = n + frames; n < end; ++n) {
      RunSink(n);
      Play({n, n + 1, kImageFailed, 0, {.video_recording = n % 2 == 0, .throttling_severity = n % 2 == 0}});
      analyzer().RecordFlush({.marks = {{0, 1}}});
      analyzer().RecordSensorStreamState(0, 0, 1);
      analyzer().RecordMulticamData(0, n, {&vote, 1}, nullptr, {}, std::nullopt);
      analyzer().RecordPortDrop(2, 0, "source2", "out", PortKeyHash("out", "source2"), false);
    }
    const size_t report_size = analyzer().ConvertToProto().ByteSizeLong();
    const struct mallinfo2 heap = mallinfo2();
    return std::pair(report_size, heap.uordblks + heap.hblkhd);
  };
  const auto [early_report, early_heap] = measure_after(5000);
  const auto [late_report, late_heap] = measure_after(10000);
  EXPECT_LT(late_report, early_report + 5000);
  EXPECT_LT(late_heap, early_heap + 50000);
  EXPECT_EQ(analyzer().ConvertToProto().cameras(0).session().entire_session().dropped_frames(), n);
}

TEST_P(AnalyzerQueuesTest, RecordsFromManyThreadsWhileReportsAreWritten) {
  SetOption("write_to_disk");
  SetOption("final_buffer_capacity", "20");
  properties_.emplace_back("vendor.camera.debug.graph_runner_queue_performance_analyzer.buffer_capacity", "100");
  analyzer();
  android::base::SetMinimumLogSeverity(android::base::FATAL);
  std::atomic<int64_t> calls = 0;
  std::vector<std::jthread> threads;
  for (uint32_t camera = 0; camera < 3; ++camera) {
    threads.emplace_back([&, camera](std::stop_token stop) {
      const ActivationVote vote;
      for (int64_t n = 0; !stop.stop_requested(); n = (n + 1) % 200) {
        Play({n, n + 1, n % 7 == 0 ? kImageFailed : 0, camera});
        analyzer().RecordIspEvent(camera, "entity", n, {.name = "event"});
        analyzer().RecordMulticamData(camera, n, {&vote, 1}, nullptr, {}, std::nullopt);
        RunSink(n);
        ++calls;
        calls.notify_one();
      }
    });
  }
  for (int round = 0; round < 5; ++round) {
    calls.wait(calls);
    std::ostringstream stats;
    analyzer().DumpGraphRunnerStats(stats);
    analyzer().DumpUnsignaledFrames(1);
    analyzer().DumpAndReset();
  }
  threads.clear();
  EXPECT_EQ(analyzer().ConvertToProto().cameras(0).session().nodes(0).processing_duration().count(), calls);
  EXPECT_EQ(std::ranges::count_if(ListReports(), [](const auto& name) { return !name.starts_with("multicam"); }), 10);
}

TEST_F(AnalyzerTest, PairsCallsWithTheirReadinessAndSerialization) {
  SetOption("always_on_recording");
  const auto run = [&](StatusOr<int64_t> result) {
    return analyzer().RecordProcessInput(sink_key(), std::nullopt, [&] { return result; });
  };
  analyzer().RecordRequestAccepted(0, 1, {});
  ASSERT_OK(run(0));  // without having been ready
  analyzer().RecordInputGroupReady(graph_.GetInputGroupHolders().back()->key(), "never run", 1);
  analyzer().RecordInputGroupReady(sink_key(), "first", 1);
  analyzer().RecordInputGroupReady(sink_key(), "second", 1);
  analyzer().RecordSerializationStart(sink_key());
  analyzer().RecordSerializationStop(sink_key());
  EXPECT_THAT(log_.text(), Not(HasSubstr("without a matching call")));
  analyzer().RecordSerializationStop(sink_key());
  EXPECT_THAT(log_.text(), HasSubstr("without a matching call"));
  analyzer().RecordVoluntaryContextSwitches(sink_key(), 3, 0);
  analyzer().RecordVoluntaryContextSwitches(sink_key(), 3, 5);
  ASSERT_OK(run(1));
  ASSERT_OK(run(2));
  EXPECT_EQ(run(InternalError("failed")), InternalError("failed"));

  const CameraPerformanceData camera = analyzer().ConvertToProto().cameras(0);
  ASSERT_EQ(camera.frames_size(), 3);
  EXPECT_EQ(camera.frames(0).nodes(0).queue_latency(), 0);
  EXPECT_EQ(camera.frames(1).nodes(0).ready_port(), "first");
  EXPECT_EQ(camera.frames(2).nodes(0).ready_port(), "second");
  const AggregateNodePerformanceData& node = camera.session().nodes(0);
  EXPECT_EQ(node.processing_duration().count(), 4);
  EXPECT_EQ(node.start_after_acceptance().count(), 1);
  EXPECT_EQ(node.serialization_delay().count(), 1);
  EXPECT_EQ(node.waits_per_call().mean(), 0.25);
  EXPECT_EQ(analyzer().ConvertToProto().cameras(1).session().nodes_size(), 0);
  EXPECT_EQ(analyzer().ConvertToProto().cameras(2).session().nodes_size(), 1);
}

TEST_F(AnalyzerTest, TheNodesOfFramesThatComeBackAreTheCamerasButTheFramesAreNot) {
  SetOption("always_on_recording");
  TestGraph graph;
  graph.Add("sink", {}, graph.AddSource("source", 2).output());
  graph.Add("developer", {}, graph.AddSource("returned", 2 | TimeDomain::kReturnedFrames).output());
  ASSERT_OK(graph.Finalize());
  analyzer_.emplace(graph, GraphConfiguration(), SystemProperties::GetInstance(), 1);
  const NodeInputGroupKeyView developer = graph.FindHolder("developer:group1")->key();
  ASSERT_OK(analyzer().RecordProcessInput(developer, std::nullopt, [] { return int64_t{5}; }));

  const CameraPerformanceDataFile report = analyzer().ConvertToProto();
  ASSERT_EQ(report.cameras_size(), 1);
  EXPECT_EQ(report.cameras(0).camera_id(), 2);
  ASSERT_EQ(report.cameras(0).session().nodes_size(), 1);
  EXPECT_EQ(report.cameras(0).session().nodes(0).node_name(), "developer");
  EXPECT_THAT(report.cameras(0).frames(), IsEmpty());
}

TEST_F(AnalyzerTest, LatenciesRestOnTheFramesThatHaveBothTimes) {
  const int64_t shutter_time = GetCurrentBootTimeNanos() - kFrameNs;
  const uint32_t responses[] = {0, 0, kImageFailed, kFlushed};
  for (int32_t n = 0; n < std::ssize(responses); ++n) {
    if (n > 0) analyzer().RecordRequestReceived(0, n);
    analyzer().RecordStartOfFrame(0, n, n + 10, 0, 0, shutter_time);
    analyzer().RecordPreviewUpdate(0, n);
    analyzer().RecordFrameworkResponse(0, n, responses[n], {.settings = n * 10});
  }
  const SessionPerformanceData session = analyzer().ConvertToProto().cameras(0).session();
  const double longest_ms = (GetCurrentBootTimeNanos() - shutter_time) / 1e6;
  EXPECT_EQ(session.response_latency().count(), 3);
  EXPECT_EQ(session.accepted_to_response_latency().ByteSizeLong(), 0);
  EXPECT_EQ(session.request_to_preview_latency().count(), 1);
  EXPECT_EQ(session.shutter_to_preview_latency().count(), 2);
  EXPECT_THAT(session.shutter_to_preview_latency().mean(), AllOf(testing::Ge(40), testing::Le(longest_ms)));
  EXPECT_EQ(session.metadata_sizes().ShortDebugString(), "settings: 20");
}

TEST_F(AnalyzerTest, SequencerSignalsFindTheFramesOfTheirRequests) {
  SetOption("always_on_recording");
  const NodeInputGroupKeyView waiting = graph_.GetInputGroupHolders().back()->key();
  analyzer().RecordRequestAccepted(0, 1, {.framework_request_id = 500});
  analyzer().RecordRequestAccepted(2, 4, {.framework_request_id = 501});
  analyzer().RecordNodeInstanceSequencerSignal(sink_key(), 500, 99, waiting, 501);
  analyzer().RecordNodeInstanceSequencerSignal(sink_key(), 500, 99, waiting, 502);

  const FramePerformanceData frame = analyzer().ConvertToProto().cameras(0).frames(1);
  ASSERT_EQ(frame.sequencer_signals_size(), 1);
  EXPECT_THAT(frame.sequencer_signals(0).ShortDebugString(),
              HasSubstr(R"(waiting_node: "sink2" time: 99 waiting_frame: 4)"));
  EXPECT_THAT(log_.text(), HasSubstr("Failed to lookup frame number for request 502 on camera 2"));
}

TEST_F(AnalyzerTest, AReceivedRequestIsATrackEventWithItsCameraAndFrame) {
  analyzer().RecordTuning(2, 7, 1);
  CameraPerfettoDataSource::Initialize();
  ASSERT_TRUE(platform::StartTrace(DevicePath("/trace")));
  for (const int level : {4, 20}) {
    PerfTrace::SetLevel(level);
    analyzer().RecordRequestReceived(2, 7);
  }
  PerfTrace::SetLevel(0);
  platform::StopTrace();

  platform::trace::Trace trace;
  ASSERT_OK(ReadBinaryProto(DevicePath("/trace"), &trace));
  std::string sections;
  for (const platform::trace::TracePacket& packet : trace.packet()) {
    const platform::trace::TrackEvent& event = packet.track_event();
    if (event.type() == event.SLICE_BEGIN) sections += StrCat("[", event.name());
    if (event.type() == event.SLICE_END) sections += "]";
    for (const auto& argument : event.debug_annotations()) sections += StrCat(" ", argument.ShortDebugString());
  }
  EXPECT_EQ(sections, R"([CPA: RecordRequestReceived uint_value: 2 name: "camera_id" int_value: 7 name: "frame_number")"
                      "[Waiting for mutex CPA: RingBuffers][Holding mutex CPA: RingBuffers[Lookup or insert frame]]]");
}

TEST_F(AnalyzerTest, ReportsTheIspTheLensAndTheSession) {
  SetOption("always_on_recording");
  properties_.emplace_back("vendor.camera.debug.enable_lens_performance_analyzer", "true");
  analyzer().RecordIspEntity(0, "csi", 0, {.text = "A", .time = 1});
  analyzer().RecordIspEntity(0, "pdp", 1, {.text = "B", .time = 2});
  analyzer().RecordIspEntity(0, "pdp", 1, {.text = "A", .time = 3});
  analyzer().RecordIspEvent(0, "pdp", 1, {.name = "isp_hang_recovery"});
  const OisSample ois_sample = {.kernel_timestamp_ns = 5, .dac = {6, 7}};
  analyzer().RecordOisSamples(0, 1, {&ois_sample, 1});
  analyzer().RecordTuning(0, 0, 18);
  analyzer().RecordTuning(0, 1, 11);
  for (const int64_t ms : {2, 5, 5, 300}) analyzer().RecordSensorDuration(0, 1, ms * 1'000'000 + 1);
  for (const auto& [id, severity] : {std::pair(5u, 2u), {7, 2}, {8, 3}, {6, 4}}) {
    analyzer().RecordRequestAccepted(2, id, {.framework_request_id = id, .throttling_severity = severity});
  }
  const auto tracker = std::make_shared<AllocationTracker>("session");
  for (const AllocationFlags flags : {kAllocDefault, kAllocSecure, kAllocFramework, kAllocJpegInput}) {
    tracker->LogEventData(AllocationTracker::Event::kAllocated, 1, "heap", "Heap", flags, nullptr, 1, {}, {}, {});
  }
  analyzer().SetAllocationTracker(tracker);
  analyzer().SetCameraMode(7);

  const CameraPerformanceDataFile report = analyzer().ConvertToProto();
  const FramePerformanceData& frame = report.cameras(0).frames(1);
  EXPECT_EQ(frame.isp_entities(0).ShortDebugString(), R"(name: "csi")");
  EXPECT_EQ(frame.isp_entities(1).ShortDebugString(),
            R"(name: "pdp" hardware_events { event: 2 time: 2 } hardware_events { event: 1 time: 3 })");
  EXPECT_EQ(report.isp_metadata().event_names().at(2), "B");
  EXPECT_EQ(frame.ois().ShortDebugString(), "samples { time: 5 dac_x: 6 dac_y: 7 }");
  EXPECT_EQ(frame.sensor_mode(), "4k@60fps");
  EXPECT_EQ(report.cameras(0).frames(0).sensor_mode(), "Unknown sensor mode");
  EXPECT_EQ(report.cameras(0).session().sensor_duration_median_ms(), 5.5);
  EXPECT_EQ(report.state_transitions().ShortDebugString(),
            "intervals { throttling_severity: 2 first_request_id: 5 last_request_id: 7 } "
            "intervals { throttling_severity: 3 first_request_id: 8 last_request_id: 8 }");
  std::vector<std::string> kinds;
  for (const AllocationTrackerLogData& entry : report.allocation_logs()) kinds.push_back(entry.allocation_kind());
  EXPECT_THAT(kinds, ElementsAre("Default", "Secure", "Framework", "JpegInput"));
  EXPECT_EQ(report.graph().scene_mode(), 15);
}

TEST_F(AnalyzerTest, MulticamDecisionsGetAFileOfTheirOwnButNotOnUserBuilds) {
  const ActivationVote vote = {.camera_id = 2, .client_id = ActivationVoteClientId::k3A, .zoom_range = {{1, 2}}};
  const ActivationVotes stored = {{vote.client_id, {{2, vote}}}};
  const auto run_session = [&] {
    analyzer().RecordMulticamData(0, 9, {}, &stored, {}, MulticamZoomSample{9, 1.5});
    analyzer().DumpAndReset();
    analyzer().DumpAndReset();  // nothing is left for this one
    analyzer_.reset();
  };
  {
    const platform::ScopedProperty user_build("ro.build.type", "user");
    analyzer().DumpUnsignaledFrames(0);
    run_session();
    EXPECT_THAT(ListReports(), IsEmpty());
  }
  run_session();
  ASSERT_THAT(ListReports(), ElementsAre(StartsWith("multicam-")));
  CameraPerformanceDataFile report;
  ASSERT_OK(ReadBinaryProto(JoinPath(DevicePath(kReportDirectory), ListReports()[0]), &report));
  EXPECT_EQ(report.ShortDebugString(),
            "multicam { resolutions { framework_request_id: 9 votes { camera_id: 2 client_id: 7 zoom_min: 1 zoom_max: "
            "2 } } zoom_samples { framework_request_id: 9 zoom_ratio: 1.5 } }");
}

}  // namespace
}  // namespace rezaz
