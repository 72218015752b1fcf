#include "rezaz/metadata/camera_metadata_utils.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/metadata/overridable_tag_data.h"
#include "rezaz/metadata/tonemap_metadata.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

TEST(MetadataWritersTest, FlattenTheProgramsValues) {
  CameraMetadataImplementation metadata;
  EXPECT_OK(UpdateMetadataRect(ANDROID_SCALER_CROP_REGION, Rect(10, 20, 110, 220), &metadata));
  EXPECT_OK(UpdateMetadata(ANDROID_JPEG_GPS_PROCESSING_METHOD, std::string("ab"), &metadata));
  EXPECT_OK(UpdateMetadata(ANDROID_JPEG_AVAILABLE_THUMBNAIL_SIZES, std::vector<Size>{{1, 2}, {3, 4}}, &metadata));
  EXPECT_OK(UpdateMetadataIfAllowed(ANDROID_EDGE_MODE, true, {ANDROID_FLASH_MODE}, &metadata));
  EXPECT_THAT(UpdateMetadata(ANDROID_EDGE_MODE, true, nullptr),
              StatusIs(StatusCode::kInvalidArgument, "metadata is nullptr!"));

  EXPECT_THAT(metadata.GetEntryData<int32_t>(ANDROID_SCALER_CROP_REGION), ElementsAre(10, 20, 100, 200));
  EXPECT_THAT(metadata.GetEntryData<uint8_t>(ANDROID_JPEG_GPS_PROCESSING_METHOD), ElementsAre('a', 'b', 0));
  EXPECT_THAT(metadata.GetEntryData<int32_t>(ANDROID_JPEG_AVAILABLE_THUMBNAIL_SIZES), ElementsAre(1, 2, 3, 4));
  EXPECT_FALSE(metadata.Exists(ANDROID_EDGE_MODE));
}

TEST(MetadataWritersTest, AnEmptyEntryIsNoValue) {
  CameraMetadataImplementation from;
  UpdateMetadataOrDie(ANDROID_TONEMAP_CURVE_RED, std::vector<PointF>(), &from);
  UpdateMetadataOrDie(ANDROID_EDGE_MODE, true, &from);
  EXPECT_THAT(GetMetadataEntryValue<float>(ANDROID_TONEMAP_CURVE_RED, from),
              StatusIs(StatusCode::kInvalidArgument, HasSubstr("empty")));
  EXPECT_THAT(GetMetadataEntryValue<float>(uint32_t{ANDROID_EDGE_MODE}, from),
              StatusIs(StatusCode::kInvalidArgument, HasSubstr("byte")));

  CameraMetadataImplementation to;
  for (uint32_t tag : {ANDROID_TONEMAP_CURVE_RED, ANDROID_EDGE_MODE, ANDROID_FLASH_MODE})
    CopyMetadataTag(tag, from, &to);
  EXPECT_THAT(GetTagsFromMetadata(to), ElementsAre(ANDROID_EDGE_MODE));
  EXPECT_OK(CopyAllMetadata(from, &to));
  EXPECT_EQ(to.GetEntryCount(), 2);
}

TEST(TonemapMetadataTest, ReadsCurvesOnlyForTheModeThatHasThem) {
  CameraMetadataImplementation request;
  const auto read_with_mode = [&](uint8_t mode) {
    UpdateMetadataOrDie(ANDROID_TONEMAP_MODE, mode, &request);
    return TonemapMetadata::FromRequest(request);
  };
  EXPECT_THAT(TonemapMetadata::FromRequest(request),
              StatusIs(StatusCode::kInvalidArgument, HasSubstr("ANDROID_TONEMAP_MODE does not exist")));
  UpdateMetadataOrDie(ANDROID_TONEMAP_CURVE_RED, std::array{0.0f, 0.1f, 1.0f, 0.9f, 7.0f}, &request);
  UpdateMetadataOrDie(ANDROID_TONEMAP_CURVE_GREEN, PointF(0.5f, 0.6f), &request);
  EXPECT_THAT(read_with_mode(ANDROID_TONEMAP_MODE_FAST)->curve_red, IsEmpty());
  EXPECT_THAT(read_with_mode(ANDROID_TONEMAP_MODE_GAMMA_VALUE),
              StatusIs(StatusCode::kInvalidArgument, "ANDROID_TONEMAP_MODE 3 is not supported"));
  EXPECT_THAT(read_with_mode(ANDROID_TONEMAP_MODE_CONTRAST_CURVE),
              StatusIs(StatusCode::kInvalidArgument, HasSubstr("ANDROID_TONEMAP_CURVE_ 1245184")));

  UpdateMetadataOrDie(ANDROID_TONEMAP_CURVE_BLUE, 1.0f, &request);
  CameraMetadataImplementation result;
  read_with_mode(ANDROID_TONEMAP_MODE_CONTRAST_CURVE)->WriteTo(&result);
  EXPECT_THAT(result.GetEntryData<float>(ANDROID_TONEMAP_CURVE_RED), ElementsAre(0.0f, 0.1f, 1.0f, 0.9f));
  EXPECT_THAT(result.GetEntryData<float>(ANDROID_TONEMAP_CURVE_GREEN), ElementsAre(0.5f, 0.6f));
  EXPECT_THAT(result.GetEntryData<float>(ANDROID_TONEMAP_CURVE_BLUE), IsEmpty());
}

TEST(OverridableTagDataTest, OnlyZoomOverridesTags) {
  CameraMetadataImplementation request;
  for (const std::vector<int32_t>& values : {std::vector<int32_t>{}, {0}, {7}}) {
    UpdateMetadataOrDie(ANDROID_CONTROL_SETTINGS_OVERRIDE, values, &request);
    EXPECT_EQ(GetOverridableTagData(request), nullptr);
  }
  UpdateMetadataOrDie(ANDROID_CONTROL_SETTINGS_OVERRIDE, 1, &request);
  EXPECT_THAT(GetOverridableTagData(request)->tags, ::testing::Contains(ANDROID_CONTROL_ZOOM_RATIO));
}

}  // namespace
}  // namespace rezaz
