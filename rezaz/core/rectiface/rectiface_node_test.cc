/*
 * Runs RectifaceNode on made-up frames and checks what it asks of its controllers and what it
 * sends on. The fixture owns recording fakes for the rectifier, the lens and the throttle, hands
 * them to the nodes it makes, and keeps its own pointers so that a test can read the records after
 * a run. Some tests drive the node through FedNode, which takes payloads by Put and moves on by
 * Advance; two start the node themselves and call ProcessInput with a hand-built frame map for one
 * input group. The node has a query side and a process side with separate inputs, so a full frame
 * has to be put on both. The last test needs no node and checks the crop margins of streams.
 */
#include "rezaz/core/rectiface/rectiface_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>

#include "platform/android/properties.h"
#include "rezaz/api/controllers/calibration_data_controller.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/controllers/actuator/test_support/fake_actuator_controller.h"
#include "rezaz/controllers/motion_sensor/motion_sensor_controller.h"
#include "rezaz/controllers/ois/test_support/fake_ois_controller.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/node_utils/test_support/frame_of.h"
#include "rezaz/core/rectiface/rectiface_crops.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz/memory/make_image.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

// Scales the crops below: a normalized crop of (0, 0, 1, 1) becomes the rectangle (0, 0, 4000,
// 3000), and 0.2 of the width is 800 pixels.
constexpr Size kArray = {4000, 3000};

// Remembers what it was told.
class RecordingRectifier : public RectifaceController {
 public:
  std::string GetName() const override { return "RecordingRectifier"; }
  StatusOr<std::unique_ptr<RectifaceContext>> CreateContext(const RectifaceContextOptions&) override {
    // The context keeps a reference to this object and writes its records there, so the object
    // must outlive the contexts it makes. The fixture holds it for the whole test.
    return std::make_unique<Context>(*this);
  }
  // A caller that is not first party gets 0.05, which is the margin that the test of the crop
  // margins expects.
  float GetEisCropRatio(bool is_first_party) const override { return is_first_party ? 0.1f : 0.05f; }
  std::optional<std::pair<float, float>> GetTeleMinCropRange(const CameraId&, bool) const override { return {}; }
  bool GetQueryIntervalOption() const override { return query_interval_option; }
  Size GetWarpMeshSize() const override { return {2, 2}; }

  bool query_interval_option = true;
  // What Process returns once it has recorded its input. While this is an error, no warp mesh is
  // handed out.
  Status outcome;
  std::vector<RectifaceControllerInput> inputs;
  std::vector<FrameTiming> queries;

 private:
  class Context : public RectifaceContext {
   public:
    explicit Context(RecordingRectifier& owner) : owner_(owner) {}
    StatusOr<RectifaceControllerOutput> Process(const RectifaceControllerInput& input) override {
      // Recorded before the outcome is looked at, so a frame that fails leaves its record too.
      owner_.inputs.push_back(input);
      RETURN_IF_ERROR(owner_.outcome);
      // The mesh has 2 by 2 points, as GetWarpMeshSize says, and the 8 floats give two to each
      // point. The metadata is empty but not null.
      return RectifaceControllerOutput{.warp_mesh = std::make_shared<WarpMesh>(Size(2, 2), std::vector<float>(8)),
                                       .warp_mesh_metadata = std::make_shared<CameraMetadataImplementation>(),
                                       .saliency_zoom_ratio = 5};
    }
    std::optional<SampleQueryWindow> GetGyroQueryInterval(const FrameTiming& timing, std::optional<Duration>) override {
      // The window returned below is the same for every frame, so only this record shows which
      // exposure the node asked about.
      owner_.queries.push_back(timing);
      return SampleQueryWindow{1, 2};
    }

   private:
    RecordingRectifier& owner_;
  };
};

// A lens whose position is known, but cannot be read while a frame is exposed.
struct Lens : FakeActuatorController {
  // Records the window and then fails. The word in the error lets a test find it in the log and so
  // tell that the node reported the failure.
  StatusOr<std::shared_ptr<ActuatorReadoutPacket>> QueryPositionSamples(int64_t start_ns, int64_t end_ns) override {
    queries.emplace_back(start_ns, end_ns);
    return UnavailableError("unread");
  }
  // The position is constant, so only the recorded ids and their order tell the conversions apart.
  StatusOr<RawFocusTarget> ConvertFocusRequest(const FocusRequest& request) override {
    converted_for.push_back(request.camera_id);
    return RawFocusTarget{.position = 0.5f};
  }

  std::vector<std::pair<int64_t, int64_t>> queries;  // start and end
  std::vector<uint32_t> converted_for;
};

// Remembers the power modes for which it was asked.
struct CoolPhone : PowerThrottleController {
  std::string GetName() const override { return "CoolPhone"; }
  void UpdateConfig(const CameraId&, const PowerThrottleStreamConfig&, const CameraMetadata*) override {}
  AppConfigHints GetExternalAppHints(const CameraId&) override { return {}; }
  ThrottleDecision GetThrottleDecision(const ThrottleQuery& query) override {
    // One entry for each call, in order, so a test can count the questions as well as see their
    // modes.
    modes.push_back(query.thermal_status);
    return ThrottleDecision::NoThrottle();
  }

  std::vector<PowerMode> modes;
};

class RectifaceNodeTest : public testing::Test {
 protected:
  // The device has to know the rectifier too, because GetRectifaceCropMargin is given the device
  // and not a controller.
  RectifaceNodeTest() { device_.AddController<RectifaceController>(rectifier_); }

  std::shared_ptr<RectifaceNode> MakeNode() { return MakeNode(spec_); }
  std::shared_ptr<RectifaceNode> MakeNode(const RectifaceNodeSpec& spec) {
    // Calibration data and motion sensor come from the device, which must have both, since the
    // results are dereferenced unchecked. The other controllers are the fixture's own fakes.
    const RectifaceNode::Controllers controllers = {
        .rectiface = rectifier_,
        .calibration_data = *device_.GetController<CalibrationDataController>(),
        .motion_sensor = *device_.GetController<MotionSensorController>(),
        .throttle = throttle_,
        .ois = ois_,
        .actuator = lens_};
    auto node = std::make_shared<RectifaceNode>("rectiface", controllers, spec, nullptr);
    node->frame_size().Set({64, 48});
    node->pre_warp_image_size().Set({1920, 1080});
    return node;
  }

  static std::vector<std::pair<InputProxy, OutputProxy>> Loops(RectifaceNode& node) {
    // Each pair names the input first and then the output that feeds it. FedNode gets the pairs so
    // that what the node sends in one frame can come back to it in a later one.
    return {{node.gyro_query_feedback_input(), node.gyro_query_feedback_output()},
            {node.last_gyro_sample_timestamp_input(), node.last_gyro_sample_timestamp_output()}};
  }

  // To a logical camera.
  static RequestPayload MakeRequestLedBy(uint32_t lead, uint32_t id, uint32_t num_active_cameras = 1) {
    // The current camera stays the same whichever camera leads, so a lead other than kCameraId
    // describes a frame in which this node's camera does not lead.
    const MulticamState state = {
        .current_camera_id = ThreeADevice::kCameraId, .lead_camera_id = lead, .num_active_cameras = num_active_cameras};
    auto settings = MakeAutoSettings();
    UpdateMetadataOrDie(rezaz_vendor_tags::kMulticamState, state.bytes(), settings.get());
    return MakeRequest(id, std::move(settings));
  }

  static RequestPayload MakeZoomedRequest(uint32_t id) {
    auto settings = std::make_shared<CameraMetadataImplementation>();
    // The tag holds left, top, width and height. This is the middle half of the array in each
    // direction, from (1000, 750) to (3000, 2250).
    UpdateMetadataOrDie(ANDROID_SCALER_CROP_REGION, std::array{1000, 750, 2000, 1500}, settings.get());
    UpdateMetadataOrDie(ANDROID_CONTROL_VIDEO_STABILIZATION_MODE, uint8_t{1}, settings.get());
    return MakeRequest(id, std::move(settings));
  }

  void PutFrame(FedNode& fed, RectifaceNode& node, uint32_t id) {
    // Both sides get equal payloads, and the caller still has to call Advance. The shutter of
    // frame 0 is at 33 ms and not at zero, that of frame 7 at 264 ms. The factor has 64 bits
    // because a product of 32 bits would overflow from id 130 on.
    fed.Put(node.query_request(), MakeZoomedRequest(id))
        .Put(node.process_request(), MakeZoomedRequest(id))
        .Put(node.sensor_properties_query(), MakeSensorProperties())
        .Put(node.sensor_properties_process(), MakeSensorProperties())
        .Put(node.shutter_notification_query(), MakeShutter((id + 1) * int64_t{33'000'000}))
        .Put(node.shutter_notification_process(), MakeShutter((id + 1) * int64_t{33'000'000}));
  }

  // Declared before spec_, whose initializer reads the camera from it; members are initialized in
  // the order of their declaration.
  ThreeADevice device_;
  const RectifaceNodeSpec spec_ = {.camera_id = device_.camera,
                                   .logical_camera_id = device_.camera,
                                   .active_array_size = kArray,
                                   .sensor_mode_crop = {0, 0, kArray.width, kArray.height},
                                   .has_face_detection_input = true,
                                   .aizoom_saliency_config_enabled = true};
  const std::shared_ptr<CoolPhone> throttle_ = std::make_shared<CoolPhone>();
  const std::shared_ptr<Lens> lens_ = std::make_shared<Lens>();
  const std::shared_ptr<FakeOisController> ois_ = std::make_shared<FakeOisController>();
  const std::shared_ptr<RecordingRectifier> rectifier_ = std::make_shared<RecordingRectifier>();
};

TEST_F(RectifaceNodeTest, AnswersEveryFrame) {
  const auto node = MakeNode();
  const auto make_shutter = [](int64_t frame) { return MakeShutter((frame + 1) * 33'000'000); };
  const auto make_properties = [](int64_t) { return MakeSensorProperties(); };
  // Feeds the request, the sensor properties and the shutter of both sides. The picture's crop is
  // left out, so frames have to be answered without it.
  ExpectAnswersEveryFrame(node, {Feed(node->query_request(), [](int64_t frame) { return MakeZoomedRequest(frame); }),
                                 Feed(node->process_request(), [](int64_t frame) { return MakeZoomedRequest(frame); }),
                                 Feed(node->sensor_properties_query(), make_properties),
                                 Feed(node->sensor_properties_process(), make_properties),
                                 Feed(node->shutter_notification_query(), make_shutter),
                                 Feed(node->shutter_notification_process(), make_shutter)});
}

TEST_F(RectifaceNodeTest, TheControllerLearnsWhatTheRequestShows) {
  // The revision is a global that other tests see as well, so its value is kept here and put back
  // at the end.
  const std::optional<ChipRevision> revision = kChipRevision;
  // Later chips warp a picture of another shape than the request's crop.
  for (const auto& [chip, shown] : {std::pair(ChipRevision::kRuzProA0, Rect(1000, 750, 3000, 2250)),
                                    std::pair(ChipRevision{11}, Rect(1000, 937, 3000, 2062))}) {
    // The first chip keeps the request's 2000 by 1500. The other shows 2000 by 1125, the 16:9
    // shape of the 1920 by 1080 pre-warp image, around the same middle row: 1500 - 562.5 and 1500
    // + 562.5 give 937 and 2062 without their fractions. The revision is set before the node is
    // made, so it also holds for what the node may read at construction.
    kChipRevision = chip;
    const auto node = MakeNode();
    FedNode fed(node, Loops(*node));
    PutFrame(fed, *node, 7);
    fed.Put(node->raw_to_yuv_crop_input(), NormalizedCrop(0, 0, 1, 1)).Advance(1, PowerMode::kNormal);
    ASSERT_FALSE(rectifier_->inputs.empty());
    const RectifaceControllerInput& input = rectifier_->inputs.back();
    EXPECT_EQ(input.request_id, 7u);
    EXPECT_EQ(input.scaler_crop_region, shown) << chip;
    EXPECT_EQ(input.raw_to_yuv_crop, Rect(0, 0, 4000, 3000));
    EXPECT_EQ(input.video_stabilization_mode, 1);
    // PutFrame gives MakeSensorProperties no exposure time, so this is the default of that helper.
    EXPECT_EQ(input.exposure_time, Milliseconds(10));
    // Both sides were fed equal shutters, so the exposure asked about and the one handed to the
    // controller have to start at the same time.
    EXPECT_EQ(rectifier_->queries.back().start_of_exposure, input.start_of_exposure_timestamp);
    EXPECT_NE(fed.Last<WarpMesh>(node->warp_mesh()), nullptr);
    EXPECT_NE(fed.Last<SaliencyConfig>(node->aizoom_saliency_config()), nullptr);
  }
  kChipRevision = revision;
}

TEST_F(RectifaceNodeTest, ForDebuggingAVideoNeedsNoStream) {
  for (const char* const debugged : {"false", "true"}) {
    // Declared before the node, so it is set while the node is made and outlives it.
    const platform::ScopedProperty property("persist.vendor.camera.eis.debug", debugged);
    const auto node = MakeNode();
    FedNode fed(node, Loops(*node));
    auto settings = MakeAutoSettings();
    UpdateMetadataOrDie(rezaz_vendor_tags::kCaptureState, uint8_t{2}, settings.get());
    // Only the process request is fed, without a query, a shutter or sensor properties, and the
    // controller still has to be called.
    fed.Put(node->process_request(), MakeRequest(0, std::move(settings))).Advance(1, PowerMode::kNormal);
    // The string view makes this a comparison of characters; two plain pointers would be compared
    // by address.
    EXPECT_EQ(rectifier_->inputs.back().video_mode, std::string_view(debugged) == "true");
  }
}

TEST_F(RectifaceNodeTest, TheLogCanTellOfACropThatThePictureDoesNotShow) {
  for (const char* const enabled : {"false", "true"}) {
    const platform::ScopedProperty property("vendor.camera.debug.enable_rectiface_process_logging", enabled);
    const auto node = MakeNode();
    FedNode fed(node, Loops(*node));
    // On the stack, the thread sanitizer would take its mutex for one of the next test at the same place.
    const auto log = std::make_unique<const LogCapture>(android::base::WARNING);
    // The first picture covers the request's crop, whose 1500 rows are kept. The second ends at
    // 0.2 * 4000 = 800, left of the crop's edge at 1000, so the two share nothing and the full
    // height of 3000 is expected instead.
    for (const NormalizedCrop& picture : {NormalizedCrop(0, 0, 1, 1), NormalizedCrop(0, 0, 0.2f, 1)}) {
      // This is checked at the start of both turns, so the first picture must log nothing even
      // while logging is enabled.
      EXPECT_EQ(log->text(), "");
      PutFrame(fed, *node, 0);
      fed.Put(node->raw_to_yuv_crop_input(), picture).Advance(1, PowerMode::kNormal);
      EXPECT_EQ(rectifier_->inputs.back().scaler_crop_region.height(), picture.width() == 1 ? 1500 : 3000);
    }
    EXPECT_EQ(log->text().find("No intersection") != std::string::npos, std::string_view(enabled) == "true");
  }
}

TEST_F(RectifaceNodeTest, WhatIsLostCostsOneFrame) {
  const auto node = MakeNode();
  FedNode fed(node, Loops(*node));
  const LogCapture log(android::base::WARNING);
  PutFrame(fed, *node, 0);
  fed.Advance(1, PowerMode::kNormal);
  fed.Advance();  // a request that was dropped
  // The controller is called for the missing frame too and learns of the loss from this flag,
  // although no mesh is sent.
  EXPECT_TRUE(rectifier_->inputs.back().is_frame_dropped);
  const auto never_started =
      std::make_shared<ShutterNotification>(2, std::nullopt, Duration(), SensorFrameTiming(), -1, -1);
  // The shutter has no start time and its fence ends in an error, so a wait for the exposure fails
  // instead of hanging. The frame is still expected to give a mesh.
  never_started->GetFence()->Signal(AbortedError("flushed"));
  fed.Put(node->query_request(), MakeZoomedRequest(2))
      .Put(node->process_request(), MakeZoomedRequest(2))
      .Put(node->shutter_notification_query(), never_started)
      .Advance();
  // Neither the dropped request nor the aborted shutter may cause a warning.
  EXPECT_EQ(log.text(), "");
  // The recorder returns this for as long as it is set, so it is put back before frame 4 is fed.
  rectifier_->outcome = InternalError("broken");
  PutFrame(fed, *node, 3);
  fed.Advance();
  EXPECT_THAT(log.text(), testing::HasSubstr("broken"));
  rectifier_->outcome = OkStatus();
  PutFrame(fed, *node, 4);
  fed.Advance();
  // One sign for each frame from 0 to 4: a mesh, the dropped request, a mesh despite the aborted
  // shutter, the controller's error, and a mesh again.
  EXPECT_EQ(fed.Pattern(node->warp_mesh()), "x-x-x");
}

TEST_F(RectifaceNodeTest, TheLensIsReadOnlyWhileItsCameraIsUsed) {
  constexpr uint32_t kOther = 5;
  constexpr int64_t kMs = 1'000'000;
  const LogCapture log(android::base::WARNING);
  // The windows expected below are found with this option off, and the recorder's own answer of
  // {1, 2} shows in none of them.
  rectifier_->query_interval_option = false;
  RectifaceNodeSpec spec = spec_;
  spec.has_ois_input = spec.has_af_input = true;
  spec.binning_factor = {2, 2};  // which changes nothing
  const auto node = MakeNode(spec);
  FedNode fed(node, Loops(*node));
  for (uint32_t id = 0; id < 5; ++id) {
    // Made anew for each frame, since changing a shared payload would also change the frames
    // already fed with it.
    const auto sensor = MakeSensorProperties(Milliseconds(10));
    sensor->rolling_shutter_skew = Milliseconds(4);
    sensor->frame_duration = id == 4 ? Milliseconds(2000) : Milliseconds(33);
    // Frame 2 is led by another camera, so neither the lens nor the stabiliser is to be asked for
    // it.
    fed.Put(node->query_request(), MakeRequestLedBy(id == 2 ? kOther : ThreeADevice::kCameraId, id))
        .Put(node->sensor_properties_query(), sensor)
        .Put(node->shutter_notification_query(), MakeShutter((10 + 33 * id) * kMs, Milliseconds(10)))
        .Advance(1, PowerMode::kNormal);
  }
  // From the middle of the first row's exposure. The first frame does not wait for the second, and none for a second.
  using testing::ElementsAre;
  // The shutters are at 10, 43, 76, 109 and 142 ms. Each read begins half the exposure, 5 ms,
  // before its shutter, at 5, 38, 104 and 137, and frame 2 has none. The first read lasts only the
  // 4 ms of the skew. The last ends after 1009 ms although its frame lasts 2000.
  EXPECT_THAT(lens_->queries, ElementsAre(std::pair(5 * kMs, 9 * kMs), std::pair(38 * kMs, 76 * kMs),
                                          std::pair(104 * kMs, 142 * kMs), std::pair(137 * kMs, 1146 * kMs)));
  // The stabiliser's go on where those of the frame before ended.
  EXPECT_THAT(ois_->queries, ElementsAre(std::pair(5 * kMs, 9 * kMs), std::pair(9 * kMs + 1, 76 * kMs),
                                         std::pair(104 * kMs, 142 * kMs), std::pair(142 * kMs + 1, 1146 * kMs)));
  // The failed lens read is reported, but it may not cost the frame.
  EXPECT_THAT(log.text(),
              testing::AllOf(testing::HasSubstr("unread"), testing::Not(testing::HasSubstr("drops frame"))));
}

TEST_F(RectifaceNodeTest, APowerModeThatWasAnnouncedHoldsForTheFramesAfterIt) {
  RectifaceNodeSpec spec = spec_;
  spec.multicam_routing_enabled = true;
  const auto node = MakeNode(spec);
  // Nothing is connected to the outputs here, which Start has to be told to accept.
  ASSERT_EQ(node->Start(/*allow_no_ready_observers=*/true), OkStatus());
  for (const PowerMode announced : {PowerMode::kLowPowerExtreme, PowerMode::kUndefined}) {
    // Names the group whose inputs are filled in below; the process side takes no part in this
    // test.
    InputFrameMap inputs({0, node->GetInstanceName(), "rectiface_query_group"});
    const auto request = std::make_shared<RequestPayload>(MakeRequestLedBy(ThreeADevice::kCameraId, 0));
    inputs.frames[node->query_request().port()] = {FrameOf(request)};
    inputs.frames[node->dpm_mode_query().port()] = {FrameOf(announced)};
    EXPECT_EQ(node->ProcessInput(inputs), OkStatus());
  }
  // The second run announced kUndefined, yet the throttle was asked about the mode of the run
  // before. Two entries also mean one question for each run.
  EXPECT_THAT(throttle_->modes, testing::ElementsAre(PowerMode::kLowPowerExtreme, PowerMode::kLowPowerExtreme));
  EXPECT_EQ(node->Stop(), OkStatus());
}

TEST_F(RectifaceNodeTest, EachLensIsConvertedByItsOwnCamera) {
  constexpr uint32_t kOther = 5;
  RectifaceNodeSpec spec = spec_;
  spec.multicam_routing_enabled = spec.has_af_input = true;
  const auto node = MakeNode(spec);
  ASSERT_EQ(node->Start(/*allow_no_ready_observers=*/true), OkStatus());
  InputFrameMap inputs({0, node->GetInstanceName(), "rectiface_process_group"});
  // Moves a payload into a shared pointer and makes it the single frame of its input. The power
  // mode further down is a plain value and is put in without this.
  const auto put = [&](const InputProxy& input, auto payload) {
    inputs.frames[input.port()] = {FrameOf(std::make_shared<decltype(payload)>(std::move(payload)))};
  };
  const auto readout = std::make_shared<ActuatorReadoutPacket>(
      ActuatorReadoutPacket{{{.vsync_aligned_timestamp_ns = 1}}, std::make_shared<SoftwareFence>()});
  // Signalled in advance, so that ProcessInput, called directly on this thread, finds the readout
  // complete and has nothing to wait for.
  readout->fence->Signal(OkStatus());
  // The other camera uses the same fake lens as the node, so a single list records the conversions
  // for both.
  const auto other = std::make_shared<RectifaceMulticamData>(RectifaceMulticamData{
      {.camera_id = CameraId(nullptr, kOther, kOther), .active_array_size = kArray, .actuator = lens_},
      /*is_active=*/true});
  put(node->process_request(), MakeRequestLedBy(ThreeADevice::kCameraId, 0, /*num_active_cameras=*/2));
  // Both slots hold the same readout, and the next line gives both the data of camera 5. The ids
  // expected below are still kCameraId and then kOther, so the node's own camera cannot come from
  // the bundle.
  put(node->actuator_readout_packet_input(), MulticamFrameBundle{FrameOf(readout), FrameOf(readout)});
  put(node->multicam_data_input(), MulticamFrameBundle{FrameOf(other), FrameOf(other)});
  inputs.frames[node->dpm_mode_process().port()] = {FrameOf(PowerMode::kNormal)};
  EXPECT_EQ(node->ProcessInput(inputs), OkStatus());
  EXPECT_THAT(lens_->converted_for, testing::ElementsAre(ThreeADevice::kCameraId, kOther));
  ASSERT_FALSE(rectifier_->inputs.empty());
  ASSERT_NE(rectifier_->inputs.back().multicam_sync_data, nullptr);
  EXPECT_TRUE(rectifier_->inputs.back().multicam_sync_data->lens_positions);
  EXPECT_EQ(node->Stop(), OkStatus());
}

TEST_F(RectifaceNodeTest, OnlySomeStreamsNeedAMargin) {
  // The size class limits which streams get an input margin: 1920x1080 is within k1080p and
  // 1920x1440 is not, 3839x2159 is within kBelow4k and 3840x2160 is not, and kAll takes the
  // latter. A top rate of 60 also removes the margin at k1080p, but not at kBelow4k.
  const struct {
    Size size;
    RectifaceSizeClass size_class;
    float max_fps;
    float expected;
  } kCases[] = {
      {{1920, 1080}, RectifaceSizeClass::k1080p, 30, 0.05f}, {{1920, 1080}, RectifaceSizeClass::k1080p, 60, 0},
      {{1920, 1440}, RectifaceSizeClass::k1080p, 30, 0},     {{3839, 2159}, RectifaceSizeClass::kBelow4k, 60, 0.05f},
      {{3840, 2160}, RectifaceSizeClass::kBelow4k, 30, 0},   {{3840, 2160}, RectifaceSizeClass::kAll, 30, 0.05f}};
  for (const auto& [size, size_class, max_fps, expected] : kCases) {
    const RectifaceCropMargin margin = GetRectifaceCropMargin(size, size_class, device_, false, {15, max_fps});
    EXPECT_EQ(margin.input, expected) << size << " at " << max_fps;
    // Expected in every case, also where the stream gets no input margin.
    EXPECT_EQ(margin.output, 0.05f);
  }
}

}  // namespace
}  // namespace rezaz
