#include "rezaz/core/statistics/statistics_node.h"

#include <gtest/gtest.h>

#include "rezaz/core/fe/test_support/fake_front_end.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/fabric/test_support/node_contract.h"

namespace rezaz {
namespace {

class StatisticsNodeTest : public testing::Test, public FakeFrontEndRig {
 protected:
  void Send(PowerMode mode = PowerMode::kUndefined, int32_t stream = 0) {
    fed_.Put(node_->request(), MakeFrontEndRequest(9, {stream}))
        .Put(node_->sensor_properties(), Properties())
        .Put(node_->sensor_input_image_set(), OnTheFlyImages())
        .Advance(1, mode);
  }

  const std::shared_ptr<StatisticsNode> node_ = MakeStatistics({.ae_config_enabled = true,
                                                                .awb_data_enabled = true,
                                                                .sensor_properties_enabled = true,
                                                                .framework_yuv_output = kRawStream});
  FedNode fed_{node_};
};

TEST_F(StatisticsNodeTest, AnswersEveryFrame) {
  for (const int32_t batch_size : {1, 4}) {
    const auto node = MakeStatistics({.tone_mapping_enabled = true,
                                      .ae_config_enabled = true,
                                      .sensor_properties_enabled = true,
                                      .dump_options = {.yuv = true},
                                      .batch_size = batch_size,
                                      .fe_scaled_yuv_enabled = true,
                                      .drc_stats_enabled = true,
                                      .scaled_yuv_image_set_enabled = true});
    ExpectAnswersEveryFrame(node, {Feed(node->request(), [](int64_t number) { return MakeFrontEndRequest(number); }),
                                   Feed(node->ae_config(), [](int64_t) { return AeStatsConfig(); }),
                                   Feed(node->sensor_properties(), [](int64_t) { return Properties(); }),
                                   Feed(node->sensor_input_image_set(), [](int64_t) { return OnTheFlyImages(); })});
  }
}

TEST_F(StatisticsNodeTest, AFailureIsADropAndOnTheFirstWindowFreesTheSensor) {
  for (const StatusCode code :
       {StatusCode::kInternal, StatusCode::kNotFound, StatusCode::kAborted, StatusCode::kDeadlineExceeded}) {
    front_end->process_error = Status(code, "injected");
    Send(PowerMode::kNormal);
    front_end->process_error = Status(code, "injected");
    Send();
    Send();
    Send(PowerMode::kStandby);
    EXPECT_EQ(front_end->TakeCalls(), "Normal process Normal(incomplete) process process Standby ");
  }
  EXPECT_EQ(fed_.Pattern(node_->exposure_stats()), "--x---x---x---x-");
}

TEST_F(StatisticsNodeTest, TellsTheFrontEndWhatItKnowsOfTheFrame) {
  node_->bypass_stream_ids().Set(absl::flat_hash_set<int32_t>{kRawStream});
  const FrontEndControllerInputs& inputs = front_end->stats_inputs;
  fed_.Put(node_->ae_config(), AeStatsConfig());
  Send(PowerMode::kNormal, kRawStream);
  EXPECT_NE(inputs.ae_config, nullptr);
  EXPECT_EQ(inputs.target.frame_count, 5);
  EXPECT_EQ(inputs.framework_request_id, 9);
  EXPECT_FLOAT_EQ(inputs.total_exposure_ms, 80);
  EXPECT_EQ(inputs.gp_input_region, Rect(0, 0, kSize.width, kSize.height));
  EXPECT_FALSE(inputs.bypass_tnr_align_stats);

  Send(PowerMode::kUndefined, kRawStream);
  EXPECT_EQ(inputs.ae_config, nullptr);
  EXPECT_TRUE(inputs.bypass_tnr_align_stats);
  Send();
  EXPECT_FALSE(inputs.bypass_tnr_align_stats);
  EXPECT_EQ(inputs.framework_request_id, -1) << "has no buffer of the framework for the YUV output";
}

}  // namespace
}  // namespace rezaz
