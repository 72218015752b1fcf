#include "rezaz/core/scaler_request/scaler_request_node.h"

#include <gmock/gmock.h>

#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/core/scaler_request/rotation.h"
#include "rezaz/fabric/test_support/node_contract.h"

namespace rezaz {
namespace {

using Values = std::vector<int32_t>;
constexpr int32_t kHuge = std::numeric_limits<int32_t>::max();

ScalerRequestNode::Config MakeConfig() {
  const Size size = {640, 480};
  return {.construction_specs = {{{{.size = size, .stream_id = 0},
                                   {.size = size, .stream_id = 1, .allocate_internal_buffer = true},
                                   {.size = size, .stream_id = 2, .jpeg_input = true},
                                   {.size = size, .stream_id = 2, .jpeg_thumbnail = true}}},
                                 {{{.size = size}}, "unzoomed", /*apply_zoom=*/false}},
          .active_array_size = {4000, 3000}};
}

TEST(ScalerRequestNode, CropsAsAskedAndSurvivesAnyRegion) {
  const auto node = *ScalerRequestNode::Make("plan", MakeConfig());
  FedNode fed(node);
  const Rect whole(0, 0, 4000, 3000), middle(1000, 750, 3000, 2250);
  const std::pair<Values, Rect> kCases[] = {
      {{1000, 750, 2000, 1500}, middle},
      {{3000, 2250, -2000, -1500}, middle},
      {{1000, 750, kHuge, kHuge}, {1000, 750, 4000, 3000}},
      {{2000, 1500, 20, 15}, {1960, 1470, 2060, 1545}},  // grown to what the scalers can enlarge
      {{3990, 0, 100, 1500}, {3900, 0, 4000, 1500}},
      {{5000, 0, 100, 100}, whole},
      {{10, 10, 0, 100}, whole},
      {{10, 10, 100}, whole},
  };
  for (const auto& [region, expected] : kCases) {
    fed.Put(node->request(), Settings().With(ANDROID_SCALER_CROP_REGION, region).Request({0})).Advance();
    EXPECT_EQ(Rect(*fed.Last<PixelCropRect>(node->scaler_crop())), expected);
    EXPECT_FLOAT_EQ(fed.Last<ScalerRequest>(node->scaler_request(0))->crop.width(), expected.width() / 4000.f);
    EXPECT_EQ(fed.Last<ScalerRequest>(node->scaler_request(1))->crop, NormalizedCrop());
  }
}

TEST(ScalerRequestNode, PlansTheOutputsOfTheRequestedStreams) {
  const auto node = *ScalerRequestNode::Make("plan", MakeConfig());
  node->output_size(0, 0).Set({32, 24});
  FedNode fed(node);
  const auto plan = [&](absl::flat_hash_set<int32_t> streams, const Values& thumbnail) {
    fed.Put(node->request(), Settings().With(ANDROID_JPEG_THUMBNAIL_SIZE, thumbnail).Request(streams)).Advance();
    std::string text;
    for (const auto& output : fed.Last<ScalerRequest>(node->scaler_request(0))->requested_outputs) {
      text += output ? std::to_string(output->size.width) + ">" + std::to_string(output->stream_id) + " " : "none ";
    }
    return text;
  };
  EXPECT_EQ(plan({0, 1, 2}, {320, 240}), "32>0 640>1 640>-1 320>-1 ");
  EXPECT_EQ(plan({0}, {320, 240}), "32>0 640>-1 none none ");
  EXPECT_EQ(plan({2}, {246, 184}), "none 640>-1 640>-1 248>-1 ") << "what the scalers can make";
  for (const Values& thumbnail : {Values{0, 0}, {320}, {-320, 240}, {321, 240}, {kHuge - 1, 2}, {}}) {
    EXPECT_EQ(plan({2}, thumbnail), "none 640>-1 640>-1 none ");
  }
}

TEST(ScalerRequestNode, AThumbnailIsPlannedInTheShapeOfItsPhoto) {
  const std::pair<Size, Size> kCases[] = {
      {{1920, 1080}, {428, 240}}, {{1080, 1080}, {320, 320}}, {{640, 480}, {320, 240}}};
  for (const auto& [photo, planned] : kCases) {
    ScalerRequestNode::Config config = MakeConfig();
    config.construction_specs.front().output_specs.back().size = photo;
    const auto node = *ScalerRequestNode::Make("plan", config);
    FedNode fed(node);
    fed.Put(node->request(), Settings().With(ANDROID_JPEG_THUMBNAIL_SIZE, Values{320, 240}).Request({2})).Advance();
    EXPECT_EQ(fed.Last<ScalerRequest>(node->scaler_request(0))->requested_outputs.back()->size, planned);
  }
}

TEST(ScalerRequestNode, MaximumResolutionIsHalvedOnTheWayInAndRestoredInTheResult) {
  ScalerRequestNode::Config config = MakeConfig();
  config.handle_maximum_resolution = true;
  config.active_array_size_maximum_resolution = {8000, 6000};
  config.maximum_resolution_pixel_ratio = 4;
  const auto node = *ScalerRequestNode::Make("plan", config);
  FedNode fed(node);
  for (const uint8_t mode : {ANDROID_SENSOR_PIXEL_MODE_MAXIMUM_RESOLUTION, ANDROID_SENSOR_PIXEL_MODE_DEFAULT}) {
    const auto settings = Settings().With(ANDROID_SCALER_CROP_REGION, Values{200, 100, 2000, 1500});
    fed.Put(node->request(), settings.With(ANDROID_SENSOR_PIXEL_MODE, mode).Request({0})).graph.RunUntilIdle();
    const Rect working = *fed.Last<PixelCropRect>(node->scaler_crop());
    EXPECT_EQ(working.width(), mode == ANDROID_SENSOR_PIXEL_MODE_DEFAULT ? 2000 : 1000);
    fed.Put(node->scaler_result_crop(), ScalerCrop(working)).Advance();
    const auto result = fed.Last<ScalerCrop>(node->fwk_scaler_result_crop())->GetMetadata();
    EXPECT_THAT(result->GetEntryData<int32_t>(ANDROID_SCALER_CROP_REGION), testing::ElementsAre(200, 100, 2000, 1500));
  }
}

TEST(ScalerRequestNode, AnswersEveryFrame) {
  ScalerRequestNode::Config config = MakeConfig();
  config.batch_size = 2;
  const auto node = *ScalerRequestNode::Make("plan", config);
  ExpectAnswersEveryFrame(node, {Feed(node->request(), [](int64_t) { return Settings().Request({0}); })});
}

TEST(Rotation, TakesTheFirstValueAndCombinesAngles) {
  const auto degrees = [](std::vector<uint8_t> values) {
    return GetRotateAndCropDegrees(*Settings().With(ANDROID_SCALER_ROTATE_AND_CROP, values).metadata);
  };
  EXPECT_EQ(degrees({3, 1}), 270u);
  EXPECT_EQ(degrees({ANDROID_SCALER_ROTATE_AND_CROP_AUTO}), 0u);
  EXPECT_EQ(*ComputeOutputRotation(0, 90, 0, /*is_mirrored=*/false), 270u);
  EXPECT_EQ(*ComputeOutputRotation(0, 270, 90, /*is_mirrored=*/true), 180u);
  EXPECT_EQ(*ComputeOutputRotation(90, 270, 0, /*is_mirrored=*/true), 0u);
  EXPECT_FALSE(ComputeOutputRotation(45, 0, 0, /*is_mirrored=*/false).ok());
}

}  // namespace
}  // namespace rezaz
