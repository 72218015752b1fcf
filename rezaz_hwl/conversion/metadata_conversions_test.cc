/*
 * Checks how the parts of a result are merged, how coordinates change with the pixel mode, how
 * gain and active camera are read, and when the scan for debug tags ends the process. The tests
 * fill metadata with Put, then compare the entries, counts or values that come back. Steps within
 * a test build on each other, since the same metadata objects are used again with what earlier
 * steps left in them.
 */
#include "rezaz_hwl/conversion/metadata_conversions.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz_hwl/test_support/framework_records.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;

TEST(MetadataConversionsTest, AFinalResultCarriesTheSettingsThatTheEarlyOneDidNot) {
  CameraMetadataImplementation request, early, result;
  Put<uint8_t>(request, ANDROID_CONTROL_AF_MODE, {1});
  Put<uint8_t>(request, ANDROID_JPEG_QUALITY, {95});
  Put<int64_t>(request, ANDROID_SENSOR_EXPOSURE_TIME, {10});
  Put<int32_t>(request, ANDROID_CONTROL_AE_REGIONS, {0, 0, 9, 9, 1});
  Put<int32_t>(request, ANDROID_CONTROL_AWB_REGIONS, {0, 0, 9, 9, 1});  // which nothing follows
  Put<uint8_t>(early, ANDROID_CONTROL_AF_MODE, {2});
  Put<int64_t>(result, ANDROID_SENSOR_EXPOSURE_TIME, {11});
  Put<int32_t>(result, ANDROID_CONTROL_AE_REGIONS, {0, 0, 5, 5, 1});
  const NativeCameraMetadata settings(request);

  // Three entries remain: exposure time and AE regions, where the result wins over the request,
  // and JPEG quality, which only the request has. The AF mode went out early and the AWB regions
  // are dropped.
  const auto merged = ConvertResultMetadataToZch(&settings, result, &early, /*is_final=*/true, false);
  EXPECT_EQ(merged->GetEntryCount(), 3u);
  EXPECT_THAT(ValuesOf<uint8_t>(*merged, ANDROID_JPEG_QUALITY), ElementsAre(95));
  EXPECT_THAT(ValuesOf<int64_t>(*merged, ANDROID_SENSOR_EXPOSURE_TIME), ElementsAre(11));
  EXPECT_THAT(ValuesOf<int32_t>(*merged, ANDROID_CONTROL_AE_REGIONS), ElementsAre(0, 0, 5, 5, 1));

  // As of a remote camera, which exposes for the region without saying so.
  const auto unmeasured = ConvertResultMetadataToZch(&settings, early, nullptr, /*is_final=*/true, false);
  EXPECT_THAT(ValuesOf<int32_t>(*unmeasured, ANDROID_CONTROL_AE_REGIONS), ElementsAre(0, 0, 9, 9, 1));
  EXPECT_FALSE(unmeasured->Contains(ANDROID_CONTROL_AWB_REGIONS));

  // A part that is not final leaves the settings out, so the AF mode is its one entry.
  EXPECT_EQ(ConvertResultMetadataToZch(&settings, early, nullptr, /*is_final=*/false, false)->GetEntryCount(), 1u);
  // The settings are not merged a second time, so only the result's own two entries stay, without
  // JPEG quality.
  EXPECT_EQ(ConvertResultMetadataToZch(&settings, result, &early, true, /*pass_through=*/true)->GetEntryCount(), 2u);
  EXPECT_DEATH(ConvertResultMetadataToZch(&settings, early, &early, true, false), "must not have the same tag");
}

TEST(MetadataConversionsTest, OnlyCoordinatesAreScaledAndOnlyAtMaximumResolution) {
  const auto metadata = MakeZchMetadata();
  // A region is four coordinates and a weight. The second one is cut short on purpose: its two
  // values must still be scaled, without a read past the end.
  Put<int32_t>(*metadata, ANDROID_CONTROL_AE_REGIONS, {1, 3, 4000, 3000, 7, 10, 10});
  Put<int32_t>(*metadata, rezaz_vendor_tags::kTag0bc, {8, 8, 8, 8, 8, 8, 8, 8, 8});
  Put<float>(*metadata, ANDROID_LENS_INTRINSIC_CALIBRATION, {3, 3, 3, 3, 3});
  ConvertCoordinatesForPixelMode(metadata.get(), CoordinateDirection::kToDefaultResolution);
  EXPECT_EQ(ValuesOf<int32_t>(*metadata, ANDROID_CONTROL_AE_REGIONS)[2], 4000);

  Put<uint8_t>(*metadata, ANDROID_SENSOR_PIXEL_MODE, {1});
  ConvertCoordinatesForPixelMode(metadata.get(), CoordinateDirection::kToDefaultResolution);
  // Halving drops the remainder, so 1 becomes 0 and 3 becomes 1, while the weight 7 stays.
  EXPECT_THAT(ValuesOf<int32_t>(*metadata, ANDROID_CONTROL_AE_REGIONS), ElementsAre(0, 1, 2000, 1500, 7, 5, 5));
  // The pattern repeats after six values: two stay, four are halved, then two stay again.
  EXPECT_THAT(ValuesOf<int32_t>(*metadata, rezaz_vendor_tags::kTag0bc), ElementsAre(8, 8, 4, 4, 4, 4, 8, 8, 4));
  // The fifth value is the skew, which stays as it is.
  EXPECT_THAT(ValuesOf<float>(*metadata, ANDROID_LENS_INTRINSIC_CALIBRATION), ElementsAre(1.5, 1.5, 1.5, 1.5, 3));

  Put<int32_t>(*metadata, ANDROID_SCALER_CROP_REGION, {1, 2, 3, INT32_MAX});
  ConvertCoordinatesForPixelMode(metadata.get(), CoordinateDirection::kToMaximumResolution);
  // Doubling INT32_MAX would overflow, so it is held at the limit.
  EXPECT_THAT(ValuesOf<int32_t>(*metadata, ANDROID_SCALER_CROP_REGION), ElementsAre(2, 4, 6, INT32_MAX));
}

TEST(MetadataConversionsTest, ReadsGainAndActiveCamera) {
  const auto metadata = MakeZchMetadata();
  EXPECT_EQ(GetActivePhysicalCameraId(*metadata, 7), 7u);
  Put<uint8_t>(*metadata, ANDROID_LOGICAL_MULTI_CAMERA_ACTIVE_PHYSICAL_ID, {'1', '2'});  // not terminated
  EXPECT_EQ(GetActivePhysicalCameraId(*metadata, 7), 12u);

  Put<int32_t>(*metadata, ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST, {50});
  // Without a sensitivity, ISO 100 is assumed: 100 * 50 / 100 = 50. With 400 below, the same boost
  // gives 200.
  EXPECT_EQ(GetTotalGain(*metadata), 50);
  Put<int32_t>(*metadata, ANDROID_SENSOR_SENSITIVITY, {400});
  EXPECT_EQ(GetTotalGain(*metadata), 200);
}

TEST(MetadataConversionsTest, TheDebugScanDiesOfDebugTagsOnly) {
  const auto metadata = MakeZchMetadata();
  Put<uint8_t>(*metadata, rezaz_vendor_tags::kFirstPartyCamera, {1});
  // A vendor tag that is not for debugging must pass; the check is that this call returns.
  CheckDebugOnlyTags(*metadata, MetadataKind::kResult, 3);

  const auto& tags = *rezaz_vendor_tags::GetTagMap();
  // The tag must hold bytes to match the Put of a uint8_t below.
  const auto debug =
      std::ranges::find_if(tags, [](const auto& t) { return t.second.is_debug && t.second.type == TYPE_BYTE; });
  ASSERT_NE(debug, tags.end());
  Put<uint8_t>(*metadata, debug->first, {1});
  EXPECT_DEATH(CheckDebugOnlyTags(*metadata, MetadataKind::kResult, 3), "detected from Result, camera_id: 3, tags: ");
}

}  // namespace
}  // namespace rezaz
