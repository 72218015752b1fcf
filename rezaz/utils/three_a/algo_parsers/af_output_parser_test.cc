#include "rezaz/utils/three_a/algo_parsers/af_output_parser.h"

#include <gtest/gtest.h>

namespace rezaz {
namespace {

TEST(AfOutputParserTest, KnowsTheBatchesInWhichFocusRuns) {
  for (int frame = 10; frame < 30; ++frame)
    EXPECT_EQ(WillAfRunInKBatches(10, frame, 1, 4, 2), frame == 14 || frame == 22) << frame;
  EXPECT_TRUE(WillAfRunInKBatches(10, 0, 1, 4, 2));
  EXPECT_TRUE(WillAfRunInKBatches(10, 15, 1, 4, 0));
}

TEST(AfOutputParserTest, MapsSharedRegionsOnceAndDropsUnusedPhaseDetection) {
  rezaz_api::SensorModeInfo mode;
  mode.active_array_size = {4000, 3000};
  mode.binning_factor = {2, 2};
  AfConfigData config;
  config.sensor_mode = &mode;
  config.isp_input_raw_image_size = {2000, 1400};
  config.pipeline_delay = 2;

  AutoFocusResult result;
  result.hw_pdaf_settings = std::make_shared<rezaz_api::PdafStatsConfig>();
  result.sw_pdaf_settings = std::make_shared<rezaz_api::SwPdafSettings>();
  result.roi_tracking_config = std::make_shared<RoiTrackingConfigList>(1, std::make_shared<RoiTrackingConfig>());
  result.roi_tracking_config->front()->tracking_roi = {{.id = 1, .roi = RectF(10, 10, 20, 20)}};
  std::vector results(2, result);

  int64_t reference = -1;
  ParseFrameSkipHint(reference, results, config, 8, {.frame_skip_factor = 2});
  EXPECT_EQ(reference, 8);
  for (const AutoFocusResult& parsed : results) {
    EXPECT_EQ(parsed.roi_tracking_config->front()->tracking_roi.front().roi, RectF(20, 120, 40, 140));
    EXPECT_NE(parsed.hw_pdaf_settings, nullptr);
    EXPECT_EQ(parsed.sw_pdaf_settings, nullptr);
  }

  ParseFrameSkipHint(reference, {&result, 1}, config, 9, {.skip_3a = 1, .frame_skip_factor = 2});
  EXPECT_EQ(reference, 8);
  EXPECT_EQ(result.hw_pdaf_settings, nullptr);
  EXPECT_NE(result.sw_pdaf_settings, nullptr);
}

}  // namespace
}  // namespace rezaz
