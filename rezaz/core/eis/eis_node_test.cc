#include "rezaz/core/eis/eis_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/android/properties.h"
#include "rezaz/api/controllers/calibration_data_controller.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/actuator/test_support/fake_actuator_controller.h"
#include "rezaz/controllers/motion_sensor/motion_sensor_controller.h"
#include "rezaz/controllers/ois/test_support/fake_ois_controller.h"
#include "rezaz/core/eis/eis_static_info.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/node_utils/test_support/frame_of.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz/memory/heap_allocator.h"
#include "rezaz/memory/make_image.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

constexpr Size kArray = {4000, 3000};
constexpr int32_t kPreviewStream = 0;
constexpr int32_t kVideoStream = 1;
constexpr int64_t kFrameNs = 33'000'000;
constexpr Duration kExposure = Milliseconds(10);
const AllocationSpec kMask(*ImageFormat::Make({32, 32}, HalImageFormat(HalPixelFormat::Y8)), kAllocHeap);

// Remembers what it was told, and fills the mesh and the result, but no mask, as long as it is to succeed.
class RecordingStabiliser : public EisController {
 public:
  std::string GetName() const override { return "RecordingStabiliser"; }
  StatusOr<std::unique_ptr<EisContext>> CreateContext(const EisContextOptions&) override {
    return std::make_unique<Context>(*this);
  }
  StatusOr<EisStaticInfo> GetStaticInfo(Size, uint32_t) override {
    RETURN_IF_ERROR(outcome);
    return EisStaticInfo{.pre_crop_margin = 0.125f, .post_crop_margin = 0.125f};
  }
  bool UsesReducedLookahead() const override { return reduced_lookahead; }
  bool UsesCropWindowSampleInterval() const override { return true; }
  bool SupportsLensPositionInput() const override { return false; }
  Size GetWarpMeshSize() const override { return {2, 2}; }
  bool IsForegroundMaskSupported() const override { return true; }
  StatusOr<AllocationSpec> GetForegroundMaskAllocationSpec() const override { return kMask; }

  Status outcome;
  bool reduced_lookahead = false;
  std::vector<EisControllerInput> inputs;

 private:
  class Context : public EisContext {
   public:
    explicit Context(RecordingStabiliser& owner) : owner_(owner) {}
    Status Process(Allocator&, const EisControllerInput& input, const EisControllerOutput& output) override {
      owner_.inputs.push_back(input);
      RETURN_IF_ERROR(owner_.outcome);
      if (input.is_frame_dropped) return OkStatus();
      output.warp_mesh->Signal(OkStatus());
      if (input.process_type == EisProcessType::kPreview) output.eis_result->result_fence.Signal(OkStatus());
      return OkStatus();
    }
    EisSampleWindows GetSampleQueryWindows(const FrameTiming& timing, std::optional<Duration>,
                                           std::optional<Duration>) override {
      return {.gyro = SampleQueryWindow{*timing.start_of_exposure, *timing.start_of_exposure + 1}};
    }

   private:
    RecordingStabiliser& owner_;
  };
};

struct Lens : FakeActuatorController {
  StatusOr<std::shared_ptr<ActuatorReadoutPacket>> QueryPositionSamples(int64_t, int64_t) override {
    RETURN_IF_ERROR(readout);
    auto packet = std::make_shared<ActuatorReadoutPacket>(ActuatorReadoutPacket{{{.vsync_aligned_timestamp_ns = 1}}});
    packet->fence = std::make_shared<SoftwareFence>();
    packet->fence->Signal(OkStatus());
    return packet;
  }
  StatusOr<RawFocusTarget> ConvertFocusRequest(const FocusRequest& request) override {
    converted_for.push_back(request.camera_id);
    RETURN_IF_ERROR(conversion);
    return RawFocusTarget{.position = 0.5f};
  }

  Status readout;
  Status conversion;
  std::vector<uint32_t> converted_for;
};

class EisNodeTest : public testing::Test {
 protected:
  std::shared_ptr<EisNode> MakeNode() { return MakeNode(spec_); }
  std::shared_ptr<EisNode> MakeNode(const EisNodeSpec& spec) {
    const EisNode::Controllers controllers = {.eis = stabiliser_,
                                              .calibration_data = *device_.GetController<CalibrationDataController>(),
                                              .motion_sensor = *device_.GetController<MotionSensorController>(),
                                              .throttle = *device_.GetController<PowerThrottleController>(),
                                              .ois = ois_,
                                              .actuator = spec.has_af_input ? lens_ : nullptr};
    auto node = std::make_shared<EisNode>("eis", controllers, spec, heap_, heap_);
    node->frame_size().Set({64, 48});
    return node;
  }

  static std::vector<std::pair<InputProxy, OutputProxy>> Loops(EisNode& node) {
    std::vector<std::pair<InputProxy, OutputProxy>> loops = {
        {node.gyro_query_result_input(), node.gyro_query_result_output()},
        {node.last_sample_timestamp_ns_input(), node.last_sample_timestamp_ns_output()},
        {node.gyro_query_result_lookahead_input(), node.gyro_query_result_lookahead_output()},
        {node.eis_result_input(), node.eis_result()},
        {node.ois_sample_packet_input(), node.ois_sample_packet_output()},
        {node.actuator_readout_packet_input(), node.actuator_readout_packet_output()}};
    std::erase_if(loops, [](const auto& loop) { return !loop.first.enabled(); });
    return loops;
  }

  static RequestPayload MakeVideoRequest(uint32_t id) {
    return MakeRequest(id, MakeAutoSettings(), {kPreviewStream, kVideoStream});
  }

  // Of a frame that was never exposed.
  static std::shared_ptr<ShutterNotification> MakeLostShutter() {
    auto shutter = std::make_shared<ShutterNotification>(1, std::nullopt, Duration(), SensorFrameTiming(), -1, -1);
    shutter->GetFence()->Signal(AbortedError("flushed"));
    return shutter;
  }

  void PutFrame(FedNode& fed, EisNode& node, uint32_t id, bool with_video = true,
                std::shared_ptr<ShutterNotification> shutter = nullptr) {
    const RequestPayload request = with_video ? MakeVideoRequest(id) : MakeRequest(id, MakeAutoSettings(), {0});
    auto stats = std::make_shared<TnrAlignStats>();
    stats->gmv_x = 5;
    stats->fence->Signal(OkStatus());
    if (shutter == nullptr) shutter = MakeShutter((id + 1) * kFrameNs, kExposure);
    fed.Put(node.sample_query_request(), request)
        .Put(node.preview_request(), request)
        .Put(node.video_request(), request)
        .Put(node.align_stats(), stats)
        .Put(node.sensor_properties_for_sample_query(), MakeSensorProperties(kExposure))
        .Put(node.sensor_properties_for_preview(), MakeSensorProperties(kExposure))
        .Put(node.shutter_notification_for_sample_query(), shutter)
        .Put(node.shutter_notification_for_preview(), shutter);
  }

  ThreeADevice device_;
  const EisNodeSpec spec_ = {.camera_id = device_.camera,
                             .logical_camera_id = device_.camera,
                             .active_array_size = kArray,
                             .sensor_mode_crop = {0, 0, kArray.width, kArray.height},
                             .video_stream_id = kVideoStream,
                             .has_align_stats_input = true};
  const std::shared_ptr<Lens> lens_ = std::make_shared<Lens>();
  const std::shared_ptr<FakeOisController> ois_ = std::make_shared<FakeOisController>();
  const std::shared_ptr<HeapAllocator> heap_ = std::make_shared<HeapAllocator>("heap");
  const std::shared_ptr<RecordingStabiliser> stabiliser_ = std::make_shared<RecordingStabiliser>();
};

TEST_F(EisNodeTest, AnswersEveryFrame) {
  const auto node = MakeNode();
  const auto make_request = [](int64_t frame) { return MakeVideoRequest(frame); };
  const auto make_shutter = [](int64_t frame) { return MakeShutter((frame + 1) * kFrameNs); };
  const auto make_properties = [](int64_t) { return MakeSensorProperties(); };
  ExpectAnswersEveryFrame(node, {Feed(node->sample_query_request(), make_request),
                                 Feed(node->preview_request(), make_request), Feed(node->video_request(), make_request),
                                 Feed(node->sensor_properties_for_sample_query(), make_properties),
                                 Feed(node->sensor_properties_for_preview(), make_properties),
                                 Feed(node->shutter_notification_for_sample_query(), make_shutter),
                                 Feed(node->shutter_notification_for_preview(), make_shutter)});
}

TEST_F(EisNodeTest, TheVideoWaitsForTheMovementAfterItsFrame) {
  for (const auto& [reduced, lookahead] : {std::pair(false, 700'000'000), std::pair(true, 460'000'000)}) {
    stabiliser_->reduced_lookahead = reduced;
    device_.gyro_queries.clear();
    const auto node = MakeNode();
    FedNode fed(node, Loops(*node));
    PutFrame(fed, *node, 7);
    fed.Advance(1, PowerMode::kNormal);
    ASSERT_EQ(device_.gyro_queries.size(), 2u);
    const int64_t end = device_.gyro_queries[0].second;
    EXPECT_EQ(device_.gyro_queries[1], std::pair(end + lookahead, end + lookahead));
  }
}

// A fence that nobody signals would stop everything behind it.
TEST_F(EisNodeTest, NothingStaysPendingHoweverAFrameEnds) {
  const struct {
    const char* name;
    Status outcome;
    bool with_video;
    StatusCode mesh;
    StatusCode kernels;
  } kCases[] = {{"done", OkStatus(), true, StatusCode::kOk, StatusCode::kCancelled},
                {"failed", InternalError("broken"), true, StatusCode::kInternal, StatusCode::kInternal},
                {"without video", OkStatus(), false, StatusCode::kOk, StatusCode::kCancelled}};
  EisNodeSpec spec = spec_;
  spec.has_segmentation_input = spec.enable_foreground_mask = true;
  const auto node = MakeNode(spec);
  FedNode fed(node, Loops(*node));
  const LogCapture log(android::base::WARNING);
  uint32_t id = 0;
  for (const auto& expected : kCases) {
    SCOPED_TRACE(expected.name);
    stabiliser_->outcome = expected.outcome;
    PutFrame(fed, *node, id++, expected.with_video);
    const std::shared_ptr<Image> segmentation = *AllocateImage(*heap_, GetDoneFenceFactory(), {}, kMask, {"test"});
    fed.Put(node->segmentation_mask(), segmentation).Advance(1, PowerMode::kNormal);
    const auto outcome = [](const Fence* fence) { return fence->WaitForDone(ZeroDuration()).value().code(); };
    EXPECT_EQ(outcome(fed.Last<WarpMesh>(node->preview_warp_mesh())->GetFence()), expected.mesh);
    EXPECT_EQ(outcome(fed.Last<EisResult>(node->eis_result())->GetFence()), expected.mesh);
    EXPECT_EQ(outcome(fed.Last<EisResult>(node->eis_result())->kernel_fence.GetFence()), expected.kernels);
    EXPECT_EQ(outcome(fed.Last<Image>(node->foreground_mask_semifinished_output())->GetFence()), expected.kernels);
    EXPECT_EQ(stabiliser_->inputs.back().process_type, EisProcessType::kVideo);
    EXPECT_EQ(stabiliser_->inputs.back().is_frame_dropped, !expected.with_video);
  }
  EXPECT_EQ(fed.Pattern(node->preview_warp_mesh()), "xxx");
  EXPECT_EQ(fed.Pattern(node->video_warp_mesh()), "xx-");
  EXPECT_EQ(fed.Pattern(node->video_gmv()), "xx-");
  EXPECT_THAT(log.text(), testing::HasSubstr("broken"));
}

TEST_F(EisNodeTest, AFrameThatWasNeverExposedCostsNoWarning) {
  const auto node = MakeNode();
  FedNode fed(node, Loops(*node));
  const LogCapture log(android::base::WARNING);
  PutFrame(fed, *node, 0);
  fed.Advance(1, PowerMode::kNormal);
  fed.Put(node->sample_query_request(), MakeVideoRequest(1))
      .Put(node->preview_request(), MakeVideoRequest(1))
      .Put(node->video_request(), MakeVideoRequest(1))
      .Put(node->shutter_notification_for_preview(), MakeLostShutter())
      .Advance();
  EXPECT_TRUE(std::ranges::any_of(stabiliser_->inputs, &EisControllerInput::is_frame_dropped));
  fed.Advance(1, PowerMode::kStandby);
  PutFrame(fed, *node, 3);
  fed.Advance(1, PowerMode::kNormal);
  EXPECT_EQ(fed.Pattern(node->preview_warp_mesh()), "x--x");
  EXPECT_EQ(log.text(), "");
}

TEST_F(EisNodeTest, ASilentGyroscopeCostsNoFrame) {
  const auto node = MakeNode();
  auto loops = Loops(*node);
  loops.erase(loops.begin());  // the gyroscope's
  FedNode fed(node, loops);
  const LogCapture log(android::base::WARNING);
  for (uint32_t id = 0; id < 3; ++id) {
    const auto samples = std::make_shared<GyroQueryResult>();
    samples->SetPacketAndSignal(std::make_shared<GyroSamplePacket>(std::vector<BufferedMotionSample>(id == 0 ? 1 : 0)));
    PutFrame(fed, *node, id);
    fed.Put(node->gyro_query_result_input(), samples).Advance(1, PowerMode::kNormal);
  }
  EXPECT_EQ(fed.Pattern(node->preview_warp_mesh()), "xxx");
  EXPECT_EQ(fed.Pattern(node->video_warp_mesh()), "xxx");
  EXPECT_THAT(log.text(), testing::HasSubstr("Failed to get non empty sample packet"));
}

TEST_F(EisNodeTest, ALensWhosePositionMakesNoSenseCostsOnlyThePreview) {
  EisNodeSpec spec = spec_;
  spec.has_af_input = true;
  const auto node = MakeNode(spec);
  FedNode fed(node, Loops(*node));
  const LogCapture log(android::base::WARNING);
  const struct {
    Status readout;
    Status conversion;
  } kFrames[] = {{OkStatus(), InternalError("of the frame")},
                 {InternalError("unread"), InternalError("of the lines")},
                 {InternalError("unread"), OkStatus()},
                 {OkStatus(), OkStatus()}};
  for (const auto& [readout, conversion] : kFrames) {
    lens_->readout = readout;
    lens_->conversion = conversion;
    PutFrame(fed, *node, fed.Sent(node->eis_result()).size());
    fed.Put(node->elp_summary(), ElpSummary{{.key = 1, .actuator_position = 2}}).Advance(1, PowerMode::kNormal);
  }
  EXPECT_EQ(fed.Pattern(node->preview_warp_mesh()), "--xx");
  EXPECT_EQ(fed.Pattern(node->video_warp_mesh()), "xxxx");
  EXPECT_THAT(log.text(), testing::HasSubstr("of the frame"));
}

TEST_F(EisNodeTest, EachSampleOfTheLensBelongsToOneFrameAndThoseOfAPauseToNone) {
  EisNodeSpec spec = spec_;
  spec.has_ois_input = spec.has_af_input = true;
  lens_->readout = InternalError("a focus that cannot be read");
  const auto node = MakeNode(spec);
  FedNode fed(node, Loops(*node));
  const LogCapture log(android::base::WARNING);
  const auto advance = [&](PowerMode mode, std::shared_ptr<ShutterNotification> shutter = nullptr) {
    PutFrame(fed, *node, fed.Sent(node->eis_result()).size(), /*with_video=*/true, std::move(shutter));
    fed.Advance(1, mode);
  };
  advance(PowerMode::kNormal);
  advance(PowerMode::kNormal);
  advance(PowerMode::kStandby);
  advance(PowerMode::kNormal);
  advance(PowerMode::kNormal, MakeLostShutter());
  advance(PowerMode::kNormal);
  fed.Advance();  // the request was dropped
  advance(PowerMode::kNormal);
  // From the middle of the first row's exposure, or from where the frame before it ended, to the end of the last row's.
  const int64_t half = ToInt64Nanoseconds(kExposure) / 2;
  EXPECT_THAT(
      ois_->queries,
      testing::ElementsAre(std::pair(kFrameNs - half, kFrameNs), std::pair(kFrameNs + 1, 2 * kFrameNs),
                           std::pair(4 * kFrameNs - half, 4 * kFrameNs), std::pair(6 * kFrameNs - half, 6 * kFrameNs),
                           std::pair(8 * kFrameNs - half, 8 * kFrameNs)));
}

TEST_F(EisNodeTest, OfTwoExposuresThePhonesMovementCountsDuringTheShortOne) {
  const auto node = MakeNode();
  FedNode fed(node, Loops(*node));
  const auto shutter = std::make_shared<ShutterNotification>(
      0, std::nullopt,
      ExposureSet<Duration>({rezaz_api::ExposureMode::kDualExposure, {Milliseconds(2), Milliseconds(8)}}),
      SensorFrameTiming{.exposure_order = rezaz_api::SensorExposureOrder::kLongFirst,
                        .last_exposure_readout_delay = Milliseconds(1),
                        .first_exposure_readout_delay = Milliseconds(5)},
      -1, -1);
  shutter->SetTimestampsAndSignal(kFrameNs, 0, /*vsync_valid=*/false, 0, 0);
  PutFrame(fed, *node, 0, /*with_video=*/true, shutter);
  fed.Advance(1, PowerMode::kNormal);
  const int64_t start = shutter->GetStartOfExposureTimestamps()->GetFirstExposure();
  ASSERT_FALSE(device_.gyro_queries.empty());
  EXPECT_EQ(device_.gyro_queries[0].first, start);
  EXPECT_EQ(stabiliser_->inputs.front().start_of_exposure, start);
}

TEST_F(EisNodeTest, TheLeadSpeaksForBothLensesAndTheFollowerForNone) {
  constexpr uint32_t kMain = ThreeADevice::kCameraId;
  constexpr uint32_t kOther = 5;
  EisNodeSpec spec = spec_;
  spec.multicam_routing_enabled = spec.has_af_input = true;
  const auto node = MakeNode(spec);
  ASSERT_EQ(node->Start(/*allow_no_ready_observers=*/true), OkStatus());
  const auto process = [&](uint32_t lead) {
    MulticamState state = {.current_camera_id = kMain, .lead_camera_id = lead, .num_active_cameras = 2};
    auto settings = MakeAutoSettings();
    UpdateMetadataOrDie(rezaz_vendor_tags::kMulticamState, state.bytes(), settings.get());
    InputFrameMap inputs({0, node->GetInstanceName(), "preview_group"});
    const auto put = [&](const InputProxy& input, auto payload) {
      inputs.frames[input.port()] = {FrameOf(std::make_shared<decltype(payload)>(std::move(payload)))};
    };
    const auto readout = *lens_->QueryPositionSamples(0, 0);
    const auto other = std::make_shared<RoutedCamera>(
        RoutedCamera{.camera_id = CameraId(nullptr, kOther, kOther), .active_array_size = kArray, .actuator = lens_});
    put(node->preview_request(), MakeRequest(0, settings));
    inputs.frames[node->shutter_notification_for_preview().port()] = {FrameOf(MakeShutter(kFrameNs))};
    put(node->actuator_readout_packet_input(), MulticamFrameBundle{FrameOf(readout), FrameOf(readout)});
    put(node->multicam_data_input(), MulticamFrameBundle{FrameOf(other), FrameOf(other)});
    inputs.frames[node->dpm_mode_for_preview().port()] = {FrameOf(PowerMode::kNormal)};
    lens_->converted_for.clear();
    EXPECT_EQ(node->ProcessInput(inputs), OkStatus());
    return lens_->converted_for;
  };
  EXPECT_THAT(process(kMain), testing::ElementsAre(kMain, kOther));
  ASSERT_NE(stabiliser_->inputs.back().follower_input, nullptr);
  EXPECT_TRUE(stabiliser_->inputs.back().follower_input->lens_positions);
  lens_->conversion = InternalError("broken");
  EXPECT_THAT(process(kOther), testing::IsEmpty());
  EXPECT_FALSE(stabiliser_->inputs.back().is_frame_dropped);
  EXPECT_EQ(node->Stop(), OkStatus());
}

TEST_F(EisNodeTest, TheGraphLearnsHowLongTheVideoIsHeldBack) {
  const std::string kDebug = "vendor.camera.debug.";
  constexpr uint8_t kVendorScene = 100;
  const auto get_info = [&](float fps, uint8_t scene = 0) {
    return GetEisStaticInfo({1920, 1080}, device_, /*eis_mode=*/0, scene, {fps, fps});
  };
  EXPECT_EQ(get_info(30).num_lookahead_frames, 0);  // no stabilisation
  device_.AddController<EisController>(stabiliser_);
  EXPECT_EQ(get_info(30).num_lookahead_frames, 29);
  EXPECT_EQ(get_info(60).num_lookahead_frames, 44);
  EXPECT_EQ(get_info(60, kVendorScene).num_lookahead_frames, 44);
  const platform::ScopedProperty lookahead(kDebug + "eis_look_ahead_timer_delay_ns", "500000000");
  EXPECT_EQ(get_info(30).num_lookahead_frames, 23);
  EXPECT_EQ(get_info(60, kVendorScene).num_lookahead_frames, 44);

  EXPECT_EQ(get_info(30).post_crop_margin, 0.125f);
  for (const auto& [margin, used] : {std::pair("0.2", 0.2f), std::pair("0.5", 0.125f), std::pair("-1", 0.125f)}) {
    const platform::ScopedProperty property(kDebug + "eis_crop_margin", margin);
    EXPECT_EQ(get_info(30).pre_crop_margin, used);
  }
  stabiliser_->outcome = InternalError("broken");
  EXPECT_EQ(get_info(30).pre_crop_margin, 0.1f);
}

}  // namespace
}  // namespace rezaz
