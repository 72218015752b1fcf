#include "platform/camera_framework/zoom_ratio_mapper.h"

#include <gtest/gtest.h>

#include <tuple>
#include <vector>

namespace android::vorivu_camera_hal {
namespace {

using Values = std::vector<int32_t>;

Values ValuesOf(const HalCameraMetadata& metadata, uint32_t tag) {
  const auto values = metadata.Get<int32_t>(tag);
  return {values.begin(), values.end()};
}

TEST(ZoomRatioMapperTest, AZoomBecomesACropAndTheResultComesBackInTheZoomedView) {
  const auto characteristics = HalCameraMetadata::Create(0, 0);
  characteristics->Set<int32_t>(ANDROID_SENSOR_INFO_ACTIVE_ARRAY_SIZE, Values{0, 0, 4000, 3000});
  ZoomRatioMapper mapper(*characteristics, nullptr);
  characteristics->Set<int32_t>(ANDROID_SENSOR_INFO_ACTIVE_ARRAY_SIZE, Values{0, 0, 2000, 1500});
  mapper.AddPhysicalCamera(4, *characteristics);
  const Values regions = {0, 0, 2000, 1500, 7, /* unset: */ 0, 0, 0, 0, 0};

  CaptureRequest request = {.settings = HalCameraMetadata::Create(0, 0)};
  request.settings->Set(ANDROID_CONTROL_ZOOM_RATIO, 2.0f);
  request.settings->Set<int32_t>(ANDROID_CONTROL_AE_REGIONS, regions);
  mapper.MapRequest(&request);
  EXPECT_EQ(ValuesOf(*request.settings, ANDROID_SCALER_CROP_REGION), (Values{1000, 750, 2000, 1500}));
  EXPECT_EQ(ValuesOf(*request.settings, ANDROID_CONTROL_AE_REGIONS), (Values{1000, 750, 2000, 1500, 7, 0, 0, 0, 0, 0}));

  CaptureResult result = {.result_metadata = std::move(request.settings)};
  result.result_metadata->Set<int32_t>(ANDROID_STATISTICS_FACE_RECTANGLES, Values{10, 1000, 2500, 2999});
  HalCameraMetadata& physical = *(result.physical_metadata[4] = HalCameraMetadata::Create(0, 0));
  physical.Set(ANDROID_CONTROL_ZOOM_RATIO, 2.0f);
  physical.Set<int32_t>(ANDROID_SCALER_CROP_REGION, Values{500, 375, 1000, 750});
  mapper.MapResult(&result);
  EXPECT_EQ(ValuesOf(physical, ANDROID_SCALER_CROP_REGION), (Values{0, 0, 2000, 1500}));
  EXPECT_EQ(ValuesOf(*result.result_metadata, ANDROID_SCALER_CROP_REGION), (Values{0, 0, 4000, 3000}));
  EXPECT_EQ(ValuesOf(*result.result_metadata, ANDROID_CONTROL_AE_REGIONS), regions);
  EXPECT_EQ(ValuesOf(*result.result_metadata, ANDROID_STATISTICS_FACE_RECTANGLES), (Values{0, 500, 3000, 3000}));
}

TEST(ZoomRatioMapperTest, AZoomBeyondTheCamerasRangeIsLimited) {
  const auto characteristics = HalCameraMetadata::Create(0, 0);
  characteristics->Set<int32_t>(ANDROID_SENSOR_INFO_ACTIVE_ARRAY_SIZE, Values{0, 0, 4000, 3000});
  characteristics->Set<float>(ANDROID_CONTROL_ZOOM_RATIO_RANGE, std::vector{1.0f, 4.0f});
  const ZoomRatioMapper mapper(*characteristics, nullptr);
  for (const auto& [asked, got, crop] : {std::tuple{500.0f, 4.0f, Values{1500, 1125, 1000, 750}},
                                         {4.0f, 4.0f, {1500, 1125, 1000, 750}},
                                         {0.1f, 1.0f, {}}}) {
    CaptureRequest request = {.settings = HalCameraMetadata::Create(0, 0)};
    request.settings->Set(ANDROID_CONTROL_ZOOM_RATIO, asked);
    mapper.MapRequest(&request);
    EXPECT_EQ(request.settings->Get<float>(ANDROID_CONTROL_ZOOM_RATIO)[0], got);
    EXPECT_EQ(ValuesOf(*request.settings, ANDROID_SCALER_CROP_REGION), crop);
  }
}

}  // namespace
}  // namespace android::vorivu_camera_hal
