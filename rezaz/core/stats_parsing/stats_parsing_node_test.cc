#include "rezaz/core/stats_parsing/stats_parsing_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/algo/data_types/test_support/fake_face_detect_data.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/three_a/test_support/sent_statistics.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz/memory/heap_allocator.h"

namespace rezaz {
namespace {

constexpr Size kSize = ThreeADevice::kImageSize;

class StatsParsingNodeTest : public testing::Test {
 protected:
  void Make(int32_t batch_size) {
    node_ = *StatsParsingNode::Make("stats_parsing", device_, std::make_shared<HeapAllocator>("grids"),
                                    {.decimation = batch_size,
                                     .stats_image_size = kSize,
                                     .enable_face_detection = true,
                                     .enable_ae_data_for_awb = true,
                                     .enable_motion_stats = true,
                                     .enable_ae_shutter_notification = true,
                                     .enable_flicker = true,
                                     .flicker_parser_value = 42},
                                    device_.camera);
    node_->sensor_mode().Set(device_.mode);
  }

  void PutFrame(FedNode& fed, const std::shared_ptr<ShutterNotification>& shutter) {
    fed.Put(node_->ae_request(), AeRequest{head_})
        .Put(node_->awb_request(), AwbRequest{head_})
        .Put(node_->flicker_request(), FlickerProcessingRequest{head_})
        .Put(node_->ae_exposure_stats(), stats_)
        .Put(node_->awb_exposure_stats(), stats_)
        .Put(node_->flicker_exposure_stats(), stats_)
        .Put(node_->ae_sensor_properties(), MakeSensorProperties())
        .Put(node_->flicker_sensor_properties(), MakeSensorProperties())
        .Put(node_->ae_shutter_notification(), shutter)
        .Put(node_->flicker_shutter_notification(), shutter);
  }

  ThreeADevice device_;
  const ThreeARequestHead head_ = {.settings = MakeAutoSettings()};
  const std::shared_ptr<ExposureStats> stats_ =
      MeasureAsFrontEnd(BayerImage::Uniform(kSize, {2000, 4000, 3000}),
                        {.grid = GridOver(kSize), .flicker = rezaz_api::FlickerStatisticsConfig()}, {GridOver(kSize)});
  std::shared_ptr<StatsParsingNode> node_;
};

TEST_F(StatsParsingNodeTest, AnswersEveryFrame) {
  for (const int32_t batch_size : {1, 4}) {
    Make(batch_size);
    const auto stats = [&](int64_t) { return stats_; };
    const auto sensor = [](int64_t) { return MakeSensorProperties(); };
    ExpectAnswersEveryFrame(node_,
                            {Feed(node_->ae_request(), [&](int64_t) { return AeRequest{head_}; }),
                             Feed(node_->awb_request(), [&](int64_t) { return AwbRequest{head_}; }),
                             Feed(node_->flicker_request(), [&](int64_t) { return FlickerProcessingRequest{head_}; }),
                             Feed(node_->ae_exposure_stats(), stats), Feed(node_->awb_exposure_stats(), stats),
                             Feed(node_->flicker_exposure_stats(), stats), Feed(node_->ae_sensor_properties(), sensor),
                             Feed(node_->flicker_sensor_properties(), sensor)});
  }
}

TEST_F(StatsParsingNodeTest, ParsesTheDelayedFrameOnceForABatch) {
  Make(2);
  FedNode fed(node_);
  const LogCapture log(android::base::WARNING);
  const auto faces = std::make_shared<FakeFaceDetectData>();
  faces->head_data() = faces->face_data() = {FakeFaceDetectData::Face(1, {150, 150, 250, 250})};
  for (int frame = 0; frame < 4; ++frame) {
    PutFrame(fed, MakeShutter(50'000'000 + frame));
    fed.Put(node_->crop_roi(), CropRoi{{128, 96, 384, 288}})
        .Put(node_->ae_face_detection(), std::shared_ptr<rezaz_api::FaceDetectData>(faces))
        .Put(node_->awb_face_detection(), std::shared_ptr<rezaz_api::FaceDetectData>(faces))
        .Advance();
  }

  const AeAlgoInput* const ae = fed.Last<AeAlgoInput>(node_->ae_parsed_output());
  EXPECT_EQ(*fed.Sent(node_->ae_parsed_output())[2]->GetPayload<AeAlgoInput>(), ae);
  EXPECT_EQ(ae->single->post_lsc.gr_sum[0] / ae->single->post_lsc.gr_counts[0], 4000);
  EXPECT_EQ(ae->normalized_crop, RectF(0.25f, 0.25f, 0.75f, 0.75f));
  EXPECT_EQ(ae->heads->count, 1);

  const ParsedAwbInput* const awb = fed.Last<ParsedAwbInput>(node_->awb_parsed_output());
  EXPECT_EQ(awb->bg_stats->frame_number, 0);
  EXPECT_EQ(awb->face_rois.count, 1);

  EXPECT_EQ(fed.Pattern(node_->flicker_parsed_output()), "--xx");
  EXPECT_EQ(fed.Last<ParsedFlickerInput>(node_->flicker_parsed_output())->timestamp, 40'000'000);
  EXPECT_EQ(fed.Last<ParsedFlickerInput>(node_->flicker_parsed_output())->caller_tag, 42);
  EXPECT_EQ(log.text(), "");
}

TEST_F(StatsParsingNodeTest, DoesWithoutANegativeTimeAndDropsWhatTheParserRefuses) {
  const LogCapture log(android::base::WARNING);
  for (const bool parser_fails : {false, true}) {
    if (parser_fails) device_.mode.binning_factor = {0, 0};
    Make(1);
    FedNode fed(node_);
    for (int frame = 0; frame < 2; ++frame) {
      PutFrame(fed, MakeShutter(1));
      fed.Advance();
    }
    EXPECT_EQ(fed.Last<AeAlgoInput>(node_->ae_parsed_output()) == nullptr, parser_fails);
    EXPECT_EQ(fed.Last<ParsedFlickerInput>(node_->flicker_parsed_output())->timestamp, 0);
  }
  EXPECT_THAT(log.text(), testing::HasSubstr("stats_parsing drops frame"));
}

}  // namespace
}  // namespace rezaz
