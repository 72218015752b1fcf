#include "rezaz/api/metadata/camera_metadata.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>
#include <thread>
#include <vector>

#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"

namespace rezaz {
namespace {

using Integers = CameraMetadata::Entry<int32_t>;
using ::testing::Each;
using ::testing::ElementsAreArray;

TEST(MetadataEntryTest, SharesOnlyLargeValuesThatHaveAnOwner) {
  const auto values = std::make_shared<std::vector<int32_t>>(std::vector{1, 2, 3, 4, 5, 6, 7});
  EXPECT_NE(Integers(6, values->data(), values).data(), values->data());
  EXPECT_NE(Integers(7, values->data()).data(), values->data());

  Integers shared(7, values->data(), values);
  EXPECT_EQ(shared.data(), values->data());
  EXPECT_EQ(shared, Integers(7, values->data()));
  const Integers moved = std::move(shared);
  EXPECT_TRUE(shared.empty());
  EXPECT_THAT(moved, ElementsAreArray(*values));

  EXPECT_DEATH(Integers(1, nullptr), "nonzero size and null data");
  EXPECT_DEATH(moved[7], "index < size");
}

TEST(CameraMetadataImplementationTest, KeepsItsOwnCopyOfSharedValues) {
  const auto values = std::make_shared<std::vector<int32_t>>(7, 1);
  CameraMetadataImplementation metadata;
  metadata.InsertOrUpdate(rezaz_vendor_tags::kHistogramLuma, Integers(7, values->data(), values), TYPE_INT32);
  (*values)[0] = 2;
  EXPECT_THAT(metadata.GetEntryData<int32_t>(rezaz_vendor_tags::kHistogramLuma), Each(1));
}

TEST(CameraMetadataImplementationTest, CanBeReadWhileAnotherThreadFillsIt) {
  CameraMetadataImplementation metadata;
  std::jthread writer([&] {
    for (int32_t size = 1; size <= 500; ++size) {
      const std::vector<int32_t> values(size, size);
      metadata.InsertOrUpdate(rezaz_vendor_tags::kHistogramLuma + size % 4, Integers(size, values.data()), TYPE_INT32);
    }
  });
  for (int pass = 0; pass < 200; ++pass) {
    for (const auto& [tag, entry] : metadata) EXPECT_THAT(std::get<Integers>(entry), Each(GetEntryValueCount(entry)));
  }
}

TEST(MetadataTextTest, NamesTagsAndValues) {
  EXPECT_EQ(MetadataTagToStringSafe(rezaz_vendor_tags::kMulticamState), "com.vorivu.rezaz.MulticamState");
  EXPECT_EQ(MetadataTagToStringSafe(0x1ffff), "unknown tag 0x0001ffff");
  EXPECT_EQ(MetadataEnumToString(ANDROID_TONEMAP_MODE, 3), "ANDROID_TONEMAP_MODE_GAMMA_VALUE");
  EXPECT_EQ(MetadataEnumToString(ANDROID_TONEMAP_MODE, 9),
            "camera_metadata_enum_android_tonemap_mode unmapped value: 0x9");

  const int32_t range[] = {15, 30};
  CameraMetadataImplementation metadata;
  metadata.InsertOrUpdate(ANDROID_CONTROL_AE_TARGET_FPS_RANGE, Integers(2, range), kNoMetadataType);
  EXPECT_EQ(MetadataToString(metadata, 1, 2), "  android.control.aeTargetFpsRange: int32[2] 15 30\n");
}

TEST(VendorTagsTest, NumbersAndNamesAreUnique) {
  std::set<std::string_view> names;
  size_t count = 0;
  for (const rezaz_vendor_tags::TagSection& section : rezaz_vendor_tags::kTagSections) {
    for (const rezaz_vendor_tags::VendorTagInfo& info : section.tags) {
      EXPECT_TRUE(names.insert(info.name).second) << info.name;
      EXPECT_EQ(info.tag >> 16, section.tags.front().tag >> 16) << info.name;
      ++count;
    }
  }
  EXPECT_EQ(rezaz_vendor_tags::GetTagMap()->size(), count);
}

}  // namespace
}  // namespace rezaz
