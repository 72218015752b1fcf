/*
 * Exercises `HalCameraMetadata` on real platform buffers: growth and shrinkage, appending, and the
 * type rules for tags. Buffers mostly start with no capacity, so that the first writes already
 * have to reallocate. The last test registers a tag with the `VendorTagManager` instance, so its
 * refused lists must come before the accepted one.
 */
#include "platform/camera_framework/hal_camera_metadata.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

#include "platform/camera_framework/vendor_tag_manager.h"

namespace android::vorivu_camera_hal {
namespace {

using ::testing::ElementsAre;
using ::testing::ElementsAreArray;

// Copies the values, so that the result outlives later changes to the metadata.
template <typename T>
std::vector<T> ValuesOf(const HalCameraMetadata& metadata, uint32_t tag) {
  const auto values = metadata.Get<T>(tag);
  return {values.begin(), values.end()};
}

TEST(HalCameraMetadataTest, GrowsAndShrinksWithoutLosingOtherEntries) {
  const auto metadata = HalCameraMetadata::Create(0, 0);
  ASSERT_EQ(metadata->Set<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME, 33), OK);
  // One int32 fits into the entry record, 5 need the data section, 500 force a reallocation, 0
  // leaves an empty entry, and 10 fill that entry again.
  for (const size_t count : {1, 5, 500, 0, 10}) {
    const std::vector<int32_t> values(count, count);
    ASSERT_EQ(metadata->Set<int32_t>(ANDROID_CONTROL_AE_REGIONS, values), OK);
    // From values that lie in the buffer, which the write may move.
    ASSERT_EQ(metadata->Set(ANDROID_CONTROL_AF_REGIONS, metadata->Get<int32_t>(ANDROID_CONTROL_AE_REGIONS)), OK);
    EXPECT_THAT(ValuesOf<int32_t>(*metadata, ANDROID_CONTROL_AF_REGIONS), ElementsAreArray(values));
    EXPECT_EQ(validate_camera_metadata_structure(metadata->GetRawCameraMetadata(), nullptr), OK);
  }
  EXPECT_THAT(ValuesOf<int64_t>(*metadata, ANDROID_SENSOR_EXPOSURE_TIME), ElementsAre(33));
  // Exposure time and the two regions: each round updated its entries in place, even the empty
  // ones, instead of adding more.
  EXPECT_EQ(metadata->GetEntryCount(), 3u);
}

TEST(HalCameraMetadataTest, AppendedValuesWin) {
  const auto first = HalCameraMetadata::Create(0, 0), second = HalCameraMetadata::Create(0, 0);
  first->Set<int32_t>(ANDROID_SENSOR_SENSITIVITY, 100);
  first->Set<uint8_t>(ANDROID_JPEG_QUALITY, 90);
  second->Set<int32_t>(ANDROID_SENSOR_SENSITIVITY, 200);
  ASSERT_EQ(first->Append(second->GetRawCameraMetadata()), OK);
  // The shared sensitivity tag was replaced; without the erasing in `Append` there would be 3
  // entries.
  EXPECT_EQ(first->GetEntryCount(), 2u);
  EXPECT_THAT(ValuesOf<int32_t>(*first, ANDROID_SENSOR_SENSITIVITY), ElementsAre(200));
}

TEST(HalCameraMetadataTest, TakesOnlyKnownTagsWithTheirOwnType) {
  constexpr uint32_t kTag = 0x90000000;
  VendorTagManager& tags = VendorTagManager::GetInstance();
  const auto metadata = HalCameraMetadata::Create(1, 8);
  // The platform declares this tag as int32, so a float is refused even though the entry does not
  // exist yet.
  EXPECT_EQ(metadata->Set(ANDROID_SENSOR_SENSITIVITY, 1.0f), -EINVAL);

  const VendorTag own = {kTag, "Gain", CameraMetadataType::kFloat};
  // Both lists pair the acceptable `own` with a tag that must be refused, so the `Set` after them
  // shows whether `own` slipped in.
  EXPECT_EQ(tags.AddTags({{"test", {own, {kOutputIntent, "Clash", CameraMetadataType::kFloat}}}}), -EINVAL);
  EXPECT_EQ(tags.AddTags({{"test", {own, {ANDROID_JPEG_QUALITY, "Platform"}}}}), -EINVAL);
  EXPECT_EQ(metadata->Set(kTag, 1.0f), -EINVAL) << "a refused list adds nothing";

  ASSERT_EQ(tags.AddTags({{"test", {own}}}), OK);
  EXPECT_EQ(metadata->Set(kTag, 1.0f), OK);
  // The entry exists as a float, and reading it as another type gives nothing rather than
  // reinterpreted bytes.
  EXPECT_TRUE(metadata->Get<int32_t>(kTag).empty());
  EXPECT_STREQ(get_camera_metadata_tag_name(kTag), "Gain");
}

}  // namespace
}  // namespace android::vorivu_camera_hal
