#include "rezaz/core/sensor/sensor_node.h"

#include <future>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "platform/imaging_driver/pacer.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/actuator/actuator_controller.h"
#include "rezaz/core/sensor/sensor_mode_checks.h"
#include "rezaz/core/sensor/test_support/sensor_node_rig.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

using imaging_driver::WaitUntilIdle;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

class SensorNodeTest : public testing::Test, public SensorNodeRig {
 protected:
  int64_t Timestamp(int64_t frame_number) const {
    EXPECT_OK(Fence::WaitWithTimeout(Shutter(frame_number)->GetFence(), kTestTimeout));
    return Shutter(frame_number)->GetTimestamp().value_or(0);
  }

  double Signal(int64_t frame_number) { return WaitForFrame(Properties(frame_number)->sensor_frame_count).signal; }

  const Image& RawImage(int64_t frame_number) const {
    return *Sent<RawImageSet>(node->raw_otf_set(), frame_number)->GetFirstExposure();
  }

  static std::shared_ptr<CameraMetadata> TestPattern(int32_t mode, const std::vector<int32_t>& data = {}) {
    auto settings = std::make_shared<CameraMetadataImplementation>();
    UpdateMetadataOrDie(ANDROID_SENSOR_TEST_PATTERN_MODE, mode, settings.get());
    if (!data.empty()) UpdateMetadataOrDie(ANDROID_SENSOR_TEST_PATTERN_DATA, data, settings.get());
    return settings;
  }
};

TEST_F(SensorNodeTest, AnswersEveryFrame) {
  for (const int32_t batch_size : {1, 2}) {
    RestartFrontEnd();
    const auto sensor =
        MakeNode({.frames_per_request = batch_size, .dump_data_enabled = true, .metadata_output_enabled = true});
    ExpectAnswersEveryFrame(
        sensor, {Feed(sensor->request(), [](int64_t number) { return MakeRequest(number); }),
                 Feed(sensor->config(), [](int64_t) { return Exposure(1); }),
                 Feed(sensor->frontend_nodes_ready_to_process(), [](int64_t) { return ReadySignal{true}; })});
  }
}

TEST_F(SensorNodeTest, EachRequestGetsItsExposureAndSaysWhatWasApplied) {
  const LogCapture warnings(android::base::WARNING);
  WatchFrames();
  Start();
  for (int request = 0; request < 12; ++request) {
    Send({.exposure = Exposure(request % 2 == 0 ? 10 : 20)});
    if (request % 5 == 4) Timestamp(request);  // so that the next comes late
  }
  for (int request = 1; request < 12; ++request) {
    const double expected = absl::FDivDuration(Properties(request)->exposure_time, Properties(0)->exposure_time);
    EXPECT_NEAR(expected, request % 2 + 1, 0.01);
    EXPECT_NEAR(Signal(request) / Signal(0), expected, 0.05 * expected) << "request " << request;
    EXPECT_GT(Timestamp(request), Timestamp(request - 1));
  }
  EXPECT_NEAR(ToDoubleMilliseconds(Shutter(0)->frame_duration()), 33.3, 0.1) << "manual, without a frame time";

  const auto& sideband = RawImage(3).GetSideband();
  ASSERT_OK(Fence::WaitWithTimeout(sideband.start_of_exposure.get(), kTestTimeout));
  EXPECT_EQ(sideband.start_of_exposure->value(), *Shutter(3)->GetStartOfExposureTimestamp());
  EXPECT_EQ(RawImage(3).GetSize(), WaitForFrame(1).size);
  graph.StopAll();
  EXPECT_TRUE(IsIdle());
  EXPECT_THAT(warnings.text(), IsEmpty());
}

TEST_F(SensorNodeTest, ATestPatternLastsUntilARequestNamesAnother) {
  WatchFrames();
  Start();
  Send({.settings = TestPattern(1, std::vector(4, static_cast<int32_t>(564u << 22)))});
  Send({});
  Send({.settings = TestPattern(1, {0, 0})});
  Send({.settings = TestPattern(0)});
  EXPECT_THAT((std::array{Signal(0), Signal(1), Signal(2)}), ElementsAre(500, 500, 500));
  EXPECT_LT(Signal(3), 100);
}

TEST_F(SensorNodeTest, ItSendsBeforeItWaitsForTheFrontEnd) {
  Start();
  const auto has_sent = [&](int64_t count) { return node->raw_otf_set().port()->GetCounters().total_frames == count; };
  for (const auto& [mode, barrier] : {std::pair{PowerMode::kNormal, controller->sensor_start_barrier()},
                                      {PowerMode::kStandby, controller->sensor_stop_barrier()}}) {
    auto blocker = *barrier->AcquireBlocker(main_camera, "front end", kTestTimeout);
    auto run = std::async(std::launch::async, [&, mode] { Send({.mode = mode}); });
    ASSERT_TRUE(WaitUntilIdle() && barrier->IsWaiting(main_camera));
    EXPECT_TRUE(has_sent(mode == PowerMode::kNormal ? 1 : 2));
    blocker = nullptr;
    run.get();
  }
}

TEST_F(SensorNodeTest, TheFirstFrameAfterEachStandbyHasItsOwnSettings) {
  const LogCapture warnings(android::base::WARNING);
  WatchFrames();
  Start();
  double signal_per_ms = 0;
  for (int round = 1; round <= 5; ++round) {
    RestartFrontEnd();
    const int64_t first = next_frame;
    Send({.exposure = Exposure(5 * round)});
    EXPECT_EQ(Properties(first)->sensor_frame_count, 1);
    if (round == 1) signal_per_ms = Signal(first) / 5;
    EXPECT_NEAR(Signal(first) / signal_per_ms, 5 * round, 0.25 * round);
    Send({.mode = PowerMode::kStandby});
    Send({.mode = PowerMode::kUndefined});
    EXPECT_TRUE(IsIdle() && Shutter(first + 1) == nullptr && Shutter(first + 2) == nullptr);
  }
  Send({.exposure = std::nullopt});
  EXPECT_EQ(Properties(next_frame - 1), nullptr) << "those of an earlier stream name a frame that will not come";
  EXPECT_THAT(warnings.text(), IsEmpty());
}

TEST_F(SensorNodeTest, ARequestWithoutAnExposureGetsTheLastPropertiesAndNoShutter) {
  Start();
  Send({});
  Send({.exposure = std::nullopt});
  EXPECT_EQ(Properties(1), Properties(0));
  EXPECT_EQ(Shutter(1), nullptr);
  EXPECT_THAT(Fence::GetStatus(*RawImage(1).GetSideband().start_of_exposure),
              StatusIs(StatusCode::kUnavailable, "ShutterNotification is nullptr"));
}

// As when the request itself is lost: without settings there is nothing to switch the running sensor with.
TEST_F(SensorNodeTest, ACameraWithoutAnExposureDoesNotTakeTheSensorOverFromItsTwin) {
  MakeController({.with_virtual_camera = true});
  WatchFrames();
  SensorOpenRequirements of_twin = Requirements(main_camera);
  requirements = Requirements(virtual_camera);
  of_twin.is_sibling_camera_participating = requirements.is_sibling_camera_participating = true;
  const auto twin = *controller->OpenCameraContext(of_twin);
  Start();
  ASSERT_OK(twin->ProcessRequest({.transition_info = {.update_ref = 0}}, {.exposure_time = Milliseconds(1)}));
  ASSERT_OK(twin->UpdatePowerMode(PowerMode::kNormal, 0, {.update_ref = 0}));
  ASSERT_OK(twin->UpdatePowerMode(PowerMode::kStandby, 1, {.is_virtual_transition = true, .update_ref = 0}));
  Send({.exposure = std::nullopt,
        .transition = {.is_virtual_transition = true, .update_ref = 1, .previous_update_ref = 0}});
  EXPECT_EQ(Properties(0), nullptr);
  Send({.transition = {.update_ref = 1, .previous_update_ref = 0}});
  Timestamp(1);
  EXPECT_EQ(WaitForFrame(10).size.height, kVirtualHeight);
}

TEST_F(SensorNodeTest, WhatTheSensorRefusesCostsOneFrame) {
  const LogCapture log;
  const auto refuse = [&](int times) { machine().FailCommand(kSensor, QMIS_CMD_ID_TRANSACTION_SUBMIT, -EIO, times); };
  Start();
  refuse(1);
  Send({});  // its settings
  EXPECT_TRUE(Shutter(0) == nullptr && Properties(0) == nullptr && IsIdle());

  machine().FailCommand(kSensor, QMIS_CMD_ID_EVENT_CONTROL_SET, -EIO);
  Send({});  // its start
  EXPECT_FALSE(Fence::GetStatus(*Shutter(1)->GetFence()).ok());
  EXPECT_THAT(log.text(), HasSubstr("GORLAN of Rear did not start"));
  Send({});
  Timestamp(2);

  refuse(2);
  Send({.mode = PowerMode::kStandby});
  EXPECT_FALSE(IsIdle());
  Send({.mode = PowerMode::kUndefined});
  EXPECT_TRUE(IsIdle());

  Send({});
  refuse(1);
  graph.StopAll();
  EXPECT_FALSE(IsPowered(kSensor));
  RestartFrontEnd();
  for (const auto& sink : graph.GetNodes()) {
    if (const auto frames = std::dynamic_pointer_cast<SinkNode>(sink)) frames->frames.clear();
  }
  graph.StartAll();
  next_frame = 0;
  Send({});
  Timestamp(0);
}

TEST_F(SensorNodeTest, AFirstRequestThatIsDroppedHoldsUpNoOtherCamera) {
  const LogCapture log;
  Start();
  Send({.requested_frames = 0});
  const auto lead = *controller->OpenCameraContext(Requirements(second_camera));
  const MulticamState group = {
      .current_camera_id = second_camera.GetInternalId(), .enable_framesync = 1, .num_active_cameras = 2};
  EXPECT_OK(lead->ProcessRequest({.request_id = 0, .multicam_state = &group}, {.exposure_time = Milliseconds(1)}));
  EXPECT_THAT(log.text(), Not(HasSubstr("may not be in sync")));
}

TEST_F(SensorNodeTest, AFlushDropsUpToItsMarkAndEndsLongExposures) {
  Start();
  model().HoldFramesAfter(1);
  Send({});
  ASSERT_TRUE(model().StepTo(1));
  Send({.exposure = Exposure(800)});
  node->Flush({{domain, FlushMark{domain, /*frame_number=*/2, /*request_number=*/2}}});
  ASSERT_TRUE(model().StepTo(2));
  EXPECT_LT(model().ReadSettings()->exposure.seconds, 0.02);
  model().HoldFramesAfter(std::nullopt);
  Send({});
  Send({});
  EXPECT_EQ(Shutter(2), nullptr);
  EXPECT_GT(Timestamp(3), Timestamp(1));
}

TEST_F(SensorNodeTest, AFlushEndsALongExposureAlsoOfTheFirstFrame) {
  Start();
  model().HoldFramesAfter(0);
  Send({.exposure = Exposure(800)});
  node->Flush({{domain, FlushMark{domain}}});
  ASSERT_TRUE(model().StepTo(1));
  EXPECT_LT(model().ReadSettings()->exposure.seconds, 0.02);
}

TEST_F(SensorNodeTest, AFlushEndsALongPauseAfterAShortExposure) {
  Start();
  model().HoldFramesAfter(1);
  Send({});
  ASSERT_TRUE(model().StepTo(1));
  ExposureConfig exposure = Exposure(1);
  exposure.frame_time_ns = ToInt64Nanoseconds(Milliseconds(800));
  Send({.exposure = exposure});
  node->Flush({{domain, FlushMark{domain, /*frame_number=*/2, /*request_number=*/2}}});
  ASSERT_TRUE(model().StepTo(2));
  EXPECT_LT(model().ReadSettings()->frame_time, std::chrono::milliseconds(200));
}

TEST_F(SensorNodeTest, ARecycledGraphLetsItsSensorGoWhileItIsStopped) {
  Start({.acquire_context_at_start = true});
  Send({});
  graph.StopAll();
  EXPECT_FALSE(IsPowered(kSensor));
  node->Flush({});
  graph.StartAll();
  EXPECT_TRUE(IsPowered(kSensor));
  next_frame = 0;
  Send({});
  EXPECT_EQ(Properties(1)->sensor_frame_count, 1);
}

TEST_F(SensorNodeTest, TheOnlyRequestedFrameOfABatchLastsForAllOfIt) {
  Start({.frames_per_request = 4});
  Send({});
  Send({.requested_frames = 1});
  EXPECT_EQ(Shutter(3)->sensor_frame_count(), Shutter(0)->sensor_frame_count() + 3);
  EXPECT_EQ(Shutter(4)->frame_duration(), Shutter(0)->frame_duration() * 4);
  EXPECT_TRUE(Shutter(5) == nullptr && Shutter(7) == nullptr);
}

TEST_F(SensorNodeTest, WithoutBarriersTheFrontEndGetsFencesAndNamesTheFramesItself) {
  MakeController({.options = {.use_start_barrier = false, .use_stop_barrier = false}});
  requirements.setting_effective_frame_override_enabled = true;
  Start({.fe_sensor_sync_enabled = true, .sensor_stop_fence_enabled = true});
  const auto answer = [&](int64_t number, std::optional<int64_t> sensor_frame_count) {
    for (const InputProxy& input :
         {node->setting_effective_frame_override(), node->previous_setting_effective_frame_override()}) {
      source(input).SendPayload(number, number, SettingEffectiveFrameOverride{sensor_frame_count});
    }
    source(node->fe_sensor_sync_info()).SendPayload(number, number, FeSensorSyncInfo{true});
    graph.RunUntilIdle();
    ASSERT_TRUE(Sent<ReadySignal>(node->shutter_notification_updated(), number)->value);
    source(node->previous_shutter_notification_updated()).SendPayload(number, number, ReadySignal{true});
  };
  Send({});
  answer(0, std::nullopt);
  Send({});
  answer(1, 5);
  Send({});
  answer(2, std::nullopt);
  EXPECT_EQ(Shutter(1)->sensor_frame_count(), 5);
  EXPECT_EQ(Shutter(2)->sensor_frame_count(), 6);
  EXPECT_EQ(Sent<SensorStreamFence>(node->sensor_start_fence(), 1), nullptr);
  EXPECT_TRUE(WaitUntilIdle() && IsIdle());
  Sent<SensorStreamFence>(node->sensor_start_fence(), 0)->fence->Signal(OkStatus());
  EXPECT_GE(Timestamp(1) - Timestamp(0), ToInt64Nanoseconds(Shutter(0)->frame_duration() * 3));

  // The node waits in its run while this thread runs the sinks.
  Queue({.mode = PowerMode::kStandby});
  auto stop = std::async(std::launch::async, [&] { graph.RunOne(); });
  ASSERT_TRUE(WaitUntilIdle());
  graph.RunUntilIdle();
  EXPECT_FALSE(IsIdle());
  Sent<SensorStreamFence>(node->sensor_stop_fence(), 3)->fence->Signal(OkStatus());
  stop.get();
  EXPECT_TRUE(IsIdle());
}

TEST_F(SensorNodeTest, GainsAndCalibrationReachASensorThatWantsThem) {
  constexpr uint32_t kRedGain = 0x4000;
  constexpr uint32_t kQscTable = 0x4100;
  MakeController({.adjust = [](SensorModuleInfo&, SensorTables& tables) {
    for (auto& mode : tables.modes) mode.post_process = rezaz_api::kPostProcessWhiteBalance;
    tables.registers.white_balance = {
        .green = kRedGain + 2, .red = kRedGain, .blue = kRedGain + 4, .base_gain_factor = 256};
    tables.registers.qsc_registers = {.qsc_table = kQscTable, .qsc_enable = kQscTable - 1};
  }});
  calibration->qsc.data = {0x12, 0x34};
  Start({.has_white_balance_gains_input = true, .has_remosaic_white_balance_gains_input = true});
  EXPECT_FALSE(node->remosaic_white_balance_gains().enabled());
  Send({});
  source(node->white_balance_gains()).SendPayload(0, 0, WhiteBalanceConfig{.r = 2, .g_odd = 7, .b = 1.5});
  Send({});
  Timestamp(1);
  EXPECT_THAT(
      (std::array{SensorWord(kRedGain), SensorWord(kRedGain + 2), SensorWord(kRedGain + 4), SensorWord(kQscTable)}),
      ElementsAre(512, 256, 384, 0x1234));
}

TEST_F(SensorNodeTest, TellsTheGraphAboutItsMode) {
  calibration->white_balance = {{.gr_over_gb = 0.8}};
  Start({.dump_data_enabled = true, .minimum_pipeline_delay = 4, .metadata_output_enabled = true});
  Send({});
  const std::shared_ptr<SensorNodeView> view = SensorNode::GetView(node);
  const Size size = view->sensor_mode->output.image.size;
  EXPECT_EQ(view->pipeline_delay, 4);
  EXPECT_EQ(view->sensor_crop.width(), 1) << "a binned mode sees the whole width";
  EXPECT_EQ(RawImage(0).GetSideband().crop_region, view->sensor_crop);
  EXPECT_FLOAT_EQ(Properties(0)->green_split, 1.25);
  const auto metadata = Sent<SharedMetadataSource>(node->metadata(), 0)->GetMetadata();
  EXPECT_THAT(metadata->GetEntryData<int32_t>(rezaz_vendor_tags::kSensorModeRegion),
              ElementsAre(0, 0, size.width, size.height));
  const auto& records = Sent<NodeDumpData>(node->dump_data(), 0)->tuning_records;
  ASSERT_EQ(records.size(), 2u);
  EXPECT_EQ(dynamic_cast<const SensorConfigMetadata&>(*records[0].data).size, size);
}

TEST_F(SensorNodeTest, WithoutAGreenRatioTheSplitIsOne) {
  for (const auto& entries : {std::vector<WhiteBalanceCalibration>(), {{.gr_over_gb = 0}}}) {
    calibration->white_balance = entries;
    rezaz_api::SensorModeInfo mode = {.active_array_size = {64, 48}};
    SensorFrameDescriber describer({}, mode, {}, requirements, {});
    describer.ReadCalibration("sensor", *calibration);
    SensorProperties properties;
    describer.Complete({}, properties);
    EXPECT_EQ(properties.green_split, 1);
  }
}

TEST(SensorCropTest, IsWhatTheModeReadsOfItsArray) {
  const struct {
    Size image;
    Point origin;
    int32_t binning;
    NormalizedCrop crop;
  } kCases[] = {
      {{400, 200}, {0, 0}, 1, {0, 0, 1, 1}},
      {{200, 50}, {0, 50}, 2, {0, 0.25, 1, 0.5}},
      {{200, 100}, {100, 50}, 1, {0.25, 0.25, 0.5, 0.5}},
      {{600, 100}, {0, 0}, 1, {0, 0, 0.75, 0.25}},  // of the maximum resolution
  };
  for (const auto& test : kCases) {
    EXPECT_EQ(GetSensorCrop({.active_array_size = {400, 200},
                             .max_resolution_active_array_size = Size{800, 400},
                             .output = {.image = {test.image}},
                             .crop_offset = test.origin,
                             .binning_factor = {test.binning, test.binning}}),
              test.crop);
  }
}

TEST(XtcLensPositionTest, StaysWithinTheCalibratedRange) {
  struct Actuator : FocusConverter {
    StatusOr<RawFocusTarget> ConvertFocusRequest(const FocusRequest& request) override {
      if (request.position < 0) return OutOfRangeError("behind the lens");
      return RawFocusTarget{.code = static_cast<int32_t>(1000 * (1 - request.position))};
    }
  };
  struct Focus : SimulatedCalibrationDataController {
    StatusOr<AutoFocusCalibration> GetAutoFocusCalibration(const float*) const override {
      return AutoFocusCalibration{.infinity_select_dac = 200, .macro_select_dac = 800};
    }
  };
  const XtcLensPosition lens("sensor", {}, Focus(), std::make_shared<Actuator>(), /*verbose=*/false);
  for (const auto& [position, code] : {std::pair{0.f, 800}, {0.5f, 500}, {1.f, 200}}) {
    EXPECT_EQ(lens.Convert(ActuatorPosition(position), 0)->current, code);
  }
  EXPECT_FALSE(lens.Convert(ActuatorPosition(-1), 0).has_value());
}

}  // namespace
}  // namespace rezaz
