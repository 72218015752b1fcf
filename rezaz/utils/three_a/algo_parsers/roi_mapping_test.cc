#include "rezaz/utils/three_a/algo_parsers/roi_mapping.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;
using ::testing::FieldsAre;

TEST(RoiMappingTest, NormalizesWhatOverlaps) {
  const RectF base(100, 100, 300, 200);
  EXPECT_EQ(MapAndNormalizeToRegion({0, 0, 1000, 1000}, base), RectF(0, 0, 1, 1));
  EXPECT_EQ(MapAndNormalizeToRegion({200, 0, 250, 150}, base), RectF(0.5, 0, 0.75, 0.5));
  EXPECT_EQ(MapAndNormalizeToRegion({300, 100, 400, 200}, base), std::nullopt);
  EXPECT_EQ(MapAndNormalizeToRegion(base, {150, 150, 150, 150}), std::nullopt);
}

TEST(RoiMappingTest, CropWindowSurvivesAnyCropRegion) {
  constexpr int32_t kMax = std::numeric_limits<int32_t>::max();
  const std::pair<std::vector<int32_t>, std::optional<RectF>> kCases[] = {
      {{100, 100, 200, 100}, RectF(100, 100, 300, 200)},
      {{300, 100, -200, 100}, RectF(100, 100, 300, 200)},
      {{100, -50, kMax, kMax}, RectF(100, 0, 4000, 3000)},
      {{kMax, kMax, kMax, kMax}, std::nullopt},
      {{100, 100, 200}, std::nullopt},
  };
  for (const auto& [region, expected] : kCases) {
    CameraMetadataImplementation settings;
    UpdateMetadataOrDie(ANDROID_SCALER_CROP_REGION, region, &settings);
    EXPECT_EQ(GetCropWindow(RectF(5, 5, 5, 50), &settings, {4000, 3000}), expected);
    EXPECT_EQ(GetCropWindow(RectF(5, 5, 6, 50), &settings, {4000, 3000}), RectF(5, 5, 6, 50));
  }
}

TEST(RoiMappingTest, MeteringRegionsAreWholeGroupsOfFive) {
  CameraMetadataImplementation settings;
  UpdateMetadataOrDie(ANDROID_CONTROL_AF_REGIONS, std::array{30, 40, 10, 20, 1, 1, 2, 3, 4, 5, 9, 9}, &settings);
  EXPECT_THAT(ParseMeteringRegions(&settings, ANDROID_CONTROL_AF_REGIONS, false),
              ElementsAre(FieldsAre(RectF(10, 20, 30, 40), 1), FieldsAre(RectF(1, 2, 3, 4), 5)));
  EXPECT_EQ(ParseMeteringRegions(&settings, ANDROID_CONTROL_AF_REGIONS, true).size(), 1);
}

TEST(RoiMappingTest, StatisticsGridsHaveEvenCellsInsideTheImage) {
  EXPECT_THAT(MakeStatsGridRoi({4000, 3000}), FieldsAre(RectF(16, 12, 3984, 2988), Size(62, 62)));
  EXPECT_EQ(ComputeAeStatsRoi(std::nullopt, {4000, 3000}, {1, 1}, {}), RectF(0, 0, 4000, 3000));
  EXPECT_EQ(ComputeAeStatsRoi(RectF(310, 100, 1590, 1060), {2000, 1500}, {2, 2}, {100, 100}), RectF(104, 0, 744, 480));
  EXPECT_EQ(ComputeAeStatsRoi(RectF(3990, 0, 4000, 10), {4000, 3000}, {1, 1}, {}), RectF(3738, 0, 4000, 384));
}

TEST(RoiMappingTest, RegionsShrinkOnlyBeyondThirtyTimesZoom) {
  const RectF roi(100, 100, 500, 300);
  const RectF fallback(1, 2, 3, 4);
  EXPECT_EQ(ScaleRoiByValue(60, roi, {2, 2}, {100, 0}, fallback), RectF(50, 75, 150, 125));
  for (const float value : {30.0f, 0.0f, -60.0f, std::numeric_limits<float>::quiet_NaN()}) {
    EXPECT_EQ(ScaleRoiByValue(value, roi, {2, 2}, {}, fallback), fallback);
  }
}

TEST(RoiMappingTest, GoesToTheSensorOutputAndBack) {
  const RectF crop = MakeCenteredRect({4000, 3000}, {1920, 1080}, {2, 2});
  EXPECT_EQ(crop, RectF(80, 420, 3920, 2580));
  EXPECT_EQ(MapActiveArrayToSensorOutput({0, 500, 280, 600}, crop, {2, 2}), RectF(0, 40, 100, 90));
  EXPECT_EQ(MapActiveArrayToSensorOutput({0, 0, 4000, 420}, crop, {2, 2}), RectF());
  EXPECT_EQ(MapSensorOutputToActiveArray({0, 40, 100, 90}, crop, {2, 2}, {80, 420}), RectF(80, 500, 280, 600));
}

}  // namespace
}  // namespace rezaz
