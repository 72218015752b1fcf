/*
 * Drives CameraPerformanceAnalyzer through its recording calls and checks the statistics that come
 * back, and tests FrameTracker once by itself with chosen times. The fixture makes a new analyzer
 * for each test; Play sends one frame through received, accepted, start and response in that
 * order, and Stream plays a whole sensor run with gaps and failures. Frame numbers go on from one
 * Stream to the next while the sensor counter restarts at 1, which is how a test makes a second
 * run. A camera has statistics only after one of its frames was played, so tests of other records
 * play one too.
 */
#include "rezaz/utils/profiling/lite/camera_performance_analyzer_lite.h"

#include <gtest/gtest.h>

#include <thread>

#include "platform/android/properties.h"
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/fabric/graph/graph_test_util.h"

namespace rezaz {
namespace {

using ::testing::_;
using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::FieldsAre;
using ::testing::Ge;
using ::testing::HasSubstr;
using ::testing::Lt;
using ::testing::Optional;
using ::testing::SizeIs;

constexpr int64_t kMs = 1'000'000;
constexpr int64_t kFrameNs = 40 * kMs;
constexpr uint32_t kDelivered = 0;
constexpr uint32_t kFailed = 1;
constexpr uint32_t kFlushed = 4;

// Cameras 0 and 199 share a sensor, camera 2 has its own.
std::unique_ptr<CameraPerformanceAnalyzer> MakeAnalyzer(uint32_t last_camera = 199) {
  // CameraId is given pointers to these, so they are static and stay valid after the function has
  // returned.
  static const CameraCharacteristics kMain;
  static const CameraCharacteristics kCrop = {.module_spec = {.instance = SensorInstance::kVirtual}};
  static const CameraCharacteristics kTele = {.module_spec = {.lens_type = LensType::kTele}};
  TestGraph graph;
  GraphConfiguration configuration;
  for (const auto& [id, module] : {std::pair(0u, &kMain), std::pair(2u, &kTele), std::pair(last_camera, &kCrop)}) {
    graph.Add(StrCat("sink", id), {}, graph.AddSource(StrCat("source", id), id).output());
    CHECK_EQ(configuration.AddStream(CameraId(module, id, id), {.stream_id = static_cast<int32_t>(id)}), OkStatus());
  }
  CHECK_EQ(graph.Finalize(), OkStatus());
  const platform::ScopedProperty build_type("ro.build.type", "user");
  return CameraPerformanceAnalyzer::Create(graph, configuration, /*session_id=*/42);
}

// A frame's request id is its number, and it starts at its counter times 40 ms.
struct TestFrame {
  int64_t number;
  int64_t counter;
  uint32_t response = kDelivered;
  uint32_t camera = 0;
  RequestAnalyzerRecord request = {};
};

class LiteAnalyzerTest : public testing::Test {
 protected:
  // The request id is overwritten with the frame number, so a case that passes its own request
  // sets only the other fields. No preview is reported here.
  void Play(TestFrame frame) {
    frame.request.framework_request_id = frame.number;
    analyzer_->RecordRequestReceived(frame.camera, frame.number);
    analyzer_->RecordRequestAccepted(frame.camera, frame.number, frame.request);
    analyzer_->RecordStartOfFrame(frame.camera, frame.number, frame.counter, 0, 0, frame.counter * kFrameNs);
    analyzer_->RecordFrameworkResponse(frame.camera, frame.number, frame.response, {});
  }

  // One run of the sensor, counting from 1.
  void Stream(int64_t last_counter, std::set<int64_t> sensor_drops = {}, std::set<int64_t> failures = {}) {
    for (int64_t counter = 1; counter <= last_counter; ++counter) {
      // A dropped counter uses up no frame number, so the next frame shows a gap that its number
      // does not explain: with counter 5 left out, frames 3 and 4 have the counters 4 and 6.
      if (!sensor_drops.contains(counter))
        Play({next_frame_++, counter, failures.contains(counter) ? kFailed : kDelivered});
    }
  }

  // Only for a camera that has had a frame; otherwise the call returns an error and there is no
  // value to dereference.
  CameraSessionStats Stats(uint32_t camera = 0) { return *analyzer_->GetCameraSessionStats(camera); }

  std::unique_ptr<CameraPerformanceAnalyzer> analyzer_ = MakeAnalyzer();
  int64_t next_frame_ = 0;
};

// Drops are the counter step less the step of frame numbers: 10 to 13 over frames 5 to 6 gives 3 -
// 1 = 2, over frames 5 to 8 it gives 3 - 3 = 0. From counter 1 to 5 one of three is forgiven,
// which leaves 2. After a resume or a flush one gap is not judged, but the next is: 13 to 15 gives
// 1. With the base at 50, request 52 is exempt and 53 is not.
TEST_F(LiteAnalyzerTest, FindsSensorDropsOnlyWhereTheSensorShouldHaveRun) {
  const RequestAnalyzerRecord resumes = {.inflight_requests = 1, .leader_camera = 0};
  const RequestAnalyzerRecord resumes_as_follower = {.inflight_requests = 1, .leader_camera = 2};
  const struct {
    const char* name;
    std::vector<TestFrame> frames;
    uint32_t drops;
  } cases[] = {
      {"gap", {{5, 10}, {6, 13}}, 2},
      {"first frame", {{5, 10}}, 0},
      {"frames that the graph skipped itself", {{5, 10}, {8, 13}}, 0},
      {"the loss after stream-on", {{0, 1}, {1, 3}}, 0},
      {"more than that loss", {{0, 1}, {1, 5}}, 2},
      {"restart", {{5, 10}, {6, 4}, {7, 5}}, 0},
      {"resume", {{5, 10}, {6, 13, kDelivered, 0, resumes}, {7, 15}}, 1},
      {"resume without other cameras", {{5, 10}, {6, 13, kDelivered, 0, {.inflight_requests = 1}}}, 0},
      {"another camera resumes", {{5, 10}, {6, 13, kDelivered, 0, resumes_as_follower}}, 2},
      {"flush", {{5, 10, kFlushed}, {6, 13}, {7, 15}}, 1},
      {"exempt request", {{51, 10}, {52, 13}, {53, 15}}, 1},
      {"the sensor served its other camera", {{5, 10}, {0, 11, kDelivered, 199}, {6, 13}}, 0},
      {"another sensor ran", {{5, 10}, {0, 11, kDelivered, 2}, {6, 13}}, 2},
  };
  for (const auto& c : cases) {
    // Each case starts from a reset, so its first frame has no predecessor to measure a gap from.
    analyzer_->DumpAndReset();
    analyzer_->SetDropExemptRequestBase(50);
    for (const TestFrame& frame : c.frames) Play(frame);
    const CameraSessionStats stats = Stats();
    EXPECT_EQ(stats.expected_frames - stats.frames, c.drops) << c.name;
    // None of these frames failed, and a flushed one does not count as a framework drop.
    EXPECT_EQ(stats.delivered_frames, stats.frames) << c.name;
  }
}

// Counters 5 and 10 fall in the start window of 10 frames, and 100 in the tail of 95 to 104. The
// warm-up has 5, 10 and 26; the rolling window has 54 and 100 among its 104 - 54 + 1 = 51 frames.
// Counter 27 lies in none of them. Only the two failures separate delivered_frames from frames.
TEST_F(LiteAnalyzerTest, SortsDropsIntoTheirWindows) {
  // The warm-up ends with counter 26; the rolling window begins with 54.
  Stream(104, /*sensor_drops=*/{5, 26, 27, 100}, /*failures=*/{10, 54});
  const CameraSessionStats stats = Stats();
  EXPECT_THAT(std::tie(stats.frames, stats.expected_frames, stats.delivered_frames), FieldsAre(100, 104, 98));
  // From counter 1 to 104 there are 103 steps of 40 ms. The divisor is the 98 delivered frames
  // less the first, which has no duration.
  EXPECT_EQ(stats.average_frame_duration_ms, 103 * 40 / 97);
  EXPECT_THAT(std::tie(stats.start_window_frames, stats.start_window_drops), FieldsAre(10, 2));
  EXPECT_THAT(std::tie(stats.tail_window_frames, stats.tail_window_drops), FieldsAre(10, 1));
  EXPECT_THAT(std::tie(stats.warm_up_frames, stats.warm_up_drops), FieldsAre(26, 3));
  EXPECT_THAT(std::tie(stats.rolling_frames, stats.rolling_drops), FieldsAre(51, 2));
  EXPECT_EQ(Stats().start_window_frames, 10u);  // asking again counts nothing twice
}

// In this mode the window is 20 frames. The first run has 25: its start window holds the drops 4
// and 20, as 3 is forgiven, and the 5 frames left for the tail hold 21 and the failure of 25. The
// restart at counter 1 closes that run. In the second, 21 is just past the start window and 80
// just before the tail of 81 to 100, so only 81 counts.
TEST_F(LiteAnalyzerTest, EachRunOfTheSensorHasWindowsOfAThirdOfASecond) {
  analyzer_->SetCameraMode(static_cast<int32_t>(CameraMode::kVideo1080p60));
  Stream(25, /*sensor_drops=*/{3, 4, 20, 21}, /*failures=*/{25});
  Stream(100, /*sensor_drops=*/{21, 80, 81});
  const CameraSessionStats stats = Stats();
  EXPECT_THAT(std::tie(stats.start_window_frames, stats.start_window_drops), FieldsAre(20 + 20, 2 + 0));
  EXPECT_THAT(std::tie(stats.tail_window_frames, stats.tail_window_drops), FieldsAre(5 + 20, 2 + 1));
  // The statistics give the scene mode one higher than GetSceneMode does here.
  EXPECT_EQ(stats.scene_mode, 3u);
  EXPECT_EQ(analyzer_->GetSceneMode(), 2u);
}

TEST(FrameTrackerTest, MeasuresLatenciesOfDeliveredFrames) {
  // A real time serves as the base because FrameTracker takes a time of 0 or less as not set.
  const int64_t now = GetCurrentBootTimeNanos();
  FrameTracker tracker(0);
  for (const auto& [frame, preview, response] :
       {std::tuple(0, 30, kDelivered), {1, 50, kDelivered}, {2, 99, kFailed}}) {
    tracker.OnRequestReceived(frame, now);
    tracker.OnStartOfFrame({frame, frame + 1, now + 25 * kMs}, CameraMode::kPhoto, -1);
    tracker.OnPreviewUpdate(frame, now + preview * kMs);
    tracker.OnResponse(frame, response, CameraMode::kPhoto, now + 100 * kMs);
  }
  CameraSessionStats s;
  tracker.Fill(s);
  // The failed frame 2 counts for the response latency but not for the preview ones. The other two
  // previews come 30 and 50 ms after the request and 5 and 25 ms after the start, so the means are
  // 40 and 15. Both deviations are 10, as the squares are divided by the count and not by one
  // less.
  EXPECT_THAT(std::tie(s.request_to_response_count, s.mean_request_to_response_ms), FieldsAre(3, 100));
  EXPECT_THAT(std::tie(s.request_to_preview_count, s.mean_request_to_preview_ms, s.stddev_request_to_preview_ms),
              FieldsAre(2, 40, 10));
  EXPECT_THAT(std::tie(s.sof_to_preview_count, s.mean_sof_to_preview_ms, s.stddev_sof_to_preview_ms),
              FieldsAre(2, 15, 10));
}

// Frames 3 and 131 are 128 apart and share a slot, so the request of 131 wipes the times of 3. The
// late answer to 3 is only logged, and the one latency counted belongs to 131.
TEST_F(LiteAnalyzerTest, AFrameThatLostItsSlotIsNotMeasuredButCanStillFail) {
  analyzer_->RecordRequestReceived(0, 3);
  analyzer_->RecordStartOfFrame(0, 3, 1, 0, 0, kFrameNs);
  analyzer_->RecordPreviewUpdate(0, 3);
  analyzer_->RecordRequestReceived(0, 131);
  const LogCapture log;
  analyzer_->RecordFrameworkResponse(0, 3, kDelivered, {});
  EXPECT_EQ(log.text(), "[CPA] ERROR: response is not updated cam 0 normal frame 3, which is changed by 131\n");
  analyzer_->RecordFrameworkResponse(0, 131, kDelivered, {});
  // A failure counts even for a frame that holds no slot or was never requested, like 4. That
  // makes two drops against one started frame, and delivered_frames stops at 0.
  for (const int64_t frame : {3, 4}) analyzer_->RecordFrameworkResponse(0, frame, kFailed, {});

  const CameraSessionStats stats = Stats();
  EXPECT_EQ(stats.request_to_response_count, 1u);
  EXPECT_EQ(stats.request_to_preview_count, 0u);
  EXPECT_EQ(stats.delivered_frames, 0u);
  EXPECT_EQ(stats.warm_up_drops, 2u);
}

// One request covers a batch of four here. Counter 129 is the first of its batch, as 129 % 4 is 1,
// and keeps the slot of request 128; the next three frames claim their slots when they start, or
// their previews would be logged as errors. Frame 130 must also shed the time of request 2, or
// request_to_preview_count would be 2.
TEST_F(LiteAnalyzerTest, FramesOfASlowMotionBatchNeedNoRequest) {
  analyzer_->SetCameraMode(static_cast<int32_t>(CameraMode::kSlowMotion120));
  const LogCapture log;
  analyzer_->RecordRequestReceived(0, 2);  // never answered; frame 130 gets its slot
  analyzer_->RecordRequestReceived(0, 128);
  analyzer_->RecordRequestAccepted(0, 128, {});
  for (int64_t frame = 128; frame < 132; ++frame) {
    analyzer_->RecordStartOfFrame(0, frame, frame + 1, 0, 0, (frame + 1) * kMs);
    analyzer_->RecordPreviewUpdate(0, frame);
    analyzer_->RecordFrameworkResponse(0, frame, kDelivered, {});
  }
  // A recording request covers one frame even in this mode, so it adds 1 to the 4 of request 128.
  analyzer_->RecordRequestAccepted(0, 132, {.framework_request_id = 1, .video_recording = true});
  EXPECT_EQ(log.text(), "");
  EXPECT_EQ(Stats().request_to_preview_count, 1u);
  EXPECT_EQ(Stats().sof_to_preview_count, 4u);
  EXPECT_EQ(Stats().frames_by_throttling_severity[0], 4u + 1);
}

// A request id that several cameras send counts once, with its first severity: ids 10 to 29 give
// 20 at severity 1, and the later severity 2 for 20 to 25 is ignored. Ids 32 to 1031 alternate
// between 5 and 6, which gives 500 each.
TEST_F(LiteAnalyzerTest, CountsThrottledRequestsOnceForTheCameraThatAsksFirst) {
  const auto accept = [&](uint32_t camera, int64_t first, int64_t last, uint32_t severity) {
    for (int64_t id = first; id <= last; ++id)
      Play({id, id, kDelivered, camera, {.throttling_severity = severity, .skin_temperature = static_cast<float>(id)}});
  };
  accept(0, 10, 19, 1);
  accept(2, 15, 29, 1);
  accept(199, 20, 25, 2);
  accept(0, 30, 31, 9);                     // not a severity
  for (int64_t id = 32; id < 1032; ++id) {  // more changes than it keeps
    for (const uint32_t camera : {0, 2}) accept(camera, id, id, 5 + id % 2);
  }
  // Camera 2 is asked first, so it reports the counts of the whole session, although camera 0 sent
  // many of the requests first. Camera 0 then shows zeros, and camera 2 keeps the counts when
  // asked again.
  const CameraSessionStats stats = Stats(2);
  EXPECT_THAT(stats.frames_by_throttling_severity, ElementsAre(0, 20, 0, 0, 0, 500, 500));
  EXPECT_THAT(std::tie(stats.first_throttling_severity, stats.last_throttling_severity), FieldsAre(1, 6));
  EXPECT_THAT(std::tie(stats.first_temperature, stats.last_temperature), FieldsAre(10, 1031));
  EXPECT_THAT(Stats(0).frames_by_throttling_severity, testing::Each(0));
  EXPECT_EQ(Stats(2).last_throttling_severity, 6u);
}

TEST_F(LiteAnalyzerTest, SamplesDurations) {
  const NodeInputGroupKeyView key = {0, "awb", "group"};
  const auto fail_slowly = []() -> StatusOr<int64_t> {
    SleepFor(Milliseconds(1));
    return AbortedError("");
  };
  // RecordProcessInput hands back the status of the callable and times it even when it fails. Five
  // calls with metric 2 leave two samples; those without a metric leave none.
  for (int i = 0; i < 5; ++i) {
    EXPECT_THAT(analyzer_->RecordProcessInput(key, 2, fail_slowly), StatusIs(StatusCode::kAborted));
    EXPECT_THAT(analyzer_->RecordProcessInput(key, std::nullopt, fail_slowly), StatusIs(StatusCode::kAborted));
  }
  analyzer_->RecordSensorDuration(0, 7, 1234);
  Stream(1);
  const CameraSessionStats stats = Stats();
  const auto none = SizeIs(0);
  const auto slept = AllOf(Ge(1000u), Lt(60'000'000u));
  // Metric 2 is third in the report order, after 1 and 3, so its samples stand at index 2.
  EXPECT_THAT(stats.metric_samples_us,
              ElementsAre(none, none, ElementsAre(slept, slept), none, none, none, none, none, none));
  EXPECT_THAT(stats.sensor_duration, Optional(FieldsAre(1234, 7)));
  // A metric belongs to the first key it came with. EXPECT_DEATH runs the statement in a child
  // process, so the analyzer here survives.
  EXPECT_DEATH(analyzer_->RecordProcessInput({0, "ae", "group"}, 2, fail_slowly).IgnoreError(),
               "Conflicting metrics for 2: .0,ae:group.; expected = .0,awb:group.");
}

// Errors and events recorded before a camera's first frame are kept, though GetIspStats fails
// until there is one. The overflow that camera 0 reports half a millisecond after camera 2 counts
// as a multi-camera one for camera 0 alone.
TEST_F(LiteAnalyzerTest, CountsIspErrorsAndRecoveries) {
  analyzer_->RecordIspEntity(2, "Csis", 0, {"a BufferOverflow", kMs / 2});
  analyzer_->RecordIspEntity(0, "Csis", 0, {"BufferOverflow", kMs});  // with camera 2's
  analyzer_->RecordIspEntity(0, "Csis", 0, {"ErrEbufFull", kMs});
  analyzer_->RecordIspEntity(0, "Csis", 0, {"BufferOverflow", 2 * kMs});
  analyzer_->RecordIspEntity(0, "Csis", 0, {"csis_core_multi_cam_ebuf_overflow"});
  for (const int64_t value : {5, 3, 9}) analyzer_->RecordIspEntity(0, "CsisPhylink", 0, {"ErrCrc", 0, value});
  for (const std::optional<int64_t> time : {std::optional(5 * kMs), {8 * kMs}, {}})
    analyzer_->RecordIspEvent(0, "Csis", 0, {"isp_hang_recovery", time});
  // Codes come out in ascending order with their counts in a parallel list: 7, 4, 7 becomes 4 and
  // 7 with 1 and 2. The boost code has lists of its own.
  for (const int32_t code : {7, 4, 7}) analyzer_->RecordIspEvent(0, "Itp", 0, {"isp_be_hang_recovery", {}, code});
  analyzer_->RecordIspEvent(0, "Itp", 0, {"isp_be_dynamic_boost", {}, 6});

  EXPECT_THAT(analyzer_->GetIspStats(0), StatusIs(StatusCode::kInvalidArgument, "Unused camera_id"));
  Stream(1);
  Play({0, 1, kDelivered, 2});
  EXPECT_THAT(*analyzer_->GetIspStats(0),
              FieldsAre(0, 0, true, /*crc*/ 3, 9, /*hangs*/ 3, analyzer_->GetSessionRandomId(), /*phy link*/ 3,
                        /*overflows*/ 3, /*hangs after*/ 1, /*multi-camera*/ 2, ElementsAre(4, 7), ElementsAre(1, 2),
                        ElementsAre(6), ElementsAre(1)));
  EXPECT_EQ(analyzer_->GetIspStats(2)->multi_camera_overflows, 0u);
}

TEST_F(LiteAnalyzerTest, CountsFeaturesAndZoomRatios) {
  analyzer_->RecordBlurRefinement(2, /*processed=*/false, /*option=*/true);
  analyzer_->RecordBlurRefinement(2, /*processed=*/true, /*option=*/false);
  for (const bool dropped : {true, true, false}) analyzer_->RecordSegmentation(2, dropped);
  EXPECT_THAT(*analyzer_->GetFmcStats(2), FieldsAre(analyzer_->GetSessionRandomId(), 0, 2, 1, 2, 2, 3, 1));

  // Each of the eight ratios lands in one of eight bins: 2.0, 2.7 and 4.99 share one, 5.0 already
  // belongs to the next, and 30.0 and 35.0 share the last.
  for (const float ratio : {-1.0, 0.5, 2.0, 2.7, 4.99, 5.0, 30.0, 35.0}) analyzer_->RecordZoomRatio(ratio);
  analyzer_->RecordLeadTransitionStats(0, 2, 3, 4, 5);
  // The second summary replaces the first, so its values alone are expected, not a sum or both.
  for (const uint32_t value : {1, 2})
    analyzer_->RecordMulticamProfilerSummary(value, std::vector{value}, std::vector{1.5f});
  EXPECT_THAT(*analyzer_->GetFmcLogicalStats(),
              FieldsAre(_, 0, ElementsAre(1, 0, 1, 1, 0), ElementsAre(1, 1, 0, 3, 1, 0, 0, 2),
                        ElementsAre(0, 1, 1, 0, 0, 0, 1, 0), ElementsAre(0), ElementsAre(2), ElementsAre(3),
                        ElementsAre(4), ElementsAre(5), 2, ElementsAre(2), ElementsAre(1.5), 0));
}

// The random id changes, the session id falls back to 0 and the records are emptied, but the
// camera flag set before the reset is still reported after it.
TEST_F(LiteAnalyzerTest, AResetBeginsANewSession) {
  Stream(5);
  analyzer_->SetCameraFlag(0, true);
  analyzer_->RecordSensorDuration(0, 0, 1);
  analyzer_->RecordZoomRatio(1);
  analyzer_->RecordSegmentation(0, false);
  EXPECT_EQ(Stats().frames, 5u);
  EXPECT_EQ(analyzer_->GetSessionId(), 42u);
  const uint64_t random_id = analyzer_->GetSessionRandomId();

  analyzer_->DumpAndReset();
  EXPECT_NE(analyzer_->GetSessionRandomId(), random_id);
  EXPECT_EQ(analyzer_->GetSessionId(), 0u);
  EXPECT_THAT(analyzer_->GetCameraSessionStats(0), StatusIs(StatusCode::kInvalidArgument, "Unused camera_id"));
  EXPECT_EQ(analyzer_->GetFmcStats(0)->segmentations, 0u);
  EXPECT_THAT(analyzer_->GetFmcLogicalStats()->zoom_bins, testing::Each(0));
  for (const uint32_t camera : {0, 2}) Play({0, 1, kDelivered, camera});
  // Request id 0 was counted before the reset and counts again now, once for both cameras. Camera
  // 2 can report it because the reset also ends camera 0's claim to these counts.
  EXPECT_EQ(Stats(2).frames_by_throttling_severity[0], 1u);
  EXPECT_EQ(Stats().sensor_duration, std::nullopt);
  EXPECT_THAT(Stats().camera_flag, Optional(true));
}

// Camera 1 lies below the highest id but is not in the graph, so it is invalid and not merely
// unused. The negative frame number at the end is ignored, which leaves camera 0 without
// statistics.
TEST_F(LiteAnalyzerTest, IgnoresCamerasAndFramesThatDoNotExist) {
  const LogCapture log;
  for (const uint32_t camera : {1u, 200u, UINT32_MAX}) {
    Play({0, 1, kFailed, camera});
    EXPECT_THAT(analyzer_->GetCameraSessionStats(camera), StatusIs(StatusCode::kInvalidArgument, "Invalid camera_id"));
  }
  EXPECT_THAT(log.text(), HasSubstr("1 calls in 0 sec(s): [CPA] CPA-Lite: camera_id=1 is not a valid camera ID"));
  Play({-1, 1});
  EXPECT_FALSE(analyzer_->GetCameraSessionStats(0).ok());
}

TEST(LiteAnalyzerDeathTest, RefusesAHighCameraId) {
  EXPECT_DEATH(MakeAnalyzer(200), "There is a camera ID of 200 in this graph");
}

TEST_F(LiteAnalyzerTest, LosesNothingWhenManyThreadsRecordAndRead) {
  constexpr int kFrames = 500;
  const LogCapture quiet(android::base::FATAL);
  const auto run_cameras_beside = [&](const auto& reader) {
    // The jthreads are joined when this vector is destroyed at the end of the lambda, so
    // expectations after the call see every record.
    std::vector<std::jthread> threads;
    for (const uint32_t camera : {0, 2, 199}) {
      // The camera is captured by value because the loop variable changes while the thread runs.
      threads.emplace_back([this, camera] {
        for (int64_t frame = 0; frame < kFrames; ++frame) Play({frame, frame + 1, kDelivered, camera});
      });
      threads.emplace_back([this, camera] {
        for (int64_t frame = 0; frame < kFrames; ++frame) {
          analyzer_->RecordIspEntity(camera, "Csis", frame, {"BufferOverflow", frame});
          // The cameras use the same metric with different keys, which would be fatal if they
          // shared a sampler.
          analyzer_->RecordProcessInput({camera, "node", "group"}, 1, [&] { return StatusOr<int64_t>(frame); })
              .IgnoreError();
          analyzer_->RecordZoomRatio(1);
        }
      });
    }
    for (int i = 0; i < 100; ++i) reader();
  };
  run_cameras_beside([&] { analyzer_->GetCameraSessionStats(0).IgnoreError(); });
  EXPECT_EQ(Stats().frames, uint32_t{kFrames});
  EXPECT_EQ(analyzer_->GetIspStats(2)->overflow_errors, uint32_t{kFrames});
  // Zoom ratios belong to the session, so the three threads add up, while the counts above are for
  // one camera each.
  EXPECT_EQ(analyzer_->GetFmcLogicalStats()->exact_zoom_counts[1], 3u * kFrames);
  // With resets in between there is no total to predict, so this run only has to finish.
  run_cameras_beside([&] { analyzer_->DumpAndReset(); });
}

}  // namespace
}  // namespace rezaz
