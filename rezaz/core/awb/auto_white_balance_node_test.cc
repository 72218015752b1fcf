#include "rezaz/core/awb/auto_white_balance_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/core/data_types/awb_dump_records.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"

namespace rezaz {
namespace {

using Results = StatusOr<std::vector<AwbControllerResult>>;
using testing::ElementsAre;
using testing::HasSubstr;

class AutoWhiteBalanceNodeTest : public testing::Test {
 protected:
  void Make(const AutoWhiteBalanceNode::InputSpec& spec, StatsWindowParams window = {}) {
    fed_.reset();
    node_.reset();
    device_.emplace(ThreeADevice::Options{.window = window});
    device_->on_white_balance = [this](const AwbControllerInput& input, ResultMetadata, Results& results) {
      input_ = input;
      if (answer_) answer_(results);
    };
    node_ = *AutoWhiteBalanceNode::Make("awb", *device_, spec, device_->camera);
    node_->sensor_mode().Set(device_->mode);
  }
  void Start(const AutoWhiteBalanceNode::InputSpec& spec, StatsWindowParams window = {}) {
    Make(spec, window);
    fed_.emplace(node_);
  }
  void Request(PowerMode mode = PowerMode::kUndefined) { fed_->Put(node_->request(), AwbRequest()).Advance(1, mode); }

  std::optional<ThreeADevice> device_;
  std::shared_ptr<AutoWhiteBalanceNode> node_;
  std::optional<FedNode> fed_;
  AwbControllerInput input_;  // the last; its pointers are stale
  std::function<void(Results&)> answer_;
};

TEST_F(AutoWhiteBalanceNodeTest, AnswersEveryFrame) {
  for (const int32_t batch_size : {1, 4}) {
    Make({.sensor_pipeline_delay = 2,
          .batch_size = batch_size,
          .enable_dpm_mode = true,
          .enable_motion_stats = true,
          .enable_ae_data = true,
          .enable_shutter_notification = true,
          .enable_scene_detect_data = true,
          .enable_actuator_statistics = true,
          .enable_saliency_data = true,
          .enable_sls_dehaze_coefs = true,
          .enable_dump_data = true,
          .enable_final_metadata = true,
          .enable_white_balance_config_for_sensor_remosaic = true,
          .enable_lead_follower_ports = true});
    ExpectAnswersEveryFrame(node_, {Feed(node_->request(), [](int64_t) { return AwbRequest(); }),
                                    Feed(node_->sensor_properties(), [](int64_t) { return MakeSensorProperties(); }),
                                    Feed(node_->shutter_notification(), [](int64_t) { return MakeShutter(1e9); }),
                                    Feed(node_->ae_data(), [](int64_t) { return AeFrameData(); }),
                                    Feed(node_->crop_roi(), [](int64_t) { return CropRoi(); })});
  }
}

TEST_F(AutoWhiteBalanceNodeTest, KeepsTheGainsInTheirRange) {
  Start({.white_balance_gain_range = {.min = {3, 1, 1, 1}, .max = {4, 1, 1, 1.25}}});
  Request();
  EXPECT_EQ(fed_->Last<WhiteBalanceConfig>(node_->white_balance_config())->r, 3);
  EXPECT_EQ(fed_->Last<WhiteBalanceConfig>(node_->white_balance_config())->b, 1.25);
  EXPECT_THAT(
      AutoWhiteBalanceNode::Make("awb", *device_, {.white_balance_gain_range = {.min = {.b = 2}}}, device_->camera),
      StatusIs(StatusCode::kInvalidArgument));
}

TEST_F(AutoWhiteBalanceNodeTest, TakesOneGridOfEachBatchAndTheSideInputsOfTheirFrames) {
  Start({.batch_size = 2, .enable_ae_data = true, .enable_actuator_statistics = true, .enable_sls_dehaze_coefs = true},
        {true, 3});
  std::vector<std::shared_ptr<ParsedAwbInput>> parsed;
  AeFrameData exposure;
  exposure.brightness = std::make_shared<AeBrightness>();
  for (float frame = 0; frame < 8; ++frame) {
    parsed.push_back(std::make_shared<ParsedAwbInput>());
    if (frame != 5) fed_->Put(node_->parsed_awb(), parsed.back());
    fed_->Put(node_->ae_data(), exposure)
        .Put(node_->crop_roi(), CropRoi{{0, 0, frame, frame}})
        .Put(node_->actuator_statistics(), ActuatorStatistics{.target_position = frame})
        .Put(node_->sls_dehaze_coefs(), SlsDehazeCoefficients{{frame}});
    Request();
  }
  EXPECT_THAT(input_.parsed_stats, ElementsAre(parsed[3], nullptr, parsed[7]));
  ASSERT_EQ(input_.synchronized_input.size(), 3);
  const AwbSynchronizedFrame& newest = input_.synchronized_input.back();
  EXPECT_EQ(newest.frame_number, 5);
  EXPECT_EQ(newest.input->sls_dehaze_coefs->front(), 5);
  EXPECT_EQ(newest.input->crop_roi->right(), 7);
  EXPECT_EQ(newest.input->actuator_value, 7);
  EXPECT_EQ(newest.input->brightness, exposure.brightness);
}

TEST_F(AutoWhiteBalanceNodeTest, DropsInStandbyAndWhenTheControllerFailsAndThrottlesTheStatistics) {
  Start({.enable_dpm_mode = true});
  Request(PowerMode::kStandby);
  Request();
  for (const bool throttled : {false, true}) {
    fed_->Put(node_->throttle_control(), ThrottleControl{.awb_stats_throttled = throttled});
    Request(PowerMode::kNormal);
    EXPECT_EQ(fed_->Last<AwbStatsConfig>(node_->stats_config())->grid.has_value(), !throttled);
  }
  const LogCapture log(android::base::WARNING);
  answer_ = [](Results& results) { results = InternalError("colour-blind"); };
  Request();
  EXPECT_EQ(fed_->Pattern(node_->white_balance_config()), "--xx-");
  EXPECT_EQ(fed_->Pattern(node_->response()), "--xx-");
  EXPECT_THAT(log.text(), HasSubstr("colour-blind"));
}

TEST_F(AutoWhiteBalanceNodeTest, SendsTheTokensOfItsRoles) {
  constexpr uint32_t kOwn = ThreeADevice::kCameraId;
  Start({.enable_lead_follower_ports = true});
  for (const auto& [lead, follower] : {std::pair(kOwn, 7u), {7, kOwn}, {7, 8}, {kOwn, kOwn}}) {
    fed_->multicam_state = {.lead_camera_id = lead, .follower_camera_id = follower};
    Request();
  }
  fed_->multicam_state.reset();
  Request();
  EXPECT_EQ(fed_->Pattern(node_->awb_output_from_lead_to_follower()), "x--x-");
  EXPECT_EQ(fed_->Pattern(node_->awb_output_from_lead_to_lead()), "x--x-");
  EXPECT_EQ(fed_->Pattern(node_->awb_output_from_follower_to_lead()), "-x-x-");
}

TEST_F(AutoWhiteBalanceNodeTest, DumpsTheGridsOnlyWithADebugBlobButPacksThemAlways) {
  Start({.enable_dump_data = true});
  for (const std::string blob : {"", "blob"}) {
    answer_ = [&](Results& results) {
      results->front().debug_blob = blob;
      results->front().bg_stats.data = std::make_shared<ExposureSet<std::string>>(
          ExposureSetBase<std::string>(rezaz_api::ExposureMode::kDualExposure, {"short", "long"}));
    };
    Request();
    EXPECT_EQ(fed_->Last<AwbBgStatsPack>(node_->awb_bgstats_pack())->main.last_exposure, "long");
    ASSERT_EQ(fed_->Last<CamDataDump>(node_->dump_data())->tuning_records.size(), blob.empty() ? 1 : 4);
  }
  const std::vector<NamedTuningRecord>& records = fed_->Last<CamDataDump>(node_->dump_data())->tuning_records;
  EXPECT_EQ(dynamic_cast<const AwbDumpSummary&>(*records[0].data).gains.r,
            fed_->Last<WhiteBalanceConfig>(node_->white_balance_config())->r);
  EXPECT_EQ(records[2].exposure_type, 2);
  EXPECT_EQ(dynamic_cast<const AwbDumpBlob&>(*records[2].data).bytes, "long");
  EXPECT_EQ(records[3].name, "AutoWhiteBalanceDebugBlob");
}

}  // namespace
}  // namespace rezaz
