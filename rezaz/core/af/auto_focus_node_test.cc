#include "rezaz/core/af/auto_focus_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/controllers/auto_focus_controller.h"
#include "rezaz/controllers/tof/tof_controller.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"

namespace rezaz {
namespace {

using Results = StatusOr<std::vector<AutoFocusResult>>;
using testing::ElementsAre;
using testing::Pair;

// Answers what the test says, and remembers what it was told.
struct ScriptedFocus : AutoFocusController {
  struct Context : AutoFocusContext {
    Context(ScriptedFocus& owner, const ControllerRequirements& requirements, const AfConfigData& config)
        : focus(owner), requirements(requirements), config(config) {}
    Results Process(AfInput& input, ResultMetadata, GyroContext*, GravityContext*) override {
      focus.input = std::move(input);
      focus.timed_group = requirements.performance->key().group_name;
      focus.multicam_calibration = *config.multicam_calibration;  // which must still be there
      return focus.answer;
    }
    void GetFrameDuration(const AfInput&, ResultMetadata, int32_t, Duration*) override {}
    void CollectInstanceOutputs(ResultMetadata) override {}
    Status Flush() override { return OkStatus(); }

    ScriptedFocus& focus;
    const ControllerRequirements requirements;
    const AfConfigData config;
  };

  std::string GetName() const override { return "ScriptedFocus"; }
  AfCharacteristics GetDefaultStatsConfig(const ModuleSpec&) override { return {}; }
  StatsWindowParams GetAfParams(const ModuleSpec&, int32_t) override { return {false, 1}; }
  StatusOr<std::unique_ptr<AutoFocusContext>> ConfigureForSession(const ControllerRequirements& requirements,
                                                                  const AfConfigData& config) override {
    return std::make_unique<Context>(*this, requirements, config);
  }
  std::unique_ptr<CdafStatsConfigV1> GetDefaultCdafStatsConfig() override { return nullptr; }
  std::unique_ptr<rezaz_api::PdafStatsConfig> GetDefaultPdafConfig(Size) override {
    return std::make_unique<rezaz_api::PdafStatsConfig>();
  }
  std::unique_ptr<rezaz_api::PdafStatsConfig> GetDefaultPdafWindowConfig() override { return nullptr; }
  int32_t GetMaxMotionSensorWindowSize() const override { return 20; }
  bool AfCapabilityQuery() const override { return true; }
  void NotifyCaptureSessionOpen(const CameraId&, uint64_t) override {}
  void NotifyCaptureSessionClose(const CameraId&) override {}

  Results answer = std::vector<AutoFocusResult>(1);
  AfInput input;  // the last; its plain pointers are stale
  std::string timed_group;
  AecSyncCalibration multicam_calibration;
};

struct RecordingTof : TofController {
  struct Context : TofContext {
    std::shared_ptr<RangingResults> GetRangingResults() override { return std::make_shared<RangingResults>(); }
    Status SetTofConfig(const LdafParams&) override { return OkStatus(); }
  };

  std::string GetName() const override { return "RecordingTof"; }
  Status PowerUp() override { return OkStatus(); }
  Status Initialize() override { return OkStatus(); }
  StatusOr<std::shared_ptr<TofContext>> AcquireContext(TofContextOptions) override {
    return std::make_shared<Context>();
  }
  Status Uninitialize() override { return OkStatus(); }
  Status PowerDown() override { return OkStatus(); }
  TofSensorKind GetRangingCapability() const override { return TofSensorKind::kConfigurableZones; }
  bool IsPowerThrottleApplicable() const override { return true; }
  Status SetRangingMode(TofRangingMode mode) override {
    calls += mode == TofRangingMode::kPaused ? "paused " : "running ";
    return OkStatus();
  }
  Status SetRangingRateLimit(std::optional<int32_t> per_second) override {
    calls += per_second ? std::to_string(*per_second) + " " : "unlimited ";
    return OkStatus();
  }

  std::string calls;
};

class AutoFocusNodeTest : public testing::Test {
 protected:
  AutoFocusNodeTest() {
    device_.AddController<AutoFocusController>(focus_);
    device_.AddController<TofController>(tof_);
  }
  std::shared_ptr<AutoFocusNode> Make(const AutoFocusInputSpec& spec) {
    auto node = *AutoFocusNode::Make("af", device_, spec, device_.camera);
    node->sensor_mode().Set(device_.mode);
    return node;
  }

  ThreeADevice device_;
  const std::shared_ptr<ScriptedFocus> focus_ = std::make_shared<ScriptedFocus>();
  const std::shared_ptr<RecordingTof> tof_ = std::make_shared<RecordingTof>();
};

template <typename T>
std::shared_ptr<FencedPayload<T>> MakeDone(const Status& status = OkStatus()) {
  auto done = std::make_shared<FencedPayload<T>>();
  done->payload = std::make_shared<T>();
  done->fence.Signal(status);
  return done;
}

AfRequest RequestIn(PowerMode mode) {
  AfRequest request;
  request.power_mode = mode;
  return request;
}

TEST_F(AutoFocusNodeTest, AnswersEveryFrame) {
  for (const int32_t batch_size : {1, 4}) {
    const auto node = Make({.sensor_pipeline_delay = 2,
                            .batch_size = batch_size,
                            .enable_hw_pdaf = true,
                            .enable_sw_pdaf = true,
                            .enable_aligned_detection_and_segmentation = true,
                            .enable_saliency = true,
                            .enable_swfv = true,
                            .enable_af_roi_tracking = true,
                            .enable_zir_roi_tracking = true,
                            .enable_final_metadata = true,
                            .telemetry_enabled = true,
                            .dodud_pdaf_select_enabled = true,
                            .vavuzad_pdaf_select_enabled = true,
                            .multicam_enabled = true,
                            .enable_gyro_sample_recording = true,
                            .crop_raw_enabled = batch_size == 1});
    ExpectAnswersEveryFrame(node, {Feed(node->request(), [](int64_t) { return AfRequest(); }),
                                   Feed(node->request_for_mode_updating(), [](int64_t) { return AfRequest(); }),
                                   Feed(node->throttle_control(), [](int64_t) { return ThrottleControl(); }),
                                   Feed(node->sensor_properties(), [](int64_t) { return MakeSensorProperties(); }),
                                   Feed(node->shutter_notification(), [](int64_t) { return MakeShutter(1e9); })});
  }
}

TEST_F(AutoFocusNodeTest, TheEngineKeepsPhaseDetectionSettingsUnlessItIsThrottledOrFocusFails) {
  const auto node = Make({.enable_sw_pdaf = true});
  FedNode fed(node);
  AutoFocusResult measured;
  measured.cdaf_settings = std::make_shared<CdafStatsConfigV1>();
  AutoFocusResult both = measured;
  both.hw_pdaf_settings = std::make_shared<rezaz_api::PdafStatsConfig>();
  both.sw_pdaf_settings = std::make_shared<rezaz_api::SwPdafSettings>();

  fed.Advance();  // a request that was dropped
  focus_->answer = std::vector{both};
  fed.Put(node->request(), AfRequest()).Advance();
  EXPECT_EQ(focus_->timed_group, "algorithm_group");
  focus_->answer = std::vector{measured};
  fed.Put(node->request(), AfRequest()).Advance();
  EXPECT_EQ(fed.Last<rezaz_api::PdafStatsConfig>(node->hw_pdaf_settings_always_valid()), both.hw_pdaf_settings.get());
  fed.Put(node->request(), RequestIn(PowerMode::kStandby)).Advance();
  EXPECT_EQ(focus_->input.processing_mode, AfProcessingMode::kStandby);
  focus_->answer = std::vector{both};
  device_.throttle[ThrottleFeature::kPhaseDetection] = ThrottleDecision::Bypass();
  device_.throttle[ThrottleFeature::kRoiTracker] = ThrottleDecision::Bypass();
  fed.Put(node->request(), AfRequest()).Advance();
  EXPECT_EQ(focus_->input.throttled_features, 5u);
  device_.throttle.clear();
  focus_->answer = InternalError("lost its mind");
  fed.Put(node->request(), AfRequest()).Advance();

  EXPECT_EQ(fed.Pattern(node->hw_pdaf_settings()), "-x----");
  EXPECT_EQ(fed.Pattern(node->sw_pdaf_settings()), "-x----");
  EXPECT_EQ(fed.Pattern(node->hw_pdaf_settings_always_valid()), "xxxx--");
  EXPECT_EQ(fed.Pattern(node->cdaf_settings()), "-xx-x-");
  EXPECT_EQ(fed.Pattern(node->af_data()), "-xx-x-");
}

TEST_F(AutoFocusNodeTest, EachFrameOfABatchHasItsResultButTheLensMovesOnce) {
  const auto node = Make({.batch_size = 2});
  FedNode fed(node);
  std::vector<AutoFocusResult> results(2);
  results[0].lens_position = 0.25F;
  results[1].lens_position = 0.75F;
  results[1].target_position = 0.5F;
  focus_->answer = results;
  fed.Put(node->request(), AfRequest()).Advance(2);
  EXPECT_EQ(fed.Last<ActuatorPosition>(node->lens_position())->value, 0.25F);
  EXPECT_EQ(fed.Pattern(node->target_position()), "-x");
  results.erase(results.begin());
  focus_->answer = results;
  fed.Put(node->request(), AfRequest()).Advance(2);
  EXPECT_EQ(fed.Pattern(node->target_position()), "-xxx");
}

TEST_F(AutoFocusNodeTest, FocusGetsWhatWasMeasuredAndNothingThatFailed) {
  const auto node = Make({.enable_hw_pdaf = true,
                          .enable_sw_pdaf = true,
                          .enable_af_roi_tracking = true,
                          .enable_zir_roi_tracking = true});
  FedNode fed(node);
  const auto phase = MakeDone<rezaz_api::PdafStatsResults>();
  const auto failed_phase = MakeDone<rezaz_api::PdafStatsResults>(InternalError("no image"));
  const auto touched = MakeDone<RoiTrackingOutputs>();
  const auto chosen_by_focus = MakeDone<RoiTrackingOutputs>();
  const auto run = [&](bool focus_tracks) {
    for (int frame = 0; frame < 4; ++frame) {  // more than any input lags behind
      fed.Put(node->request(), AfRequest())
          .Put(node->hw_pdaf_stats(), phase)
          .Put(node->sw_pdaf_stats(), failed_phase)
          .Put(node->zir_roi_tracking_data(), touched);
      if (focus_tracks) fed.Put(node->af_roi_tracking_data(), chosen_by_focus);
      fed.Advance();
    }
    return *focus_->input.synchronized_input.back().input;
  };
  const AfSynchronizedInput measured = run(/*focus_tracks=*/false);
  EXPECT_EQ(measured.hw_pdaf_stats, phase->payload);
  EXPECT_EQ(measured.sw_pdaf_stats, nullptr);
  EXPECT_EQ(measured.roi_tracking_data, touched->payload);
  EXPECT_EQ(run(/*focus_tracks=*/true).roi_tracking_data, chosen_by_focus->payload);
}

TEST_F(AutoFocusNodeTest, RangingFollowsTheThrottle) {
  const auto node = Make({});
  FedNode fed(node);
  const struct {
    PowerMode mode;
    ThrottleDecision decision;
    const char* calls;
  } kCases[] = {{PowerMode::kLowPowerLight, ThrottleDecision::FrameRateLimit(15.9F), "running 15 "},
                {PowerMode::kLowPowerLight, ThrottleDecision::BypassSlc(), ""},
                {PowerMode::kLowPowerUltra, ThrottleDecision::Bypass(), "paused "},
                {PowerMode::kUndefined, ThrottleDecision::NoThrottle(), ""},
                {PowerMode::kNormal, ThrottleDecision::NoThrottle(), "running unlimited "}};
  for (const auto& [mode, decision, calls] : kCases) {
    SCOPED_TRACE(testing::Message() << decision);
    tof_->calls.clear();
    device_.throttle[ThrottleFeature::kLdaf] = decision;
    fed.Put(node->request_for_mode_updating(), RequestIn(mode)).Advance();
    EXPECT_EQ(tof_->calls, calls);
  }
}

TEST_F(AutoFocusNodeTest, RecordsTheMotionOfEachMomentOnceAndBeginsAnewAfterAStandby) {
  const auto node = Make({.enable_gyro_sample_recording = true});
  FedNode fed(node);
  for (int frame = 0; frame < 6; ++frame) {
    fed.Put(node->sensor_properties(), MakeSensorProperties(Nanoseconds(100)))
        .Put(node->shutter_notification(), MakeShutter(1000 * (frame + 1), Nanoseconds(100)))
        .Put(node->request(), RequestIn(frame == 3 ? PowerMode::kStandby : PowerMode::kNormal))
        .Advance();
  }
  EXPECT_THAT(device_.gyro_queries, ElementsAre(Pair(900, 1000), Pair(1001, 2000), Pair(4900, 5000)));
}

}  // namespace
}  // namespace rezaz
