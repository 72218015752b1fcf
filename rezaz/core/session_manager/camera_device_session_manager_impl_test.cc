#include "rezaz/core/session_manager/camera_device_session_manager_impl.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <iostream>
#include <thread>

#include "platform/android/properties.h"
#include "platform/android/services/simulated_services.h"
#include "rezaz/api/image/usage.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/multicam/selection/multicam_controller_base.h"
#include "rezaz/controllers/powerhal/generic_powerhal_controller.h"
#include "rezaz/core/test_support/test_device.h"
#include "rezaz/fabric/graph/graph_test_util.h"
#include "rezaz/memory/framework_allocator.h"
#include "rezaz/memory/gralloc_proxy_impl.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/utils/active_camera_count.h"

namespace rezaz {
namespace {

using enum StatusCode;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::UnorderedElementsAre;

struct GraphScript {
  std::function<Status(SessionContext&)> on_build = [](SessionContext&) { return OkStatus(); };
  Status start_result;
  Status flush_wait_result;
  std::function<void()> on_flush = [] {};
};

// Takes requests and buffers, and keeps them.
class RecordingGraph : public TestGraph, public FrameworkEntryPoint {
 public:
  explicit RecordingGraph(const GraphScript& script) : script_(script) {
    entry_point = this;
    const auto sink = std::make_shared<Sink>(script, start_steps);
    AddNode(sink);
    CHECK_EQ(Connect(AddSource("source").output(), sink->input()), OkStatus());
    CHECK_EQ(Finalize(), OkStatus());
  }

  void OnCachedGraphReuse(SessionContext* session) override { reused_by = session; }
  void RefreshCameraModels() override { start_steps += "models "; }
  Status InjectRequest(std::vector<GraphRequestParam> params) override {
    std::ranges::move(params, std::back_inserter(requests));
    return OkStatus();
  }
  Status InjectFreeImageBuffer(uint32_t, FreeImageBuffer buffer) override {
    buffer_streams.push_back(buffer.stream_id);
    return OkStatus();
  }
  Status WaitFlushedRequestsDone(const CameraId& camera) override {
    flush_waits += StrCat(camera.GetInternalId(), " ");
    return script_.flush_wait_result;
  }
  Status WaitFlushedReprocessingRequestsDone(const CameraId& camera) override {
    flush_waits += StrCat("r", camera.GetInternalId(), " ");
    return OkStatus();
  }
  void DumpInflightRequests(std::ostream&) override {}
  uint64_t GetInflightRequestCount() override { return 0; }
  std::optional<int64_t> GetMaxInflightManualExposureTime() override { return std::nullopt; }
  std::optional<uint32_t> GetOldestInflightRequestId() override { return std::nullopt; }
  bool HasResponsesBeingSent() override { return false; }

  SessionContext* reused_by = nullptr;
  std::vector<GraphRequestParam> requests;
  std::vector<int32_t> buffer_streams;
  std::string flush_waits;
  std::string start_steps;

 private:
  struct Sink : TestNode {
    Sink(const GraphScript& script, std::string& start_steps)
        : TestNode("sink", {.on_start =
                                [&start_steps, result = script.start_result] {
                                  start_steps += "node ";
                                  return result;
                                }}),
          on_flush(script.on_flush) {}
    void Flush(const FlushMarks&) override { on_flush(); }
    const std::function<void()> on_flush;
  };
  const GraphScript script_;
};

class ScriptedSession : public CameraDeviceSessionManagerImpl {
 public:
  using CameraDeviceSessionManagerImpl::CameraDeviceSessionManagerImpl;

  GraphScript script;
  std::weak_ptr<RecordingGraph> built;

 private:
  // A graph that is asked for by name is a real one.
  Status InitProcessingGraph(const std::string& requested_graph) override {
    if (!requested_graph.empty()) return CameraDeviceSessionManagerImpl::InitProcessingGraph(requested_graph);
    const GraphCandidate candidate = {"RecordingGraph",
                                      [](std::string, SessionContext* context) -> StatusOr<GraphMaker> {
                                        return [context] { return static_cast<ScriptedSession*>(context)->Make(); };
                                      }};
    return graph_.Choose({&candidate, 1}, "graph");
  }
  StatusOr<std::shared_ptr<ProcessingGraph>> Make() {
    RETURN_IF_ERROR(script.on_build(*this));
    auto graph = std::make_shared<RecordingGraph>(script);
    built = graph;
    return graph;
  }
};

struct RecordingObserver : FrameDoneObserver {
  Status OnShutterNotify(uint32_t frame, uint32_t camera, int64_t soe, int64_t,
                         const std::vector<StreamGroupState>&) override {
    return Note(StrCat("shutter ", frame, " camera ", camera, " at ", soe));
  }
  Status OnMetadataFrameDone(
      bool dropped, uint32_t frame, uint32_t, std::shared_ptr<const CameraMetadata> metadata, uint32_t,
      const absl::flat_hash_map<uint32_t, std::shared_ptr<const CameraMetadata>>& physical) override {
    EXPECT_NE(metadata, nullptr);
    return Note(StrCat(dropped ? "lost metadata " : "metadata ", frame, physical.contains(3) ? " with 3" : ""));
  }
  Status OnImageFrameDone(bool dropped, uint32_t frame, int32_t, std::vector<int32_t>,
                          std::optional<int64_t>) override {
    return Note(StrCat(dropped ? "lost image " : "image ", frame));
  }
  void OnOverridePendingBuffer(uint32_t, uint32_t, const std::vector<StreamGroupState>&, bool) override {}

  Status Note(std::string call) {
    calls.push_back(std::move(call));
    return result;
  }
  std::vector<std::string> calls;
  Status result;
};

// The zoom needs both rear cameras.
struct ZoomController : MulticamControllerBase {
  using Cameras = absl::flat_hash_set<CameraId>;
  ZoomController(std::shared_ptr<ModelSpecificDataController> model, Cameras cameras)
      : MulticamControllerBase(std::move(model), {.maximum_active_sensor = 2, .priority_map = {{}}}),
        cameras(std::move(cameras)) {}
  Cameras GetFovTransitionParticipants(const CameraId&, const CameraMetadata*, const std::vector<HwlStreamInfo>&,
                                       const std::shared_ptr<InternalCameraIdMap>&) override {
    return cameras;
  }
  Cameras GetNonFovTransitionParticipants(const CameraId&, const CameraMetadata*, const std::vector<HwlStreamInfo>&,
                                          const std::shared_ptr<InternalCameraIdMap>&) override {
    return {};
  }
  float GetSmoothTransitionParam(SmoothTransitionParam) const override { return 0; }
  uint32_t GetZoomHistoryMax() const override { return 0; }
  const Cameras cameras;
};

HwlStreamInfo Stream(int32_t id, uint32_t camera, int32_t width = 1280) {
  return {.stream_id = id,
          .physical_camera_id = camera,
          .stream_type = rezaz_api::StreamType::kOutput,
          .usage = kUsageGpuTexture,
          .format = HalPixelFormat::IMPLEMENTATION_DEFINED,
          .width = width,
          .height = 720,
          .dynamic_range_profile = rezaz_api::DynamicRangeProfile::kStandard};
}

HwlStreamInfo InputStream(int32_t id, uint32_t camera) {
  HwlStreamInfo stream = Stream(id, camera);
  stream.stream_type = rezaz_api::StreamType::kInput;
  return stream;
}

template <typename T>
std::shared_ptr<const CameraMetadata> Params(uint32_t tag, T value) {
  auto params = std::make_shared<CameraMetadataImplementation>();
  UpdateMetadataOrDie(tag, value, params.get());
  return params;
}

std::shared_ptr<const CameraMetadata> LaunchParams(uint8_t value = 1) {
  return Params(rezaz_vendor_tags::kLaunchedByCameraApp, value);
}

class SessionTest : public testing::Test {
 protected:
  SessionTest() {
    device_->AddController<MulticamController>(
        std::make_shared<ZoomController>(device_->model, ZoomController::Cameras{camera(2), camera(3)}));
  }

  CameraId camera(uint32_t id) const { return device_->model->camera(id); }

  StatusOr<std::unique_ptr<ScriptedSession>> TryOpen() {
    SessionSetup setup = {camera(0), device_, {}, [] { return 4; }};
    setup.is_sole_session = is_sole_session_;
    for (const uint32_t id : {0, 2, 3}) {
      setup.camera_characteristics[camera(id)] = Params(ANDROID_REQUEST_PARTIAL_RESULT_COUNT, int32_t{2});
    }
    return ScriptedSession::Open<ScriptedSession>(std::move(setup));
  }
  // Closes the session before.
  ScriptedSession& Open(StreamBufferProvider* provider = nullptr) {
    session_.reset();
    session_ = *TryOpen();
    EXPECT_OK(session_->SetObserver(&observer_, &gralloc_, provider));
    return *session_;
  }
  Status Configure(uint32_t camera_id, std::vector<HwlStreamInfo> streams,
                   std::shared_ptr<const CameraMetadata> params = nullptr) {
    streams_ = std::move(streams);
    return session_->ConfigureStreamsByCamera(camera_id, std::move(params), {}, 1, false, streams_, {});
  }
  void Start() {
    ASSERT_OK(session_->BuildGraph(""));
    ASSERT_OK(session_->StartProcessingGraph());
  }
  // With a power controller that has the streaming mode of the session on.
  std::shared_ptr<PowerHalController> StartWithPowerHints(uint64_t modes) {
    auto power = AddPowerController();
    Open();
    streams_ = {Stream(0, 2)};
    EXPECT_OK(session_->ConfigureStreamsByCamera(2, nullptr, {}, 1, false, streams_, {.streaming_modes = modes}));
    Start();
    return power;
  }
  std::shared_ptr<PowerHalController> AddPowerController() {
    auto power = std::make_shared<GenericPowerHalController>(
        std::make_shared<CameraPowerHalImpl>(), [] { return 0; }, /*uclamp_feature_enabled=*/false);
    device_->AddController<PowerHalController>(power);
    return power;
  }
  std::vector<HalPixelFormat> FormatsOf(uint32_t camera_id) const {
    std::vector<HalPixelFormat> formats;
    for (const HalStreamInfo& stream : *session_->GetHalStreamInfoMap(camera_id))
      formats.push_back(stream.override_format);
    return formats;
  }

  const std::shared_ptr<TestDevice> device_ = std::make_shared<TestDevice>(/*persist_threads=*/false);
  RecordingObserver observer_;
  GrallocProxyImpl gralloc_;
  std::vector<HwlStreamInfo> streams_;
  bool is_sole_session_ = true;
  std::unique_ptr<ScriptedSession> session_;
};

TEST_F(SessionTest, SurvivesADeviceThatRefusesToOpenOrClose) {
  device_->open_result = UnavailableError("sensor is busy");
  EXPECT_THAT(TryOpen(), StatusIs(kUnavailable, HasSubstr("NotifyCaptureSessionOpen")));
  EXPECT_EQ(device_->session_calls, "open(4) ");

  device_->open_result = OkStatus();
  device_->close_result = InternalError("sensor is stuck");
  LogCapture log;
  EXPECT_OK(TryOpen());
  EXPECT_EQ(device_->session_calls, "open(4) open(4) close ");
  EXPECT_THAT(log.text(), HasSubstr("sensor is stuck"));
}

TEST_F(SessionTest, EveryFailedStepLeavesASessionThatCanBeConfiguredAgain) {
  ScriptedSession& session = Open();
  EXPECT_THAT(session.BuildGraph(""), StatusIs(kFailedPrecondition));
  EXPECT_THAT(session.StartProcessingGraph(), StatusIs(kFailedPrecondition));
  EXPECT_THAT(session.StopProcessingGraph(true), StatusIs(kFailedPrecondition));
  EXPECT_THAT(session.InjectRequest({{}}), StatusIs(kFailedPrecondition));
  session.Flush();
  session.RemoveFrameworkBuffer(7);
  session.NotifyPerformanceAnalyzer(7);
  EXPECT_OK(session.DestroyGraph());

  EXPECT_THAT(Configure(2, {Stream(0, 2), Stream(1, 3)}),
              StatusIs(kInvalidArgument, HasSubstr("physical_camera_id(3)")));
  EXPECT_THAT(Configure(2, {Stream(0, 2), Stream(0, 2)}), StatusIs(kInvalidArgument, HasSubstr("Error adding stream")));
  EXPECT_THAT(Configure(0, {InputStream(0, 0), InputStream(1, 0)}),
              StatusIs(kInvalidArgument, HasSubstr("Multiple input")));
  EXPECT_EQ(session.GetGraphConfiguration(), nullptr);

  ASSERT_OK(Configure(0, {Stream(0, 0)}));
  session.script.on_build = [](SessionContext&) { return InternalError("no sensor mode"); };
  EXPECT_THAT(session.BuildGraph(""), StatusIs(kInternal, HasSubstr("no sensor mode")));

  ASSERT_OK(Configure(0, {Stream(0, 0)}));
  session.script = {.start_result = UnavailableError("no power")};
  ASSERT_OK(session.BuildGraph(""));
  EXPECT_THAT(session.StartProcessingGraph().ToString(), HasSubstr("no power"));
  session.ReleaseGraphResources();
  EXPECT_TRUE(session.built.expired());

  session.script = {};
  ASSERT_OK(Configure(0, {Stream(0, 0)}));
  Start();
  EXPECT_THAT(Configure(0, {Stream(0, 0)}), StatusIs(kAlreadyExists));
  session_.reset();  // with its graph running
  EXPECT_EQ(device_->session_calls, "open(4) close ");
}

TEST_F(SessionTest, PowerHintsLastWhileAGraphRunsAlsoWhenItStartsAgain) {
  const uint64_t modes = StreamingModeBit(StreamingMode::kHigh);
  const auto power = StartWithPowerHints(modes);
  ASSERT_OK(session_->StopProcessingGraph(/*flush=*/false));
  ASSERT_OK(session_->StartProcessingGraph());
  EXPECT_EQ(power->GetPowerStreamingMode(), modes);
  ASSERT_OK(session_->StopProcessingGraph(/*flush=*/true));
  EXPECT_EQ(power->GetPowerStreamingMode(), 0u);
}

TEST_F(SessionTest, PowerHintsLastWhileAnotherCameraIsOpen) {
  const uint64_t modes = StreamingModeBit(StreamingMode::kHigh);
  const auto power = StartWithPowerHints(modes);
  auto other = *TryOpen();
  ASSERT_OK(session_->StopProcessingGraph(/*flush=*/true));
  EXPECT_EQ(power->GetPowerStreamingMode(), modes);
  session_.reset();
  EXPECT_EQ(power->GetPowerStreamingMode(), modes);
  other.reset();
  EXPECT_EQ(power->GetPowerStreamingMode(), 0u);
}

TEST_F(SessionTest, AConfigurationThatNeverRunsLeavesNoPowerHintOn) {
  const auto power = AddPowerController();
  const auto configure = [&](StreamingMode mode, std::vector<HwlStreamInfo> streams) {
    return session_->ConfigureStreamsByCamera(2, nullptr, {}, 1, false, streams,
                                              {.streaming_modes = StreamingModeBit(mode)});
  };
  Open();
  EXPECT_FALSE(configure(StreamingMode::kExtreme, {Stream(0, 2), Stream(0, 2)}).ok());
  EXPECT_OK(configure(StreamingMode::kStandard, {Stream(0, 2)}));
  EXPECT_EQ(power->GetPowerStreamingMode(), StreamingModeBit(StreamingMode::kStandard));
  session_.reset();
  for (const auto& [mode, is_on] : platform::GetSimulatedPower()->Modes()) EXPECT_FALSE(is_on) << mode;
}

TEST_F(SessionTest, OffersATestGraphOnlyUnderItsExactName) {
  ScriptedSession& session = Open();
  HwlStreamInfo raw = Stream(0, 2);
  raw.format = HalPixelFormat::RAW10;
  const auto is_chosen = [&](const std::string& name) {
    EXPECT_OK(Configure(2, {raw}));
    LogCapture log;
    session.BuildGraph(name).IgnoreError();
    EXPECT_OK(session.DestroyGraph());
    return log.text().find("graph class: TestPatternGraph") != std::string::npos;
  };
  EXPECT_FALSE(is_chosen("testpatterngraph"));
  EXPECT_FALSE(is_chosen("TestPatternGraph2"));
  EXPECT_TRUE(is_chosen("TestPatternGraph"));
}

TEST_F(SessionTest, SharesStreamsOutAndMirrorsWhatTheGraphAsksOfThem) {
  ScriptedSession& session = Open();
  HwlStreamInfo physical = Stream(1, 3);
  physical.is_framework_physical_stream = true;
  ASSERT_OK(Configure(0, {Stream(0, 0), physical, InputStream(2, 0)}));
  using enum HalPixelFormat;
  EXPECT_THAT(FormatsOf(0), ElementsAre(YCBCR_420_888, YCBCR_420_888, RAW10));
  EXPECT_THAT(FormatsOf(2), ElementsAre(YCBCR_420_888));
  EXPECT_THAT(FormatsOf(3), ElementsAre(YCBCR_420_888, YCBCR_420_888, RAW10));
  const int32_t on_main = session.GetHalStreamInfoMap(2)->at(0).id;
  const int32_t on_wide = session.GetHalStreamInfoMap(3)->at(0).id;
  const int32_t input = session.GetHalStreamInfoMap(3)->at(2).id;
  EXPECT_EQ(session.GetHalStreamInfoMap(3)->at(1).id, 1);

  session.UpdateHalMaxBuffers(camera(2), {{on_main, 12}});
  session.UpdateHalMaxBuffers(camera(3), {{on_wide, 9}, {1, 8}, {input, 2}});
  session.UpdateHalStreamUsage(camera(3), {{on_wide, kUsageCpuWriteOften}});
  session.UpdateHalPixelFormat(camera(2), on_main, YCBCR_P010);
  const std::vector<HalStreamInfo>& logical = *session.GetHalStreamInfoMap(0);
  EXPECT_THAT((std::vector{logical[0].max_buffers, logical[1].max_buffers, logical[2].max_buffers}),
              ElementsAre(12, 8, 7));
  EXPECT_TRUE(logical[0].producer_usage & kUsageCpuWriteOften);
  EXPECT_FALSE(logical[1].producer_usage & kUsageCpuWriteOften);
  EXPECT_EQ(logical[0].override_format, YCBCR_P010);
  EXPECT_EQ(session.GetGraphConfiguration()->FindStream(on_main)->format, YCBCR_P010);

  session.script.flush_wait_result = DeadlineExceededError("request 7 is stuck");
  Start();
  LogCapture log;
  session.Flush();
  EXPECT_EQ(session.built.lock()->flush_waits, "2 3 r3 ");
  EXPECT_THAT(log.text(), HasSubstr("from generic subgraph failed; DEADLINE_EXCEEDED: request 7 is stuck"));
}

TEST_F(SessionTest, ALensWhoseSensorHasAnotherSizeIsAskedForNoRawPictures) {
  for (StreamConfiguration& offered : device_->model->record(3).scaler.available_stream_configurations)
    offered.size = {1280, 720};
  HwlStreamInfo raw = Stream(1, 0, 1920);
  raw.height = 1080;
  raw.format = HalPixelFormat::RAW10;
  Open();
  ASSERT_OK(Configure(0, {Stream(0, 0), raw}));
  EXPECT_THAT(FormatsOf(2), ElementsAre(HalPixelFormat::YCBCR_420_888, HalPixelFormat::RAW10));
  EXPECT_THAT(FormatsOf(3), ElementsAre(HalPixelFormat::YCBCR_420_888));
}

TEST_F(SessionTest, InjectsRequestsAndBuffersOfConfiguredCamerasAndStreams) {
  ScriptedSession& session = Open();
  ASSERT_OK(Configure(2, {Stream(5, 2)}));
  Start();
  const CaptureRequestRecord good = {.frame_number = 9,
                                     .camera_id = 2,
                                     .settings = LaunchParams(),
                                     .output_stream_ids = {5},
                                     .removed_buffer_fds = {33},
                                     .physical_settings = {{3, LaunchParams()}}};
  EXPECT_THAT(session.InjectRequest({good, {.camera_id = 3}}),
              StatusIs(kInvalidArgument, HasSubstr("Unknown camera ID(")));
  EXPECT_FALSE(session.InjectRequest({good, {.camera_id = 99}}).ok());
  EXPECT_OK(session.InjectRequest({good, {.camera_id = 0}}));
  EXPECT_THAT(session.InjectFreeImageBuffer({{.stream_id = 5}, {.stream_id = 6}}),
              StatusIs(kInvalidArgument, "Unknown stream ID(6)!"));

  const auto graph = session.built.lock();
  ASSERT_EQ(graph->requests.size(), 2u);
  const GraphRequestParam& request = graph->requests[0];
  EXPECT_EQ(request.physical_camera_id, camera(2));
  EXPECT_EQ(request.request_settings, good.settings);
  EXPECT_THAT(request.requested_output_streams, ElementsAre(5));
  EXPECT_THAT(request.removed_buffer_fds, ElementsAre(33));
  EXPECT_TRUE(request.physical_camera_settings.contains(camera(3)));
  EXPECT_THAT(graph->buffer_streams, ElementsAre(5));
}

TEST_F(SessionTest, RelaysResultsAndTheirLoss) {
  ScriptedSession& session = Open();
  LogCapture log;
  std::shared_ptr<const CameraMetadata> lost, result = LaunchParams();
  EXPECT_OK(session.OnShutterNotify(7, {.soe_timestamp = 100}, camera(2)));
  EXPECT_OK(session.OnMetadataFrameDone(lost, 7, camera(0), 1, {}));
  EXPECT_OK(session.OnMetadataFrameDone(result, 7, camera(0), 2, {{camera(3), result}}));
  EXPECT_OK(session.OnImageFrameDone({40}, 0, 7, std::nullopt));
  EXPECT_OK(session.OnImageFrameDone({}, 0, 3, std::nullopt));
  EXPECT_THAT(log.text(), Not(HasSubstr("not greater")));
  EXPECT_OK(session.OnImageFrameDone({40}, 0, 7, std::nullopt));
  EXPECT_THAT(log.text(), HasSubstr("Current request ID: 7, is not greater than previous: 7"));
  EXPECT_THAT(session.OnImageFrameDone({40}, -1, 8, std::nullopt), StatusIs(kInternal));
  EXPECT_THAT(observer_.calls, ElementsAre("shutter 7 camera 2 at 100", "lost metadata 7", "metadata 7 with 3",
                                           "image 7", "lost image 3", "image 7"));
  EXPECT_EQ(session.GetPartialResultCount(camera(2)), 2u);

  observer_.result = NotFoundError("no such frame");
  EXPECT_THAT(session.OnShutterNotify(8, {}, camera(2)), StatusIs(kNotFound, HasSubstr("request_id: 8")));
}

TEST_F(SessionTest, CameraModelsAreFreshBeforeTheNodesStartAlsoWhenAGraphStartsAgain) {
  Open();
  ASSERT_OK(Configure(0, {Stream(0, 0)}));
  Start();
  ASSERT_OK(session_->StopProcessingGraph(/*flush=*/false));
  ASSERT_OK(session_->StartProcessingGraph());
  EXPECT_EQ(session_->built.lock()->start_steps, "models node models node ");
}

// Another camera that joins stops the graph and starts it again, while this one's session may close.
TEST_F(SessionTest, AGraphThatIsStoppedForGoodDoesNotStartAgain) {
  Open();
  for (const bool pauses_first : {true, false}) {
    ASSERT_OK(Configure(0, {Stream(0, 0)}));
    Start();
    const LogCapture log;
    if (pauses_first) ASSERT_OK(session_->StopProcessingGraph(/*flush=*/false));
    ASSERT_OK(session_->StopProcessingGraph(/*flush=*/true));
    if (!pauses_first) EXPECT_THAT(session_->StopProcessingGraph(/*flush=*/false), StatusIs(StatusCode::kCancelled));
    EXPECT_THAT(session_->StartProcessingGraph(), StatusIs(StatusCode::kCancelled));
    EXPECT_OK(session_->DestroyGraph());
    EXPECT_THAT(log.text(), Not(HasSubstr("not running")));
  }
}

// Its frame numbers begin anew: they would be taken for those of the first run, whose frames were reported at its end.
TEST_F(SessionTest, AGraphThatStartsAgainCountsItsFramesAnew) {
  Open();
  ASSERT_OK(Configure(0, {Stream(0, 0)}));
  Start();
  const auto count_another_frame = [&] {
    const CpaHandle analyzer = session_->built.lock()->GetNodes()[0]->performance_analyzer();
    analyzer.RecordStartOfFrame(0, /*frame=*/0, /*event_counter=*/1, 10, 20, 10);
    const StatusOr<CameraSessionStats> stats = analyzer.GetCameraSessionStats(0);
    return stats.ok() ? stats->frames : 0;
  };
  EXPECT_EQ(count_another_frame(), 1u);
  ASSERT_OK(session_->StopProcessingGraph(/*flush=*/false));
  ASSERT_OK(session_->StartProcessingGraph());
  EXPECT_EQ(count_another_frame(), 1u);
}

TEST_F(SessionTest, ANewSessionTakesTheGraphOverUnderItsOwnStreamIds) {
  struct Provider : StreamBufferProvider {
    Status RequestSingleStreamBuffer(int32_t stream_id, uint32_t) override {
      requested.push_back(stream_id);
      return UnavailableError("none left");
    }
    std::vector<int32_t> requested;
  } first_provider, second_provider;

  Open(&first_provider).script.on_build = [](SessionContext& session) {
    session.LimitStreamInflightRequests({{0, 3}});
    return OkStatus();
  };
  ASSERT_OK(Configure(0, {Stream(0, 0, 1280), Stream(1, 0, 1600)}, LaunchParams()));
  Start();
  const std::weak_ptr<RecordingGraph> graph = session_->built;
  FrameworkAllocator& allocator = *session_->GetFrameworkAllocator();
  const auto ask_for_buffer = [&] {
    FrameworkImageRequest request;
    request.stream_id = 0;
    allocator.Allocate(AllocationSpec(request), {}, SourceLocation::current()).IgnoreError();
  };
  ASSERT_OK(session_->DestroyGraph());

  ScriptedSession& second = Open(&second_provider);
  ASSERT_FALSE(graph.expired());
  ask_for_buffer();
  ASSERT_OK(Configure(0, {Stream(0, 0, 1600), Stream(8, 0, 1280)}, LaunchParams()));
  Start();
  ask_for_buffer();
  EXPECT_TRUE(second.built.expired()) << "a second graph was built";
  EXPECT_EQ(graph.lock()->reused_by, &second);
  EXPECT_THAT(first_provider.requested, IsEmpty());
  EXPECT_THAT(second_provider.requested, ElementsAre(8));
  EXPECT_THAT(*second.GetHalStreamInfoMap(0),
              UnorderedElementsAre(testing::Field(&HalStreamInfo::id, 0), testing::Field(&HalStreamInfo::id, 8)));
  EXPECT_EQ(streams_[0].format, HalPixelFormat::YCBCR_420_888);
  EXPECT_EQ(second.GetStreamInflightLimit(0), 3u);
  EXPECT_EQ(second.GetStreamInflightLimit(1), SessionContext::kNoInflightLimit);
  ASSERT_OK(second.DestroyGraph());

  // A session that closes without handing the graph back must not leave it bound to itself.
  Open(&second_provider);
  ASSERT_OK(Configure(0, {Stream(3, 0, 1600), Stream(4, 0, 1280)}, LaunchParams()));
  session_.reset();
  EXPECT_TRUE(graph.expired());
}

TEST_F(SessionTest, KeepsOnlyTheNewestGraphAndOnlyOneThatCanBeRecognised) {
  const auto run = [this](std::vector<HwlStreamInfo> streams, std::shared_ptr<const CameraMetadata> params) {
    Open();
    EXPECT_OK(Configure(streams[0].physical_camera_id, streams, std::move(params)));
    EXPECT_OK(session_->BuildGraph(""));
    EXPECT_FALSE(session_->built.expired()) << "a graph was taken over";
    EXPECT_OK(session_->DestroyGraph());
    return session_->built;
  };
  const auto first = run({Stream(0, 0)}, LaunchParams());
  EXPECT_TRUE(run({Stream(0, 0), Stream(1, 0)}, LaunchParams()).expired()) << "two equal streams";
  EXPECT_TRUE(run({Stream(0, 0)}, LaunchParams(0)).expired()) << "no launch";
  EXPECT_TRUE(run({Stream(0, 2)}, LaunchParams()).expired()) << "a single camera";
  EXPECT_FALSE(first.expired());
  const auto other_params = run({Stream(0, 0)}, LaunchParams(2));
  EXPECT_TRUE(first.expired());
  EXPECT_FALSE(run({Stream(0, 0, 1600)}, LaunchParams(2)).expired());
  EXPECT_TRUE(other_params.expired());
}

// The links between blocks that it was built for may belong to the other camera.
TEST_F(SessionTest, BesideAnotherCameraEachGraphIsBuiltAnew) {
  const auto is_taken_over = [this] {
    Open();
    EXPECT_OK(Configure(0, {Stream(0, 0)}, LaunchParams()));
    EXPECT_OK(session_->BuildGraph(""));
    const bool taken_over = session_->built.expired();
    EXPECT_OK(session_->DestroyGraph());
    return taken_over;
  };
  EXPECT_FALSE(is_taken_over());
  EXPECT_TRUE(is_taken_over());
  is_sole_session_ = false;
  EXPECT_FALSE(is_taken_over());
  is_sole_session_ = true;
  active_camera_count = 1;  // it came later
  EXPECT_FALSE(is_taken_over());
  active_camera_count = 0;
  EXPECT_TRUE(is_taken_over());
}

TEST_F(SessionTest, RunsAsAProxySessionWhenItsParametersNameAKnownRemoteCamera) {
  ScriptedSession& session = Open();
  const auto params = Params(rezaz_vendor_tags::kGlimwickCameraId, int32_t{100});
  ASSERT_OK(Configure(2, {Stream(0, 2), InputStream(1, 2)}, params));
  EXPECT_TRUE(session.GetGraphConfiguration()->HasStream(1));
  EXPECT_FALSE(session.GetGraphConfiguration()->proxy_camera.has_value());
  session.ReleaseGraphResources();

  device_->model->proxy_cameras = {100};
  ASSERT_OK(Configure(2, {Stream(0, 2), InputStream(1, 2)}, params));
  EXPECT_FALSE(session.GetGraphConfiguration()->HasStream(1));
  const std::optional<CameraId> remote = session.GetGraphConfiguration()->proxy_camera;
  ASSERT_TRUE(remote.has_value());
  EXPECT_EQ(remote->GetProxyCameraId(), 100u);
  EXPECT_GE(session.GetPartialResultCount(*remote), 1u);

  const platform::ScopedProperty off("persist.vendor.camera.debug.glimwick_enabled", "false");
  EXPECT_THAT(session.BuildGraph("TestPatternGraph"), StatusIs(kNotFound, HasSubstr("Could not find a graph")));
}

TEST_F(SessionTest, CanBeDumpedWhileGraphsComeAndGo) {
  ScriptedSession& session = Open();
  const auto dump = [&] { return CaptureDump([&](int fd) { session.DumpGraphState(fd); }); };
  EXPECT_THAT(dump(), IsEmpty());
  LogCapture quiet;
  std::jthread inspector([&](std::stop_token stop) {
    while (!stop.stop_requested()) {
      dump();
      session.RemoveFrameworkBuffer(1000);
      session.NotifyPerformanceAnalyzer(1);
    }
  });
  for (int round = 0; round < 10; ++round) {
    ASSERT_OK(Configure(0, {Stream(0, 0)}, LaunchParams(round % 3)));
    Start();
    EXPECT_THAT(dump(), HasSubstr("while graph runner is running"));
    ASSERT_OK(session.DestroyGraph());
  }
}

using SessionDeathTest = SessionTest;

TEST_F(SessionDeathTest, AFlushThatHangsEndsTheProcessWithAReport) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const platform::ScopedProperty impatient("vendor.camera.sim.timeout_scale", "1");
  const auto hang = [this] {
    android::base::SetLogger([](auto, auto, auto, auto, auto, const char* text) { std::cerr << text << "\n"; });
    ASSERT_OK(RecursivelyCreateDir(DevicePath("/data/vendor/camera")));
    Open().script.on_flush = [] { std::this_thread::sleep_for(std::chrono::minutes(1)); };
    ASSERT_OK(Configure(2, {Stream(0, 2)}));
    Start();
    session_->Flush();
  };
  EXPECT_DEATH(hang(), "Flush took longer than 2s.*Dumping graph state to.*Timed out while trying to flush");
}

}  // namespace
}  // namespace rezaz
