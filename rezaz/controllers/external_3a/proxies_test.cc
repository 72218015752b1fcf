// What the proxies add to the library, seen by algorithms that only take notes.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "rezaz/api/controllers/multicam_3a_controller.h"
#include "rezaz/api/controllers/tuning_controller.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/motion/motion_sensor_context.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/api/util/file.h"
#include "rezaz/controllers/external_3a/external_auto_scene_detection_controller_proxy.h"
#include "rezaz/controllers/external_3a/external_saliency_controller_proxy.h"
#include "rezaz/controllers/external_3a/library_controllers_test_util.h"
#include "rezaz/memory/heap_allocator.h"
#include "rezaz/memory/make_image.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/stats/test_support/stats_writer.h"
#include "rezaz_iq/z3_shared/isp_tuning_block.h"
#include "rezaz_iq/z3_shared/protos/hyper/noise_profile_param.pb.h"

namespace rezaz {
namespace {

using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::SizeIs;

// What the algorithms saw, and what they are to answer.
struct Script {
  Status creation;
  int instances = 0;
  int releases = 0;
  std::optional<ChannelNoiseProfile> noise_profile;
  AfSessionInfo af_session;
  std::shared_ptr<AfSessionInfo> af_release;
  StatusOr<std::vector<AutoFocusResult>> af_results = std::vector<AutoFocusResult>(1);
  StatusOr<std::vector<AsdResult>> asd_results;
};

class ScriptedAlgorithms final : public AeInterface, public AfInterface, public AsdInterface {
 public:
  explicit ScriptedAlgorithms(Script& script) : script_(script) { ++script_.instances; }

  Status ConfigureForSession(const AeRequirements&) override { return OkStatus(); }
  Status ConfigureForSession(const AsdConfigData&) override { return OkStatus(); }
  Status ConfigureForSession(const AfConfigData&, const AfSessionInfo& info) override {
    script_.af_session = info;
    return OkStatus();
  }
  StatusOr<std::vector<AeControllerResult>> Process(const AeControllerInput& input, ResultMetadata) override {
    script_.noise_profile = input.synchronized_input.at(0).input->noise_profile;
    return std::vector<AeControllerResult>(1);
  }
  StatusOr<std::vector<AutoFocusResult>> Process(AfInput&, ResultMetadata) override { return script_.af_results; }
  StatusOr<std::vector<AsdResult>> Process(const AsdControllerInput&, ResultMetadata) override {
    return script_.asd_results;
  }
  void ReleaseCamera(uint32_t) override { ++script_.releases; }
  std::shared_ptr<AfSessionInfo> ReleaseCamera(uint32_t, std::shared_ptr<AfSessionState>) override {
    return script_.af_release;
  }

  std::string GetName() const override { return "Scripted"; }
  StatusOr<std::vector<ZovaAeOutput>> ProcessMl(const AeMlInput&) override { return {}; }
  StatusOr<std::unique_ptr<AlgorithmTelemeter>> QueryAeInstance(uint32_t) override { return {}; }
  StatusOr<std::unique_ptr<AlgorithmTelemeter>> QueryAfInstance(uint32_t) override { return {}; }
  void Flush(uint32_t) override {}
  void CollectInstanceOutputs(ResultMetadata) override {}

 private:
  Script& script_;
};

class ScriptedCoordinator final : public CoordinatorInterface {
 public:
  StatusOr<std::unique_ptr<AeInterface>> CreateAeInstance(uint32_t) override { return Create(); }
  StatusOr<std::unique_ptr<AfInterface>> CreateAfInstance(uint32_t, bool) override { return Create(); }
  StatusOr<std::unique_ptr<AsdInterface>> CreateAsdInstance(uint32_t) override { return Create(); }

  StatusOr<std::unique_ptr<AwbInterface>> CreateAwbInstance(uint32_t) override { return {}; }
  AeCharacteristics GetAeCharacteristics(const ModuleSpec&) override { return {}; }
  AfCharacteristics GetAfCharacteristics(const ModuleSpec&) override { return {}; }
  AwbCharacteristics GetAwbCharacteristics(const ModuleSpec&) override { return {}; }
  StatsWindowParams GetAeParams(const ModuleSpec&, int32_t) override { return {}; }
  StatsWindowParams GetAfParams(const ModuleSpec&, int32_t) override { return {}; }
  StatsWindowParams GetAwbParams(const ModuleSpec&, int32_t) override { return {}; }
  MulticamVotes GetAeAuxiliaryConfig(uint32_t) override { return {}; }
  bool AsdCapabilityQuery() override { return false; }
  void NotifyCaptureSessionOpen(ModuleSpec, uint64_t) override {}
  void NotifyCaptureSessionClose(ModuleSpec) override {}
  void NotifyAfSessionOpen(ModuleSpec) override {}
  void NotifyAfSessionClose(ModuleSpec) override {}
  Status AwbAuxiliaryOperation(const std::map<ModuleSpec, std::vector<WhiteBalanceCalibration>>&) override {
    return {};
  }

  Script script;

 private:
  StatusOr<std::unique_ptr<ScriptedAlgorithms>> Create() {
    RETURN_IF_ERROR(script.creation);
    return std::make_unique<ScriptedAlgorithms>(script);
  }
};

// Answers every point with the same bundle.
class FixedTuning final : public TuningController {
 public:
  StatusOr<std::shared_ptr<TuningBundle>> CreateTuningBundleAndInterpolate(std::shared_ptr<const TuningPoint>,
                                                                           Span<const std::string_view>) override {
    return bundle;
  }

  std::string GetName() const override { return "FixedTuning"; }
  std::shared_ptr<TuningPoint> CreateTuningPoint(const UseCase&, const TuningSensorState&, const TuningCoordinates&,
                                                 const TuningStreamInfo&, uint64_t) override {
    return nullptr;
  }
  StatusOr<bool> IsBlockEnabled(const TuningPoint&, std::string_view) override { return {}; }
  StatusOr<bool> NeedsTuningUpdate(const TuningPoint&, const TuningPoint&) override { return {}; }
  StatusOr<zeruzeve::SensorMode> GetTuningSensorMode(const TuningPoint&) override { return {}; }
  Status EnqueueTuningPoint(std::shared_ptr<TuningPoint>) override { return {}; }
  Status FillResponseMetadata(const TuningPoint&, CameraMetadata*) override { return {}; }
  TuningPointOpaqueMetadata CreateTuningPointOpaqueMetadata(std::shared_ptr<const TuningPoint>) override { return {}; }
  void FillTuningPointDebugMetadata(const TuningPoint&, zeruzeve::TuningPoint*) override {}
  std::shared_ptr<const zeruzeve::TuningUsecase> GetSelectedTuningUsecase(const TuningPoint*) override { return {}; }
  void StartSignallingThread() override {}
  void StopSignallingThread() override {}

  StatusOr<std::shared_ptr<TuningBundle>> bundle;
};

class AnyTuningPoint final : public TuningPoint {
 public:
  float GetZavavRatio() const override { return 1; }
  const TuningCoordinates& GetCoordinates() const override { return coordinates_; }
  TuningCoordinates& GetCoordinates() override { return coordinates_; }
  std::shared_ptr<const zeruzeve::TuningUsecase> GetTuningUsecase() const override { return {}; }
  rezaz_api::ColorSpace GetColorSpace() const override { return {}; }
  rezaz_api::DynamicRangeProfile GetDynamicRangeProfile() const override { return {}; }
  std::unique_ptr<TuningPoint> Clone() const override { return {}; }
  std::unique_ptr<TuningPoint> CloneForReprocessing() const override { return {}; }
  std::unique_ptr<TuningPoint> CloneAsStandardDynamicRange() const override { return {}; }
  std::unique_ptr<TuningPoint> CloneWithStreamMode(rezaz_api::StreamMode) const override { return {}; }

 private:
  TuningCoordinates coordinates_;
};

// One sample at the start of any interval that begins after 0; its newest sample is stamped -1.
class FakeGyro final : public GyroContext {
 public:
  std::shared_ptr<GyroSamplePacket> GetSamplePacket(int64_t start_ns, int64_t) override {
    return start_ns > 0 ? SampleAt(start_ns) : std::make_shared<GyroSamplePacket>();
  }
  std::shared_ptr<GyroSamplePacket> GetLastSamplePacket(size_t) override { return SampleAt(-1); }
  std::shared_ptr<GyroQueryResult> QuerySamplePacket(int64_t, int64_t) override { return nullptr; }
  void SetAsyncQueryTimeout(std::optional<Duration>) override {}
  StatusOr<Duration> GetSamplingPeriod() override { return {}; }

 private:
  static std::shared_ptr<GyroSamplePacket> SampleAt(int64_t time) {
    return std::make_shared<GyroSamplePacket>(std::vector<BufferedMotionSample>{{.timestamp_ns = time}});
  }
};

class MockMulticam : public Multicam3aController {
 public:
  std::string GetName() const override { return "MockMulticam"; }
  MulticamVotes GetMulticamVotes(uint32_t) override { return {}; }
  std::unique_ptr<AfSyncData> GetAfSyncData(const AfInput&, uint32_t) override { return nullptr; }
  MOCK_METHOD(void, RegisterCamera, (uint32_t), (override));
  MOCK_METHOD(void, RemoveCamera, (uint32_t), (override));
  MOCK_METHOD(void, ReportAfResult, (const AfSyncOutput*), (override));
};

class ProxiesTest : public ::testing::Test {
 protected:
  ProxiesTest() {
    kChipRevision = ChipRevision::kRuzProA0;
    mode_.active_array_size = mode_.output.image.size = {64, 48};
  }

  ControllerRequirements Camera(uint32_t id) const { return {CameraId(&characteristics_, id, id)}; }

  // Each frame was exposed at 100 times its number.
  static AfInput FocusInput(std::initializer_list<int64_t> frame_numbers) {
    AfInput input;
    for (const int64_t number : frame_numbers) {
      input.synchronized_input.push_back(
          {std::make_shared<AfSynchronizedInput>(AfSynchronizedInput{.soe_timestamp = 100 * number}), number});
    }
    return input;
  }

  const std::shared_ptr<ScriptedCoordinator> coordinator_ = std::make_shared<ScriptedCoordinator>();
  Script& script_ = coordinator_->script;
  const std::shared_ptr<Z3aParserController> parsers_ = std::make_shared<RuzProZ3aParserController>();
  const NodePerformanceAnalyzer performance_{nullptr, {}};
  CameraCharacteristics characteristics_;
  rezaz_api::SensorModeInfo mode_;
  CameraMetadataImplementation result_;
  CameraMetadata* const metadata_[1] = {&result_};
};

TEST_F(ProxiesTest, AFailedInstanceIsMadeAtFirstUseAndThenShared) {
  const LogCapture log;
  script_.creation = UnavailableError("not yet");
  ExternalAutoExposureControllerProxy proxy(coordinator_, parsers_, {0});
  EXPECT_THAT(log.text(), HasSubstr("Failed to create new AE interface: UNAVAILABLE: not yet"));
  EXPECT_EQ(proxy.ConfigureForSession(Camera(0), {}).status(), script_.creation);

  script_.creation = OkStatus();
  ASSERT_OK_AND_ASSIGN(auto first, proxy.ConfigureForSession(Camera(0), {}));
  ASSERT_OK_AND_ASSIGN(auto second, proxy.ConfigureForSession(Camera(0), {}));
  first.reset();
  EXPECT_EQ(script_.instances, 1);
  EXPECT_EQ(script_.releases, 1);
}

TEST_F(ProxiesTest, SessionsAndFramesOfAnotherCameraAreRefused) {
  const auto refused = [](const char* text) { return StatusIs(StatusCode::kInvalidArgument, HasSubstr(text)); };
  LibraryControllers library;
  EXPECT_THAT(library.af.ConfigureForSession({}, {}),
              refused("ExternalAutoFocusControllerProxy [3A Coordinator]: Invalid requirements: missing CameraId"));
  EXPECT_THAT(library.ae.QueryAeInstance({}), refused("missing CameraId"));
  EXPECT_THAT(library.ae.ConfigureForSession(Camera(2), {.camera_id = 1}), refused("does not match context"));
  EXPECT_THAT(library.awb.ConfigureForSession(Camera(0), {}), refused("sensor mode"));

  ASSERT_OK_AND_ASSIGN(auto ae, library.ae.ConfigureForSession(Camera(2), {.camera_id = 2, .sensor_mode = &mode_}));
  ASSERT_OK_AND_ASSIGN(auto awb, library.awb.ConfigureForSession(Camera(2), {.camera_id = 2, .sensor_mode = &mode_}));
  ASSERT_OK_AND_ASSIGN(auto af, library.af.ConfigureForSession(Camera(2), {.sensor_mode = &mode_}));
  AfInput focus_input = FocusInput({1});
  EXPECT_THAT(ae->Process({}, metadata_, performance_), refused("Unable to complete Process"));
  EXPECT_THAT(ae->ProcessMl({}, performance_), refused("Unable to complete Process"));
  EXPECT_THAT(awb->Process({}, metadata_, performance_), refused("Unable to complete Process"));
  EXPECT_THAT(af->Process(focus_input, metadata_, nullptr, nullptr), refused("Unable to complete Process"));
  EXPECT_TRUE(result_.IsEmpty());

  // The right camera is served even when every input is missing.
  focus_input.camera_id = 2;
  focus_input.synchronized_input[0].input = nullptr;
  EXPECT_OK(ae->Process({{.camera_id = 2}}, metadata_, performance_));
  EXPECT_OK(awb->Process({{.camera_id = 2}}, metadata_, performance_));
  EXPECT_OK(af->Process(focus_input, metadata_, nullptr, nullptr));
}

TEST_F(ProxiesTest, ExposureGetsTheNoiseProfileInACopyWheneverTuningHasOne) {
  const auto tuning = std::make_shared<FixedTuning>();
  ExternalAutoExposureControllerProxy proxy(coordinator_, parsers_, {0});
  proxy.SetTuningController(tuning);
  ASSERT_OK_AND_ASSIGN(auto context, proxy.ConfigureForSession(Camera(0), {}));
  AeControllerInput input;
  AeSynchronizedInput& frame = *input.synchronized_input.emplace_back(std::make_shared<AeSynchronizedInput>()).input;
  frame.sensor_properties = std::make_shared<rezaz_api::SensorPerFrameProperties>();
  frame.sensor_properties->analog_gain = 2;
  input.tuning_point_set = MakeExposureSet<TuningPoint>(std::make_shared<AnyTuningPoint>());
  const auto has_profile = [&] {
    EXPECT_OK(context->Process(input, metadata_, performance_));
    return script_.noise_profile.has_value();
  };

  EXPECT_FALSE(has_profile());
  tuning->bundle = nullptr;
  EXPECT_FALSE(has_profile());
  tuning->bundle = std::make_shared<TuningBundle>();
  EXPECT_FALSE(has_profile());
  const auto block = std::make_shared<IspTuningBlock<zeruzeve::NoiseProfileTuning>>();
  (*tuning->bundle)->AddBlock(block);
  EXPECT_FALSE(has_profile());

  block->message().set_enable(true);
  block->message().mutable_static_param();
  zeruzeve::NoiseModel& model = *block->message().mutable_dynamic_param()->mutable_noise_model();
  for (auto* list : {model.mutable_gradient_slope(), model.mutable_offset_slope(), model.mutable_gradient_intercept(),
                     model.mutable_offset_intercept()}) {
    list->Resize(4, 1);
  }
  ASSERT_TRUE(has_profile());
  EXPECT_THAT(script_.noise_profile->scale, Each(3));
  EXPECT_THAT(script_.noise_profile->offset, Each(5));
  EXPECT_FALSE(frame.noise_profile);
}

TEST_F(ProxiesTest, FlashCalibrationComesFromTheTextOnlyWhenTheMessageIsUnreadable) {
  const std::string folder = DevicePath("/mnt/vendor/persist/camera");
  EXPECT_THAT(LibraryControllers().awb.GetFlashCalibration(), IsEmpty());
  ASSERT_OK(RecursivelyCreateDir(folder));
  ASSERT_OK(WriteFileAtomically(folder + "/LED_AWB_Cal.cal", "rear wide rg 1\nrear wide bg 1\n"));
  for (const auto& [message, modules] : {std::pair("\xff", 1), {"", 0}}) {
    ASSERT_OK(WriteFileAtomically(folder + "/LED_AWB_Cal.binary_pb", message));
    EXPECT_THAT(LibraryControllers().awb.GetFlashCalibration(), SizeIs(modules));
  }
  std::filesystem::remove_all(folder);
}

TEST_F(ProxiesTest, FocusRunsEarlyOnlyWithEnabledStatisticsInTheNewestBatch) {
  using enum AfProcessingMode;
  const struct {
    uint32_t enabled;
    size_t measured_frame;
    bool has_windows;
    AfProcessingMode expected;
  } kCases[] = {
      {kAfStatsCdaf, 1, true, kEarly},        {kAfStatsCdaf, 0, true, kBookkeeping},
      {kAfStatsCdaf, 2, false, kBookkeeping}, {kAfStatsHwPdaf | kAfStatsSwPdaf, 2, true, kBookkeeping},
      {kAfStatsSparsePdaf, 0, false, kEarly}, {0, 2, true, kBookkeeping},
  };
  ExternalAutoFocusControllerProxy proxy(coordinator_, parsers_, nullptr, {0});
  ASSERT_OK_AND_ASSIGN(auto context, proxy.ConfigureForSession(Camera(0), {.batch_size = 2, .sensor_mode = &mode_}));
  const auto contrast = MakeExposureSet<rezaz_api::CdafCommonStatistics>(MeasureContrast(
      BayerImage::Uniform({64, 48}, {}), {.grid_width = 1, .grid_height = 1, .cell_width = 8, .cell_height = 8}));
  for (const auto& [enabled, measured_frame, has_windows, expected] : kCases) {
    AfInput input = FocusInput({1, 2, 3});
    input.stats_sources = enabled;
    input.synchronized_input[measured_frame].input->cdaf_roi_stats = contrast;
    input.synchronized_input[measured_frame].input->cdaf_window_stats = has_windows ? contrast : nullptr;
    EXPECT_OK(context->Process(input, metadata_, nullptr, nullptr));
    EXPECT_EQ(input.processing_mode, expected) << enabled << " " << measured_frame;
    EXPECT_NE(input.parsed_af, nullptr);
  }
}

TEST_F(ProxiesTest, FocusFailsWithoutResultsExceptInStandby) {
  ExternalAutoFocusControllerProxy proxy(coordinator_, parsers_, nullptr, {0});
  ASSERT_OK_AND_ASSIGN(auto context, proxy.ConfigureForSession(Camera(0), {.sensor_mode = &mode_}));
  const auto run = [&](uint32_t enabled, AfProcessingMode mode = AfProcessingMode::kEarly) {
    AfInput input = FocusInput({1});
    input.stats_sources = enabled;
    input.processing_mode = mode;
    return context->Process(input, metadata_, nullptr, nullptr);
  };
  script_.af_results = std::vector<AutoFocusResult>();
  EXPECT_THAT(run(kAfStatsSparsePdaf), StatusIs(StatusCode::kInternal, "ScriptedEarly Process returned no results"));
  EXPECT_THAT(run(0), StatusIs(StatusCode::kInternal, "Scripted AF algo returned no results"));
  script_.af_results = AbortedError("stuck");
  EXPECT_THAT(run(kAfStatsSparsePdaf), StatusIs(StatusCode::kAborted, "stuck"));
  EXPECT_THAT(run(0), StatusIs(StatusCode::kAborted, HasSubstr("AF algorithm error")));
  EXPECT_THAT(run(0, AfProcessingMode::kStandby), IsOkAndHolds(IsEmpty()));
}

TEST_F(ProxiesTest, FocusSeesTheMotionOfEachBatchForTwentyFrames) {
  ExternalAutoFocusControllerProxy proxy(coordinator_, parsers_, nullptr, {0});
  ASSERT_OK_AND_ASSIGN(auto context, proxy.ConfigureForSession(Camera(0), {.batch_size = 2, .sensor_mode = &mode_}));
  FakeGyro gyro;
  const auto sample_times = [&](std::initializer_list<int64_t> frame_numbers) {
    AfInput input = FocusInput(frame_numbers);
    EXPECT_OK(context->Process(input, metadata_, &gyro, /*gravity=*/nullptr));
    std::vector<std::optional<int64_t>> times;
    for (const EarlyMotionRef& ref : input.early_gyro)
      times.push_back(ref.samples != nullptr ? std::optional(ref.samples->at(0).timestamp_ns) : std::nullopt);
    return times;
  };
  EXPECT_THAT(sample_times({0, 1}), ElementsAre(-1));
  EXPECT_THAT(sample_times({0, 1, 2, 3, 4, 5}), ElementsAre(-1, std::nullopt, 400));
  for (int64_t frame = 6; frame <= 40; frame += 2) sample_times({frame, frame + 1});
  EXPECT_THAT(sample_times({0, 1, 4, 5, 42, 43}), ElementsAre(std::nullopt, 400, 4200));
  EXPECT_THAT(sample_times({21, 22}), ElementsAre(std::nullopt));
}

TEST_F(ProxiesTest, FocusCarriesStateToAllCamerasAndTheLensPositionToItsOwn) {
  const auto multicam = std::make_shared<::testing::StrictMock<MockMulticam>>();
  ExternalAutoFocusControllerProxy proxy(coordinator_, parsers_, multicam, {});
  const auto state = std::make_shared<AfSessionState>();
  const auto sync = std::make_shared<AfSyncOutput>();
  script_.af_results = std::vector<AutoFocusResult>{{}, {.session_state = state, .sync_output = sync}};
  const auto run_session = [&](uint32_t camera, std::optional<AfSessionInfo> at_release) {
    const ::testing::InSequence sequence;
    EXPECT_CALL(*multicam, RegisterCamera(camera));
    EXPECT_CALL(*multicam, ReportAfResult(sync.get()));
    EXPECT_CALL(*multicam, RemoveCamera(camera));
    script_.af_release = at_release ? std::make_shared<AfSessionInfo>(*at_release) : nullptr;
    AfInput input = FocusInput({1});
    input.camera_id = camera;
    EXPECT_OK((*proxy.ConfigureForSession(Camera(camera), {.sensor_mode = &mode_}))->Process(input, metadata_, {}, {}));
    return std::pair(script_.af_session.session_state == state, script_.af_session.lens_position.value_or(-1));
  };
  EXPECT_EQ(run_session(0, AfSessionInfo{.lens_position = 0.25}), std::pair(false, -1.0F));
  EXPECT_EQ(run_session(1, std::nullopt), std::pair(false, -1.0F));
  EXPECT_EQ(run_session(0, AfSessionInfo()), std::pair(true, 0.25F));
  EXPECT_EQ(run_session(0, std::nullopt), std::pair(false, 0.25F));
}

TEST_F(ProxiesTest, SceneDetectionParsesAsOftenAsTheLastGoodResultAsked) {
  ExternalAutoSceneDetectionControllerProxy proxy(coordinator_, parsers_, {0}, false);
  ASSERT_OK_AND_ASSIGN(auto context, proxy.ConfigureForSession(Camera(0), {.sensor_mode = &mode_}));
  const auto frame = std::make_shared<AsdFrameInputs>();
  frame->primary_stats = MeasureExposure(BayerImage::Uniform({64, 48}, {}), {}, GridOver({64, 48}, {4, 4}));
  frame->stats = MakeExposureSet<rezaz_api::ExposureStatistics>(frame->primary_stats);
  const auto parses = [&](int64_t frame_number) {
    AsdControllerInput input = {{.frame_number = frame_number}, {{frame, frame_number, frame_number}}};
    EXPECT_OK(context->ParseInputs(input));
    return input.parsed_statistics->statistics->skip_parse_reason.at(0) == 0;
  };
  EXPECT_TRUE(parses(7));

  script_.asd_results = std::vector<AsdResult>{{.flags = 1, .scene_value = 2}, {.scene_value = 3}};
  EXPECT_EQ(context->Process({}, metadata_, performance_)->flags, 1);
  script_.asd_results = AbortedError("");
  EXPECT_THAT(context->Process({}, metadata_, performance_), StatusIs(StatusCode::kAborted));
  EXPECT_FALSE(parses(8));
  EXPECT_TRUE(parses(9));
}

TEST_F(ProxiesTest, SaliencyIsPendingUntilCompletedAndADropStands) {
  HeapAllocator allocator("saliency");
  ExternalSaliencyControllerProxy proxy(z3a_coordinator::CreateExternal3aAlgorithms({}, {}).saliency, false);
  EXPECT_THAT(proxy.CompleteSaliencyData({}, nullptr), StatusIs(StatusCode::kInvalidArgument));
  const rezaz_api::SensorModeInfo mode;
  EXPECT_OK(proxy.ConfigureForSession({.sensor_mode = &mode}));
  constexpr Size kSize = {64, 48};
  SaliencyControllerInput input;
  input.synchronized_input.push_back({std::make_shared<SaliencySynchronizedInput>()});
  ASSERT_OK_AND_ASSIGN(
      input.synchronized_input[0].input->image,
      MakeYuv420Image(kSize, {},
                      std::make_shared<HeapBuffer<uint8_t>>(Buffer::Sigil(), kSize.area() * 3 / 2,
                                                            BufferCompression::kNone, GetDoneFenceFactory())));
  for (const Status& outcome : {OkStatus(), CancelledError("dropped")}) {
    ASSERT_OK_AND_ASSIGN(const auto data, proxy.GetAsyncOutputFrame(input, allocator, kSize));
    EXPECT_EQ(data->heat_map_size(), kSize);
    EXPECT_FALSE(data->IsSignaled());
    if (!outcome.ok()) data->Signal(outcome);
    EXPECT_OK(proxy.CompleteSaliencyData(input, data));
    EXPECT_EQ(Fence::GetStatus(*data), outcome);
  }
}

}  // namespace
}  // namespace rezaz
