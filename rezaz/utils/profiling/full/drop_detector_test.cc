/*
 * Tests drop detection through the whole analyzer: frames are played with chosen sensor counters
 * and responses, and the outcome is read from the report, the log and the report files. A gap is
 * made by letting the counter advance further than the frame number. Tests with several cases call
 * DumpAndReset() between them, so that counts of one do not reach the next. Tests about severity
 * capture the errors separately, because an excused loss is still logged as information.
 */
#include <gmock/gmock.h>

#include "rezaz/api/profiling/camera_perfetto_data_source.h"
#include "rezaz/utils/profiling/full/analyzer_test_util.h"

namespace rezaz {
namespace {

using ::testing::AllOf;
using ::testing::AnyOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

using DropDetectorTest = AnalyzerTest;

std::vector<int> FrameNumbers(const CameraPerformanceData& camera) {
  std::vector<int> numbers;
  for (const FramePerformanceData& frame : camera.frames()) numbers.push_back(frame.frame_number());
  return numbers;
}

// Both ends belong to a range: {{0, 2}, {5, 6}} gives 0, 1, 2, 5, 6.
std::vector<int> Ranges(std::initializer_list<std::pair<int, int>> ranges) {
  std::vector<int> numbers;
  for (const auto& [first, last] : ranges) {
    for (int n = first; n <= last; ++n) numbers.push_back(n);
  }
  return numbers;
}

TEST_F(DropDetectorTest, FindsTroubleWhereItWasPutAndKeepsOnlyTheFramesAround) {
  for (int64_t n = 0; n < 1000; ++n) {
    if (n == 700) analyzer().RecordLateConfiguration(0, n, LateConfigurationStage::kCameraInterface, 1);
    // A late configuration with stage kNone is no trouble: the report below has no frames around
    // 800.
    if (n == 800) analyzer().RecordLateConfiguration(0, n, LateConfigurationStage::kNone, 1);
    // From frame 99 to 100 the counter goes from 109 to 112, which is one step for the frame and
    // two lost ones.
    Play({.number = n, .counter = n + (n < 100 ? 10 : 12), .response = n == 5 || n == 400 ? kImageFailed : 0});
  }

  const CameraPerformanceDataFile report = analyzer().ConvertToProto();
  const CameraPerformanceData& camera = report.cameras(0);
  // Ten frames are kept before a trouble and three after it. For frame 5 the range is cut off at
  // 0.
  EXPECT_EQ(FrameNumbers(camera), Ranges({{0, 8}, {90, 103}, {390, 403}, {690, 703}}));
  for (const FramePerformanceData& frame : camera.frames()) {
    const int n = frame.frame_number();
    SCOPED_TRACE(n);
    EXPECT_EQ(frame.request_id(), n);
    EXPECT_GT(frame.framework_response_time(), 0);  // also of those that were still to come
    EXPECT_EQ(frame.counted_sensor_drops(), n == 100 ? 2 : 0);
    EXPECT_EQ(frame.dropped(), n == 5 || n == 400);
    ASSERT_EQ(frame.late_configurations_size(), n == 700);
    if (n == 700) EXPECT_EQ(frame.late_configurations(0).ShortDebugString(), "stage: 5 cause: 1");
  }
  const SessionPerformanceData::ScopeAggregates& all = camera.session().entire_session();
  // The 1000 requests and the 2 sensor frames lost before frame 100. The failed frames 5 and 400
  // are already among the requests, so 4 of 1002 are lost.
  EXPECT_EQ(all.sensor_frames(), 1002);
  EXPECT_FLOAT_EQ(all.drop_rate_with_sensor_drops(), 4.0 / 1002);
  EXPECT_FLOAT_EQ(all.drop_rate_without_sensor_drops(), 2.0 / 1000);
  // The counters run from 10 to 1011, which is 1001 periods of 0.04 s. Of the 999 frames after the
  // first, two were dropped, which leaves 997.
  EXPECT_FLOAT_EQ(all.frame_rate(), 997 / (1001 * 0.04));
  EXPECT_THAT(report.cameras(2).frames(), IsEmpty());

  analyzer().DumpAndReset();
  EXPECT_THAT(log_.text(),
              AllOf(HasSubstr("detected 2 dropped sensor frame(s) between frames 99 and 100 on camera 0 request 100"),
                    HasSubstr("frame 400 on camera 0 (role: N/A), reported to upper layer as dropped, reason: IMAGE"),
                    HasSubstr("frame 700 on camera 0 late configured: CAMERA_INTERFACE (KERNEL_DELAY)"),
                    HasSubstr("[CPA] camera 0 (preview_only) num request frames = 1000; num sensor frames = 1002; num "
                              "frames dropped = 4 (2 skipped by sensor); num frames flushed = 0; frame drop rate = "
                              "0.399202%; average fps = 24.9001\n"),
                    Not(HasSubstr("video_recording"))));
}

// Frames are given as number, counter, response, camera and request. The plain case loses 15 - 10
// - 2 = 3. After a flush, the step from 10 to 20 is ignored, but the one from 20 to 22 counts
// once; the exempt request behaves alike. The last two cases differ in the camera that runs in
// between: camera 1 makes the old counter of camera 0 meaningless, while after camera 2 the gap of
// 20 - 10 - 1 = 9 still counts.
TEST_F(DropDetectorTest, AGapOfTheCounterCountsUnlessItHasAReason) {
  const RequestAnalyzerRecord leads = {.leader_camera = 0};
  const RequestAnalyzerRecord resumes = {.inflight_requests = 1, .leader_camera = 0};
  const RequestAnalyzerRecord resumes_alone = {.inflight_requests = 1};
  const RequestAnalyzerRecord two = {.inflight_requests = 2};
  const RequestAnalyzerRecord two_of_lead = {.inflight_requests = 2, .leader_camera = 0};
  const struct {
    const char* name;
    std::vector<TestFrame> frames;
    int counted;
    int raw;
  } cases[] = {
      {"plain", {{5, 10}, {7, 15}}, 3, 3},
      {"after stream-on", {{0, 10}, {1, 12}}, 0, 1},
      {"sensor restarted", {{5, 10}, {6, 1}, {7, 2}}, 0, 0},
      {"after a flush", {{5, 10, kFlushed}, {6, 20}, {7, 22}}, 1, 1},
      {"after a pause", {{5, 10, 0, 0, leads}, {6, 20, 0, 0, resumes}}, 0, 0},
      {"after a pause of a camera without others", {{5, 10}, {6, 20, 0, 0, resumes_alone}}, 0, 0},
      {"two requests at a time", {{5, 10}, {6, 12, 0, 0, two}, {7, 14, 0, 0, two}}, 0, 2},
      {"two of one lens", {{5, 10, 0, 0, leads}, {6, 12, 0, 0, two_of_lead}}, 1, 1},
      {"exempt request", {{51, 10}, {52, 20}, {53, 22}}, 1, 1},
      {"sensor served another camera", {{5, 10}, {0, 11, 0, 1}, {6, 20}}, 0, 0},
      {"another sensor ran", {{5, 10}, {0, 11, 0, 2}, {6, 20}}, 9, 9},
  };
  for (const auto& c : cases) {
    analyzer().SetDropExemptRequestBase(50);
    for (const TestFrame& frame : c.frames) Play(frame);
    const auto all = analyzer().ConvertToProto().cameras(0).session().entire_session();
    EXPECT_EQ(all.counted_sensor_drops(), c.counted) << c.name;
    EXPECT_EQ(all.raw_sensor_drops(), c.raw) << c.name;
    analyzer().DumpAndReset();
  }
}

// Frame 1 of both cameras is late without an error, although camera 2 has two requests in flight,
// because the leading camera has just one. With frame 2 the leader has two as well, and both
// cameras report an error.
TEST_F(DropDetectorTest, OnlyARequestThatDoesNotFollowAPauseCanBeLate) {
  constexpr uint32_t kLateRequest = 3;
  const LogCapture errors(android::base::ERROR);
  for (const int requests : {1, 2}) {
    // The other camera is still busy with the request before.
    for (const uint32_t camera : {0, 2}) {
      Play({.number = requests,
            .counter = 10 + requests,
            .camera = camera,
            .request = {.inflight_requests = camera == 0 ? requests : 2, .leader_camera = 0}});
      analyzer().RecordLateConfiguration(camera, requests, LateConfigurationStage::kSensor, kLateRequest);
    }
  }
  EXPECT_EQ(errors.text(),
            "[CPA] frame 2 on camera 0 late configured: SENSOR (LATE_REQUEST)\n"
            "[CPA] frame 2 on camera 2 late configured: SENSOR (LATE_REQUEST)\n");
}

// Where the lens changes, the new lead has no other request, but there was no pause.
TEST_F(DropDetectorTest, WhatIsLostWhileTheLensChangesIsALoss) {
  const RequestAnalyzerRecord before = {.inflight_requests = 3, .leader_camera = 0};
  const auto after = [](int32_t inflight_requests) {
    return RequestAnalyzerRecord{.inflight_requests = inflight_requests, .leader_camera = 2, .follower_camera = 0};
  };
  for (const int number : {1, 2}) Play({.number = number, .counter = number + 1, .request = before});
  Play({.number = 1, .counter = 1, .camera = 2, .request = after(1)});
  // Camera 0 was at frame 2 with counter 3, so 10 - 3 - 1 = 6 frames are lost. The start of camera
  // 2 in between does not excuse them.
  Play({.number = 3, .counter = 10, .request = after(3)});
  EXPECT_EQ(analyzer().ConvertToProto().cameras(0).session().entire_session().counted_sensor_drops(), 6);
}

TEST_F(DropDetectorTest, ASensorThatKeepsStepWithAnotherLosesFramesWithoutAnError) {
  constexpr uint32_t kSynchronization = 2, kLateRequest = 3;
  // The camera loses a frame before each of these.
  const auto play_late = [&](int64_t frame, uint32_t cause) {
    analyzer().RecordRequestAccepted(0, frame, {.inflight_requests = 5});
    analyzer().RecordLateConfiguration(0, frame, LateConfigurationStage::kSensor, cause);
    analyzer().RecordStartOfFrame(0, frame, 2 * frame, 0, 0, frame * kFrameNs);
  };
  const LogCapture errors(android::base::ERROR);
  Play({.number = 4, .counter = 8});
  play_late(5, kSynchronization);
  // Counters 1 and 3 for frames 0 and 1 are the single loss after stream-on, which excuses one
  // late request of camera 0.
  for (const int64_t frame : {0, 1}) Play({.number = frame, .counter = 1 + 2 * frame, .camera = 2});  // that starts
  play_late(6, kLateRequest);
  EXPECT_EQ(errors.text(), "");
  // The excuse was used up by frame 6, so this one gives two errors: the late configuration and
  // the lost frame.
  play_late(7, kLateRequest);
  EXPECT_THAT(errors.text(),
              AllOf(HasSubstr("frame 7 on camera 0 late configured"), HasSubstr("between frames 6 and 7")));
}

TEST_F(DropDetectorTest, FramesDuringAFlushAreNeitherRecordedNorMissed) {
  Play({.number = 0, .counter = 10});
  analyzer().SetFlushing(true);
  Play({.number = 1, .counter = 15, .response = kImageFailed});
  analyzer().SetFlushing(false);
  // Frame 1 is not recorded, but its counter is remembered: 16 - 15 - 1 = 0. Measured from frame 0
  // instead, 16 - 10 - 2 = 4 frames would seem lost.
  Play({.number = 2, .counter = 16});
  EXPECT_EQ(analyzer().ConvertToProto().cameras(0).session().entire_session().drop_rate_with_sensor_drops(), 0);
}

TEST_F(DropDetectorTest, AFlushedFrameIsNoDropAndCountsAlsoWhenItsShutterComesLast) {
  Play({.number = 0, .counter = 10});
  analyzer().RecordFrameworkResponse(0, 1, kFlushed, {});
  // The flush was recorded first, so the step from 10 to 15 is not taken for four lost frames.
  analyzer().RecordStartOfFrame(0, 1, 15, 0, 0, 15 * kFrameNs);
  analyzer().DumpAndReset();
  EXPECT_THAT(log_.text(), AllOf(HasSubstr("frame_number=1 on camera 0, skip_reason(s)=CameraFlushed\n"),
                                 HasSubstr("num request frames = 2; num sensor frames = 2; num frames dropped = 0 (0 "
                                           "skipped by sensor); num frames flushed = 1;")));
}

// As when a session closes with requests that the sensor has not begun.
TEST_F(DropDetectorTest, AFrameThatTheSensorNeverTookIsOneOfTheDroppedFrames) {
  for (const int taken : {4, 1}) {
    for (int64_t n = 0; n < taken; ++n) Play({.number = n, .counter = n + 10});
    // These frames get a response but no start of frame, so they appear as dropped requests and
    // not as a gap of the counter.
    for (int64_t n = taken; n < 8; ++n) analyzer().RecordFrameworkResponse(0, n, kImageFailed, {});
    const auto all = analyzer().ConvertToProto().cameras(0).session().entire_session();
    EXPECT_EQ(all.sensor_frames(), 8);
    EXPECT_FLOAT_EQ(all.drop_rate_with_sensor_drops(), (8 - taken) / 8.f);
    // A single started frame spans no time, hence the rate of 0.
    EXPECT_FLOAT_EQ(all.frame_rate(), taken == 1 ? 0 : 25);
    analyzer().DumpAndReset();
  }
}

TEST_F(DropDetectorTest, TheGoodFramesOfACameraWithoutShutterTimesCountToo) {
  // Ten failures in 200 frames are 5%, which is above the 2% that leaves a report after more than
  // 100 frames.
  for (int64_t n = 0; n < 200; ++n) analyzer().RecordFrameworkResponse(0, n, n >= 50 && n < 60 ? kImageFailed : 0, {});
  EXPECT_FLOAT_EQ(analyzer().ConvertToProto().cameras(0).session().entire_session().drop_rate_with_sensor_drops(),
                  0.05);
  analyzer().DumpAndReset();
  EXPECT_THAT(ListReports(), ElementsAre(testing::StartsWith("high-drop-rate")));
}

TEST_F(DropDetectorTest, RecordingAndRolesCutTheSessionIntoSegments) {
  analyzer().SetCameraMode(3);  // keeps 20 frames before and 6 after
  for (int64_t n = 0; n < 120; ++n) {
    const RequestAnalyzerRecord request = {.video_recording = n >= 30 && n < 60,
                                           .follower_camera = n >= 90 ? 0 : UINT32_MAX};
    Play({.number = n, .counter = n + 10, .response = n == 31 ? kImageFailed : 0, .request = request});
  }
  // Keeping is caused by the mode changes at 30 and 60, the failure at 31 and the role change at
  // 90. So 10 to 37 covers two troubles: 30 - 20 and 31 + 6.
  const CameraPerformanceData camera = analyzer().ConvertToProto().cameras(0);
  std::vector<std::string> segments;
  for (const auto& s : camera.session().intervals()) {
    segments.push_back(StrCat(s.first_frame(), "-", s.last_frame(), " ", s.first_request_id(), "-", s.last_request_id(),
                              s.video_recording() ? " video" : "", s.is_follower() ? " follower" : ""));
  }
  EXPECT_THAT(segments, ElementsAre("0-29 0-29", "30-59 30-59 video", "60-89 60-89", "90-119 90-119 follower"));
  EXPECT_EQ(camera.session().video_recording().dropped_frames(), 1);
  EXPECT_EQ(camera.session().preview_only().dropped_frames(), 0);
  // The recording between the preview segments must not count as their time, or the rate would
  // fall below 25.
  EXPECT_FLOAT_EQ(camera.session().preview_only().frame_rate(), 25);
  EXPECT_EQ(FrameNumbers(camera), Ranges({{10, 37}, {40, 66}, {70, 96}}));
}

// The limit of one trigger a minute is the process's, so all of them are in this test.
TEST_F(DropDetectorTest, TriggersFireOnBurstsAndKeepTheirRateLimit) {
  CameraPerfettoDataSource::Initialize();
  int64_t number = 0;
  int64_t counter = 10;
  const auto play = [&](int frames, int fail_every) {
    for (int i = 1; i <= frames; ++i) Play({number++, counter++, i % fail_every == 0 ? kImageFailed : 0});
  };
  // One failure in four gives at most 8 among 30 successive frames, below the limit of 10.
  play(120, 4);  // never ten in thirty
  // More than 30 good frames empty the window, so that earlier failures do not add to a later
  // burst.
  play(40, 100);
  counter += 3;  // a large skip, but nobody traces
  play(40, 100);
  EXPECT_THAT(log_.text(), Not(AnyOf(HasSubstr("frequent-frame-drops"), HasSubstr("large-sensor-skip"))));

  // Thirty failures are three bursts, as the window is cleared after every ten. The first fires,
  // and the log shows the others being ignored.
  play(30, 1);
  EXPECT_THAT(platform::TakeTraceTriggers(), testing::SizeIs(1));
  EXPECT_THAT(log_.text(), HasSubstr("Trace trigger for android.hardware.camera.frequent-frame-drops will be ignored"));

  ASSERT_TRUE(platform::StartTrace(DevicePath("/trace")));
  // A gap of two is below the limit of three for a large skip, even while tracing.
  counter += 2;
  play(40, 100);
  EXPECT_THAT(log_.text(), Not(HasSubstr("large-sensor-skip")));
  // Now the gap is large enough. The rate limit still holds the trigger back, so the message that
  // it is ignored shows that it was requested.
  counter += 3;
  play(1, 100);
  platform::StopTrace();
  EXPECT_THAT(log_.text(), HasSubstr("Trace trigger for android.hardware.camera.large-sensor-skip will be ignored"));
}

// Pairs of cases lie on either side of a limit, which must be exceeded and not just reached. 3 of
// 101 is 2.97% and reports, 3 of 100 has too few frames, and 2 of 101 is 1.98%. With a second
// camera 4 of 31 is enough, but 4 of 30 is not. Video has no minimum number of frames.
TEST_F(DropDetectorTest, OnlyAHighDropRateLeavesAReport) {
  const struct {
    int frames;
    int drops;
    bool second_camera;
    bool video;
    bool report;
  } cases[] = {
      {101, 3, false, false, true}, {100, 3, false, false, false}, {101, 2, false, false, false},
      {31, 4, true, false, true},   {31, 4, false, false, false},  {30, 4, true, false, false},
      {20, 1, false, true, true},
  };
  for (const auto& c : cases) {
    for (int64_t n = 0; n < c.frames; ++n) {
      Play({n, n + 10, n < c.drops ? kImageFailed : 0, 0, {.video_recording = c.video}});
    }
    // One frame is enough to make the second camera count as active.
    if (c.second_camera) Play({.number = 0, .counter = 1, .camera = 2});
    analyzer().DumpAndReset();
    const std::vector<std::string> reports = ListReports();
    ASSERT_EQ(reports.size(), c.report) << "case " << &c - cases;
    if (c.report) EXPECT_THAT(reports[0], testing::MatchesRegex("high-drop-rate-[-_0-9]{19}-[0-9]{6}\\.cpa"));
    // Removed so that the next case lists its own report alone.
    std::filesystem::remove_all(DevicePath(kReportDirectory));
  }
}

}  // namespace
}  // namespace rezaz
