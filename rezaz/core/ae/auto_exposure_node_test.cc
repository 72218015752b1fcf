#include "rezaz/core/ae/auto_exposure_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

using Results = StatusOr<std::vector<AeControllerResult>>;
using rezaz_api::RoiTrackingInitiator;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;

class AutoExposureNodeTest : public testing::Test {
 protected:
  AutoExposureNodeTest() { UseDevice({}); }

  void UseDevice(const ThreeADevice::Options& options) {
    device_.emplace(options);
    device_->on_exposure = [this](const AeControllerInput& input, ResultMetadata metadata, Results& results) {
      input_ = input;
      if (answer_) answer_(metadata, results);
    };
  }
  void Make(const AutoExposureNode::InputSpec& spec) {
    fed_.reset();
    node_ = *AutoExposureNode::Make("ae", *device_, spec, device_->camera);
    node_->sensor_mode().Set(device_->mode);
    node_->sensor_static_properties().Set(device_->sensor);
    batch_size_ = spec.batch_size;
  }
  void Start(const AutoExposureNode::InputSpec& spec) {
    Make(spec);
    fed_.emplace(node_);
  }
  void Request(const AeRequest& request = {}, PowerMode mode = PowerMode::kUndefined) {
    fed_->Put(node_->request(), request).Advance(batch_size_, mode);
  }
  const AeSynchronizedInput& Newest() { return *input_.synchronized_input.back().input; }

  std::optional<ThreeADevice> device_;
  std::shared_ptr<AutoExposureNode> node_;
  std::optional<FedNode> fed_;
  int32_t batch_size_ = 1;
  AeControllerInput input_;  // the last; its pointers are stale
  std::function<void(ResultMetadata, Results&)> answer_;
};

template <typename T>
std::shared_ptr<FencedPayload<T>> Done(T value) {
  auto fenced = std::make_shared<FencedPayload<T>>();
  fenced->payload = std::make_shared<T>(std::move(value));
  fenced->fence.Signal(OkStatus());
  return fenced;
}

TEST_F(AutoExposureNodeTest, AnswersEveryFrame) {
  for (const int32_t batch_size : {1, 4}) {
    Make({.sensor_pipeline_delay = 2,
          .batch_size = batch_size,
          .enable_dpm_mode = true,
          .enable_shutter_notification = true,
          .enable_lsc_tuning = true,
          .enable_awb_inputs = true,
          .enable_eis_result = true,
          .enable_stage_detection_result = true,
          .enable_saliency_data = true,
          .enable_flicker_detection = true,
          .enable_isp_be_yuv_image = true,
          .enable_ae_decider_node = true,
          .enable_zova_ae_result = true,
          .enable_saliency_config = true,
          .enable_final_metadata = true,
          .enable_ois_angle_limit = true,
          .enable_moon_detection_best_effort_metadata = true,
          .enable_telemetry = true,
          .cam_data_dump_switches = {.proto = true},
          .enable_roi_tracking = true,
          .ae_lock_stream_on_second_frame_enabled = true,
          .enable_lead_follower_ports = true,
          .roi_delay_frames = 1});
    ExpectAnswersEveryFrame(node_, {Feed(node_->request(), [](int64_t) { return AeRequest(); }),
                                    Feed(node_->throttle_control(), [](int64_t) { return ThrottleControl(); }),
                                    Feed(node_->sensor_properties(), [](int64_t) { return MakeSensorProperties(); }),
                                    Feed(node_->shutter_notification(), [](int64_t) { return MakeShutter(1e9); }),
                                    Feed(node_->zova_ae_result(), [](int64_t) { return ZovaAeResult(); })});
  }
}

TEST_F(AutoExposureNodeTest, NamesTheControllerThatIsMissing) {
  EXPECT_THAT(AutoExposureNode::Make("ae", DeviceContext(), {}, device_->camera),
              StatusIs(StatusCode::kNotFound, HasSubstr("ae failed to get AutoExposureController")));
}

TEST_F(AutoExposureNodeTest, GivesTheAlgorithmTheFramesThatWereMeasuredAndAsksForTheirMotionOnce) {
  UseDevice({.window = {true, 3}});
  Start({.sensor_pipeline_delay = 2,
         .enable_shutter_notification = true,
         .enable_torch_applied_result = true,
         .enable_af_shared_info = true});
  const auto focus = std::make_shared<AfSharedInfo>();
  for (int frame = 0; frame < 7; ++frame) {
    if (frame == 2) device_->gyro_queries.clear();
    const auto sensor = MakeSensorProperties(Nanoseconds(100));
    sensor->rolling_shutter_skew = Nanoseconds(384);
    fed_->Put(node_->sensor_properties(), sensor)
        .Put(node_->shutter_notification(), MakeShutter(frame == 3 ? 50 : 1000 * frame + 100, Nanoseconds(100)))
        .Put(node_->torch_applied_result(), TorchAppliedResult{.torch_current = frame})
        .Put(node_->af_shared_info(), focus);
    Request();
  }
  ASSERT_EQ(input_.synchronized_input.size(), 3);
  EXPECT_EQ(input_.synchronized_input[0].frame_number, 2);
  EXPECT_EQ(input_.synchronized_input[0].input->torch_applied_result->torch_current, 2);
  EXPECT_EQ(input_.synchronized_input[1].input->soe_timestamp, std::nullopt);  // it was negative
  EXPECT_EQ(input_.gyro_samples[1].samples, nullptr);
  EXPECT_EQ(Newest().soe_timestamp, 4000);
  EXPECT_EQ(Newest().sof_timestamp, 4100);
  EXPECT_EQ(Newest().soe_timestamp_set->GetFirstExposure(), 4000);
  EXPECT_EQ(Newest().af_shared_info, focus);
  EXPECT_THAT(device_->gyro_queries, ElementsAre(Pair(0, 483), Pair(1000, 1483), Pair(2000, 2483), Pair(4000, 4483)));
  EXPECT_TRUE(input_.device_orientation.has_value());
  EXPECT_EQ(fed_->Pattern(node_->exposure_config()), "xxxxxxx");
}

TEST_F(AutoExposureNodeTest, PrefersTheApplicationsTrackerThenThatOfFocus) {
  const auto tracked = [](bool found, RoiTrackingInitiator initiator) {
    auto output = std::make_shared<RoiTrackingOutput>();
    if (found) output->results.push_back({.initiator = initiator});
    return Done(RoiTrackingOutputs{output});
  };
  const struct {
    bool zir, ae, af;
    RoiTrackingInitiator chosen;
  } kCases[] = {{true, true, true, RoiTrackingInitiator::kZirAe},
                {false, true, true, RoiTrackingInitiator::kAf},
                {false, true, false, RoiTrackingInitiator::kAe}};
  for (const auto& [zir, ae, af, chosen] : kCases) {
    Start({.enable_af_roi_tracking_data = true, .enable_zir_roi_tracking_data = true, .enable_roi_tracking = true});
    for (int frame = 0; frame < 2; ++frame) {
      fed_->Put(node_->zir_roi_tracking_data(), tracked(zir, RoiTrackingInitiator::kZirAe))
          .Put(node_->ae_roi_tracking_data(), tracked(ae, RoiTrackingInitiator::kAe));
      if (af) fed_->Put(node_->af_roi_tracking_data(), tracked(true, RoiTrackingInitiator::kAf));
      Request();
    }
    EXPECT_EQ(Newest().roi_tracking_data->front()->results.at(0).initiator, chosen);
  }
}

TEST_F(AutoExposureNodeTest, SendsEachFrameOfABatchItsOwnResult) {
  Start({.batch_size = 2,
         .enable_saliency_config = true,
         .enable_final_metadata = true,
         .enable_ois_angle_limit = true,
         .enable_moon_detection_best_effort_metadata = true,
         .cam_data_dump_switches = {.proto = true}});
  answer_ = [](ResultMetadata metadata, Results& results) {
    results->front().throttle_hint = 10;
    AeControllerResult& second = results->emplace_back(AeControllerResult(results->front()));
    second.exposure_config = std::make_shared<ExposureConfig>(ExposureConfig{.exposure_time_ns = 77});
    second.saliency_config.emplace();
    second.moon_detected = true;
    second.simulator_metadata = "bytes";
    UpdateMetadataOrDie(rezaz_vendor_tags::kMoonDetected, uint8_t{1}, metadata[1]);
  };
  Request();

  EXPECT_EQ(fed_->Last<ExposureConfig>(node_->exposure_config())->exposure_time_ns, 77);
  EXPECT_EQ(fed_->Pattern(node_->ae_throttle_hint_output()), "x-");
  EXPECT_EQ(fed_->Pattern(node_->ois_angle_limit()), "xx");
  for (const OutputProxy& output : {node_->saliency_config(), node_->moon_detection_result(),
                                    node_->cam_data_dump_output(), node_->moon_detection_best_effort_metadata()}) {
    EXPECT_EQ(fed_->Pattern(output), "-x") << output;
  }
  EXPECT_FALSE(fed_->Last<AeFrameData>(node_->ae_data())->metadata->Exists(rezaz_vendor_tags::kMoonDetected));
  EXPECT_THAT(fed_->Last<SharedMetadataSource>(node_->final_metadata())->GetMetadataTags(),
              ElementsAre(ANDROID_CONTROL_AE_REGIONS));
  EXPECT_EQ(fed_->Last<CamDataDump>(node_->cam_data_dump_output())->string_dumps.at(0).text->text, "bytes");
}

TEST_F(AutoExposureNodeTest, ThrottlesStatisticsAndThinsOutTheMotionCalculation) {
  Start({});
  device_->throttle[ThrottleFeature::kAeDebugData] = ThrottleDecision::Bypass();
  device_->throttle[ThrottleFeature::kAeMotionCalculation] = ThrottleDecision::Bypass();
  std::vector<uint32_t> masks;
  for (int frame = 0; frame < 5; ++frame) {
    fed_->Put(node_->throttle_control(), ThrottleControl{.ae_stats_throttled = frame == 4, .max_3a_fps = 30})
        .Put(node_->ae_throttle_hint(), AeThrottleHint{.fps = frame == 3 ? 0 : 10});
    Request();
    masks.push_back(input_.throttled_features);
    EXPECT_EQ(fed_->Last<AeStatsConfig>(node_->stats_config())->grid.has_value(), frame != 4);
  }
  EXPECT_THAT(masks, ElementsAre(16, 48, 48, 16, 16));
}

TEST_F(AutoExposureNodeTest, DropsAndStillTriggersTheDeciderWhenItCannotWork) {
  Start({.enable_dpm_mode = true, .enable_ae_decider_node = true});
  const LogCapture log(android::base::WARNING);
  const std::function<void()> kRuns[] = {
      [&] { Request({}, PowerMode::kStandby); },
      [&] { Request(); },
      [&] { fed_->Advance(1, PowerMode::kNormal); },
      [&] { Request(); },
      [&] {
        answer_ = [](ResultMetadata, Results& results) { results = InternalError("lost its mind"); };
        Request();
      },
  };
  for (const auto& run : kRuns) {
    const auto signal = DeciderNodeExecutionSignal::MakeUntriggered();
    fed_->Put(node_->decider_node_signal_trigger(), DeciderSignalTrigger{signal});
    run();
    ASSERT_TRUE(signal->IsSignaled());
    EXPECT_EQ(signal->trigger_source(), "ae node");
  }
  EXPECT_EQ(fed_->Pattern(node_->exposure_config()), "---x-");
  EXPECT_EQ(fed_->Pattern(node_->parsed_ae_feedback_output()), "---x-");
  EXPECT_THAT(log.text(), HasSubstr("lost its mind"));
}

TEST_F(AutoExposureNodeTest, ATriggerThatComesAfterItsFlushLightsNothingAnyMore) {
  using enum AeFlashResult::Preflash;
  std::vector<AeFlashResult::Preflash> preflash_states;
  answer_ = [&](ResultMetadata, Results& results) {
    preflash_states.push_back(results->front().flash_result->preflash_state);
  };
  for (const bool is_flushed : {false, true}) {
    Start({});
    for (int64_t frame = 0; frame < 3; ++frame) {
      const auto settings = MakeAutoSettings();
      UpdateMetadataOrDie(ANDROID_CONTROL_AE_MODE, uint8_t{ANDROID_CONTROL_AE_MODE_ON_ALWAYS_FLASH}, settings.get());
      UpdateMetadataOrDie(ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER, uint8_t{frame == 1}, settings.get());
      fed_->Put(node_->request(), AeRequest{{.settings = settings, .frame_number = frame}});
      if (frame == 1 && is_flushed) node_->Flush({});
      fed_->Advance();
    }
  }
  EXPECT_THAT(preflash_states, ElementsAre(kNone, kOn, kOn, kNone, kOn, kOver));
}

TEST_F(AutoExposureNodeTest, SendsTokensAsTheLeadAndKnowsTheRequestAfterASwitch) {
  Make({.ae_lock_stream_on_second_frame_enabled = true, .enable_lead_follower_ports = true});
  fed_.emplace(node_, std::vector{std::pair(node_->multicam_streaming_status_history(),
                                            node_->multicam_streaming_status_history_output())});
  constexpr uint32_t kOwn = ThreeADevice::kCameraId;
  const struct {
    uint32_t request_id, lead;
    bool is_switching, second_frame;
  } kRequests[] = {{40, 7, true, false},
                   {41, 7, true, false},
                   {42, kOwn, true, true},
                   {44, kOwn, false, false},
                   {45, kOwn, false, false}};
  for (const auto& [request_id, lead, is_switching, second_frame] : kRequests) {
    fed_->multicam_state = {.lead_camera_id = lead};
    Request({{.request_id = request_id,
              .multicam_state =
                  MulticamState{.current_camera_id = kOwn, .lead_camera_id = lead, .is_switching = is_switching}}});
    EXPECT_EQ(input_.stream_on_second_frame, second_frame) << request_id;
  }
  EXPECT_EQ(fed_->Pattern(node_->ae_output_from_lead_to_follower()), "--xxx");
  EXPECT_EQ(fed_->Pattern(node_->ae_output_from_lead_to_lead()), "--xxx");
  EXPECT_OK(fed_->Sent(node_->ae_output_from_lead_to_lead()).front()->GetMulticamState());
}

}  // namespace
}  // namespace rezaz
