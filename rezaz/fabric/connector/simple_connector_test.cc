/*
 * Checks SimpleConnector in two ways. Play runs a script of pushes, fence signals, flushes,
 * standbys and rate changes on a TestEdge and turns each attempt to take a window into text, so a
 * table can compare whole sequences. Tests about fences, restarts or debug state drive a TestEdge
 * directly, and the fixture near the end joins typed ports to check which connections are refused
 * and what reaches the input. Order matters throughout, since the steps of a script share one edge
 * and each window taken moves the next one on.
 */
#include "rezaz/fabric/connector/simple_connector.h"

#include <map>
#include <string_view>

#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/core/data_types/dpm.h"
#include "rezaz/fabric/connector/edge_test_util.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

using ::testing::AllOf;
using ::testing::HasSubstr;

// Plays a script and returns the windows that its "?" steps found. The other steps are a letter and a frame number:
//   d sends a finished frame, p one in work, x a drop;  s and e end the work with success or an error;
//   F flushes, S announces standby;  1, 2 and 4 are decimation factors from that frame on.
std::string Play(const WindowParams& window, std::string_view script) {
  TestEdge edge(window);
  // Keeps the work of each p step by frame number, since s and e end it later. They look it up
  // with at(), which throws for a number that no p step sent.
  std::map<int64_t, std::shared_ptr<TestWork>> work;
  std::vector<std::string> windows;
  for (const std::string_view step : StrSplit(script, ' ')) {
    int64_t number = 0;
    // A bare "?" has nothing to parse, so the result goes unchecked; that step does not use the
    // number. A sign is accepted: F-1 flushes with -1, ahead of frame 0.
    SimpleAtoi(step.substr(1), &number);
    switch (step[0]) {
      // A refusal is recorded too, so a script also pins down when a window must not be ready yet.
      case '?': windows.push_back(edge.Take()); break;
      case 'd': edge.SendDone(number); break;
      case 'p': work[number] = edge.Send(number); break;
      case 'x': edge.SendDrop(number); break;
      case 's': work.at(number)->fence.Signal(OkStatus()); break;
      case 'e': work.at(number)->fence.Signal(InternalError("broken")); break;
      case 'F': edge.Flush(number); break;
      case 'S': edge.connector().OnStandby(number); break;
      // The digit before the frame number is the factor: 41 means factor 4 from frame 1 on, 14
      // means factor 1 from frame 4 on. An unlisted letter would end up here as well.
      default: edge.connector().UpdateFrameRate(step[0] - '0', number);
    }
  }
  return StrJoin(windows, " ");
}

// Counting from 0, window n nominally starts at skip * n + offset. With size 3 and offset -2 the
// first covers -2 to 0, so two fillers stand before frame 0 and d0 completes it. With skip 3 and
// offset 2 the windows are 2 and 5, and the frames between them are passed over.
TEST(SimpleConnectorTest, PlacesWindows) {
  constexpr int32_t kAlways = WindowParams::kAlwaysReady;
  // In "bounded queue" the limit is 2: d3 makes the oldest finished frame, 0, a drop, while the
  // unfinished frame 2 does not push 1 out as well.
  const struct {
    const char* what;
    // Slack lets a window start before its nominal place, never after it. In "slack runs out" it
    // is 2: windows 0 and 1 settle for the filler -1, window 2 can go back only to 0 and so waits
    // for s0, and window 3 takes 3 although 4 is queued.
    WindowParams window;
    // A flush goes by windows: with offset -1, F1 drops frame 0, which window 1 shows, but spares
    // frame 1 for window 2. Where S0 has filled positions 1 and 2, a later d1 and d2 add nothing
    // and d3 takes 3, whereas the drops x1 to x3 move on to 3, 4 and 5.
    const char* script;
    // Brackets hold one window and "-" stands for none. A plain number is a frame, x a drop that
    // was sent or took a frame's place, and _ a filler for a position that no producer filled.
    const char* windows;
  } cases[] = {
      {"waits for the fence", {}, "? p0 p1 s1 ? s0 ? ? ?", "- - [0] [1] -"},
      {"a failure is done too", {}, "p0 e0 x1 ? ?", "[x0] [x1]"},
      {"the first number is free", {}, "d7 d8 ? ?", "[7] [8]"},
      {"asynchronous", {.asynchronous = true}, "? p0 ? ?", "- [0] -"},
      {"history", {.size = 3, .offset = -2}, "? d0 ? d1 d2 ? ?", "- [_-2 _-1 0] [_-1 0 1] [0 1 2]"},
      {"lag", {.offset = -2}, "? ? ? d0 ?", "[_-2] [_-1] - [0]"},
      {"batches", {.size = 2, .skip = 2}, "d0 ? d1 d2 ? ? d3 ?", "- [0 1] - [2 3]"},
      {"last of each batch", {.skip = 3, .offset = 2}, "d0 d1 ? d2 ? d3 d4 ? d5 ?", "- [2] - [5]"},
      {"first window ignored", {.size = 2, .skip = 2, .ignore_first_window = true}, "? d0 d1 d2 d3 ?", "[_0 _1] [2 3]"},

      {"slack runs out", {.acceptable_slack = 2}, "? ? ? p0 ? s0 ? ? d1 d2 d3 d4 ?", "[_-1] [_-1] - - [0] - [3]"},
      {"slack passes over work", {.acceptable_slack = 2}, "d0 p1 ? ? s1 p2 ?", "[0] [0] [1]"},
      {"asynchronous slack", {.acceptable_slack = 1, .asynchronous = true}, "p0 p1 ? ? ? ?", "[0] [1] [1] -"},
      {"always ready", {.acceptable_slack = kAlways}, "? ? d0 d1 ? ? d2 d3 d4 d5 ?", "[_-1] [_-1] [1] [1] [4]"},
      {"a drop is newest", {.acceptable_slack = 2}, "d0 x1 ? ?", "[0] [x1]"},
      {"lookback", {.acceptable_slack = 2, .drop_lookback = 2}, "d0 x1 x2 x3 ? ? ? ?", "[0] [0] [0] [x3]"},
      {"slack never looks ahead",
       {.size = 3, .offset = -2, .acceptable_slack = 1},
       "? ? d0 d1 ?",
       "[_-3 _-2 _-1] - [_-1 0 1]"},

      {"bounded queue", {.maximum_non_drops = 2}, "d0 d1 p2 d3 ? ?", "[x0] [1]"},
      {"bounded, asynchronous",
       {.asynchronous = true, .maximum_non_drops = 2},
       "p0 p1 x2 p3 ? ? ? ?",
       "[x0] [1] [x2] [3]"},

      {"flush", {}, "d0 p1 F2 d2 d3 ? ? ? ?", "[x0] [x1] [x2] [3]"},
      {"flush before any frame", {}, "F-1 d0 ?", "[0]"},
      {"flush spares later windows", {.offset = -1}, "d0 d1 F1 ? ? ?", "[_-1] [x0] [1]"},
      {"flush fills a lookahead", {.skip = 2, .offset = 1}, "d0 ? F0 ? d1 d2 d3 ?", "- [_1] [3]"},
      {"early flush pads once", {.skip = 2, .offset = 1}, "F-1 F-1 d0 d1 ?", "[1]"},
      {"flush pads once", {.offset = 1, .acceptable_slack = 1}, "d0 F0 F0 ? d1 d2 ?", "[_1] [2]"},
      {"flush in standby pads no more", {.offset = 1, .acceptable_slack = 1}, "d0 S0 F0 ? d1 d2 ?", "[_1] [2]"},

      {"standby after its frame", {.skip = 3, .offset = 2}, "d0 ? S0 ? d1 d2 d3 d4 d5 ?", "- [_2] [5]"},
      {"standby before its frame", {.skip = 3, .offset = 2}, "S0 ? d0 ?", "- [_2]"},
      {"drops stay ahead", {.skip = 3, .offset = 2}, "d0 S0 ? x1 x2 x3 ?", "[_2] [x5]"},

      {"decimation",
       {.offset = VariableOffset(0, 4)},
       "d0 d1 d2 d3 d4 41 14 ? ? ? ? ? ? ? ? ? ?",
       "[_-4] [_-3] [1] [2] [3] [3] [3] [3] [4] -"},
  };
  // In "decimation" the windows first trail by 4. Windows 2 to 4 trail by 1 and show 1, 2 and 3.
  // Back at 4, window 5 would return to 1, but windows never move backwards, so 3 repeats until
  // window 8 reaches 8 - 4 = 4.
  for (const auto& [what, window, script, windows] : cases) EXPECT_EQ(Play(window, script), windows) << what;
}

TEST(SimpleConnectorTest, FlushAbortsProducersUnlessAskedNotTo) {
  for (const bool skip_abort : {false, true}) {
    TestEdge edge({});
    const auto queued = edge.Send(0);
    EXPECT_TRUE(edge.connector().IsWaitingForFrameDone());
    // The mark lies ahead of the last frame sent, so it covers the queued frame 0 and also frame
    // 1, which arrives only later.
    edge.Flush(1, skip_abort);
    // The connector stops waiting even with skip_abort, when the producer's fence is still open.
    EXPECT_FALSE(edge.connector().IsWaitingForFrameDone());
    EXPECT_EQ(edge.Take(), "[x0]");
    const auto late = edge.Send(1);
    // A zero timeout only polls the fence. The two messages tell a frame dropped by the flush
    // itself from one that came in after it.
    EXPECT_EQ(queued->fence.WaitForDone(ZeroDuration()), skip_abort ? FenceState() : AbortedError("graph flush"));
    EXPECT_EQ(late->fence.WaitForDone(ZeroDuration()),
              skip_abort ? FenceState() : AbortedError("dropped in connector"));
  }
}

// The flush gives up on frame 0 but leaves its fence open. When that fence signals later, it must
// not be counted as the end of frame 1, or the connector would report too early that it waits for
// nothing.
TEST(SimpleConnectorTest, FramesFromBeforeAFlushDoNotHideLaterOnes) {
  TestEdge edge({});
  const auto before = edge.Send(0);
  edge.Flush(0, /*skip_abort=*/true);
  const auto after = edge.Send(1);
  before->fence.Signal(OkStatus());
  EXPECT_TRUE(edge.connector().IsWaitingForFrameDone());
  after->fence.Signal(OkStatus());
  EXPECT_FALSE(edge.connector().IsWaitingForFrameDone());
}

// Both runs send a frame number 0, so a late signal from the first run could be mistaken for the
// second frame. The "-" shows that it is not. The last signal comes after the edge is gone and
// must do no harm.
TEST(SimpleConnectorTest, FencesOutliveTheirRunAndTheConnector) {
  auto edge = std::make_unique<TestEdge>(WindowParams());
  const auto first_run = edge->Send(0);
  edge->Restart();
  const auto second_run = edge->Send(0);
  first_run->fence.Signal(OkStatus());
  EXPECT_EQ(edge->Take(), "-");
  edge.reset();
  second_run->fence.Signal(OkStatus());
}

// Each call before the restart would leave a trace if it counted: frame 5 would make frame 0 break
// the sequence, the flush would turn frame 1 into a drop, and the standby would put a filler at
// position 1.
TEST(SimpleConnectorTest, IgnoresEverythingBetweenRuns) {
  TestEdge edge({.skip = 2, .offset = 1});
  edge.connector().Reset();
  edge.SendDone(5);
  edge.Flush(5);
  edge.connector().OnStandby(0);
  edge.Restart();
  edge.SendDone(0);
  edge.SendDone(1);
  EXPECT_EQ(edge.Take(), "[1]");
}

// The window needs positions 0 to 2, which are frames 10 to 12. The debug state gives the range in
// absolute numbers but the unfinished frame as position 1, that is frame 11.
TEST(SimpleConnectorTest, ReportsWhatItWaitsFor) {
  TestEdge edge({.size = 3, .skip = 3});
  EXPECT_THAT(edge.connector().GetInput(), StatusIs(StatusCode::kFailedPrecondition, HasSubstr("no frame available")));
  edge.SendDrop(10);
  const auto pending = edge.Send(11);
  edge.SendDone(12);
  EXPECT_THAT(edge.connector().GetInput(), StatusIs(StatusCode::kFailedPrecondition, HasSubstr("not yet ready")));
  const ConnectorDebugState state = edge.connector().GetDebugState();
  EXPECT_EQ(state.absolute_frame_range, (std::pair<int64_t, int64_t>(10, 12)));
  EXPECT_EQ(state.drop_count, 1u);
  EXPECT_TRUE(state.has_full_window && !state.is_ready);
  EXPECT_EQ(state.unsignalled_rel_frames, std::vector<int64_t>{1});
}

// A repeated number is refused like a skipped one. In the third script frame 0 lies before the
// first window, which starts at 1, and still counts for the sequence. Rate changes must not go
// back either: factor 2 from frame 5, then factor 1 from frame 4.
TEST(SimpleConnectorDeathTest, SequencesHaveNoGaps) {
  EXPECT_DEATH(Play({}, "d0 d2"), "no gaps");
  EXPECT_DEATH(Play({}, "d0 d0"), "no gaps");
  EXPECT_DEATH(Play({.skip = 2, .offset = 1}, "d0 d2"), "no gaps");
  EXPECT_DEATH(Play({.offset = VariableOffset(0, 2)}, "25 14"), "received for a previous frame");
}

class SimpleConnectorPortsTest : public ::testing::Test {
 protected:
  // The connector keeps plain pointers to both ports, so the tests declare the ports before it.
  // When connecting fails, it is thrown away without being started.
  StatusOr<std::shared_ptr<SimpleConnector>> Connect(OutputPort& output, InputPort& input) {
    auto connector = std::make_shared<SimpleConnector>(&output, &input, nullptr);
    RETURN_IF_ERROR(connector->Connect());
    RETURN_IF_ERROR(connector->Start());
    return connector;
  }

  TimeDomainHolder source_{std::make_shared<TimeDomain>("sensor")};
};

TEST_F(SimpleConnectorPortsTest, RefusesPortsThatDoNotFitAndNamesBoth) {
  TypedOutputPort<TestValue> output("producer", source_);
  TypedInputPort<TestWork> other_type("consumer");
  TypedInputPort<TestValue> other_domain("consumer");
  ASSERT_OK(other_domain.time_domain_holder().SetDomain(std::make_shared<TimeDomain>("gyro")));
  TypedInputPort<TestValue> taken("consumer");
  ASSERT_OK_AND_ASSIGN(const auto first, Connect(output, taken));

  // The inputs share the name "consumer" so that one expected text, "producer to consumer", fits
  // each refusal.
  const std::pair<InputPort*, const char*> cases[] = {{&other_type, "incompatible FrameTypePatterns"},
                                                      {&other_domain, "already has domain"},
                                                      {&taken, "pre-existing connection"}};
  for (const auto& [input, reason] : cases) {
    EXPECT_THAT(Connect(output, *input),
                StatusIs(StatusCode::kFailedPrecondition, AllOf(HasSubstr(reason), HasSubstr("producer to consumer"))));
  }
  // A refused connection leaves nothing behind: the output counts only its first consumer, and the
  // taken input keeps its producer.
  EXPECT_EQ(output.GetConsumerCount(), 1u);
  EXPECT_FALSE(other_domain.IsConnected());
  EXPECT_EQ(taken.GetProducer(), &output);
}

TEST_F(SimpleConnectorPortsTest, AConsumerThatChangesPayloadsIsTheLast) {
  TypedOutputPort<TestValue> output("out", source_), forward("forward", source_);
  TypedInputPort<TestValue> writer("writer", WindowParams(), /*mutable_payload_access=*/true), reader("reader");
  ASSERT_OK_AND_ASSIGN(const auto connector, Connect(output, writer));
  // A death test runs its statement in a child process, so this attempt does not change the ports
  // used below.
  EXPECT_DEATH(Connect(output, reader).IgnoreError(), "mutable payload access");

  const auto frame = std::make_shared<InlinePayloadFrame<TestValue>>(source_.domain(), false, 0, 0, TestValue());
  EXPECT_DEATH(frame->GetMutablePayload<TestValue>().IgnoreError(), "Mutable access not enabled");
  output.Send(frame);
  forward.Send(frame);
  // The second send goes through a port with no consumer and does not take the access away again.
  EXPECT_OK(frame->GetMutablePayload<TestValue>());
}

TEST_F(SimpleConnectorPortsTest, RequestsShowOnlyTheSettingsThatAPortLists) {
  TypedOutputPort<RequestPayload> output("request", source_);
  RequestInputPort listing("listing", MetadataAccessList({ANDROID_CONTROL_MODE}));
  RequestInputPort skipping("skipping", MetadataAccessList({ANDROID_CONTROL_MODE}), {}, true);
  ASSERT_OK_AND_ASSIGN(const auto to_listing, Connect(output, listing));
  ASSERT_OK_AND_ASSIGN(const auto to_skipping, Connect(output, skipping));

  const auto settings = std::make_shared<CameraMetadataImplementation>();
  UpdateMetadataOrDie(ANDROID_CONTROL_MODE, uint8_t{1}, settings.get());
  UpdateMetadataOrDie(ANDROID_CONTROL_AF_MODE, uint8_t{2}, settings.get());
  const GraphRequestParam request = {.frame_number = 40, .request_settings = settings};
  // The request's own number, 40, differs from the frame number, 0, so the checks below can tell
  // them apart.
  output.SendPayload(0, RequestPayload(std::make_shared<GraphRequestParam>(request)),
                     StatusOr<Frame::MulticamState>(Frame::MulticamState{.lead_camera_id = 3}));

  ASSERT_OK_AND_ASSIGN(const RelFrameBundle listed, to_listing->GetInput());
  // The reference holds only as long as the bundle does.
  const Frame& frame = *listed[0].frame();
  EXPECT_EQ((*frame.GetPayload<RequestPayload>())->request_id(), 40u);
  EXPECT_EQ((*frame.GetMulticamState())->lead_camera_id, 3u);
  EXPECT_TRUE((*frame.AsMetadata())->Exists(ANDROID_CONTROL_MODE));
  EXPECT_DEATH((*frame.AsMetadata())->GetEntry(ANDROID_CONTROL_AF_MODE), "");
  ASSERT_OK_AND_ASSIGN(const RelFrameBundle whole, to_skipping->GetInput());
  // Compares pointers: this port gets the very settings object that was sent, not a filtered view.
  EXPECT_EQ(*whole[0].frame()->AsMetadata(), settings);
}

TEST_F(SimpleConnectorPortsTest, PowerModesSurviveAFlush) {
  const auto pattern = [] { return FrameTypePattern::ForControlType(DpmFrame::control_type_id()); };
  OutputPort output("dpm_mode", pattern(), source_);
  InputPort input("dpm_mode", pattern()), lagging("lagging", pattern(), {.offset = -1});
  EXPECT_DEATH(Connect(output, lagging).IgnoreError(), "must have 0 window offset");
  ASSERT_OK_AND_ASSIGN(const auto connector, Connect(output, input));
  output.Send(std::make_shared<DpmFrame>(source_.domain(), 0, PowerMode::kStandby, PowerModeUpdateInfo()));
  // An ordinary frame 0 would come out of this flush as a drop, as in the "flush" case above; the
  // power mode must still be readable.
  connector->Flush({source_.domain(), 0}, false);
  ASSERT_OK_AND_ASSIGN(const RelFrameBundle window, connector->GetInput());
  EXPECT_EQ(GetPowerModeFromFrame(*window[0].frame()), PowerMode::kStandby);
}

}  // namespace
}  // namespace rezaz
