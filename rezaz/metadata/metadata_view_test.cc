/*
 * Checks views over a small native source: declared tags come through without a copy, while
 * undeclared reads and writes end the process. A last test covers the access list's flag for
 * overridable tags. Death tests run in a child process, so the view in the parent can serve the
 * next expectation.
 */
#include "rezaz/metadata/metadata_view.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/metadata/native_camera_metadata.h"

namespace rezaz {
namespace {

using ::testing::UnorderedElementsAre;

std::shared_ptr<const CameraMetadata> MakeSource() {
  // Ten int32 values take 40 of the 64 data bytes; the bool and the float fit into their packed
  // entries.
  auto source = std::make_shared<NativeCameraMetadata>(3, 64);
  UpdateMetadataOrDie(ANDROID_CONTROL_MODE, true, source.get());
  UpdateMetadataOrDie(ANDROID_CONTROL_AE_REGIONS, std::vector<int32_t>(10), source.get());
  UpdateMetadataOrDie(ANDROID_CONTROL_ZOOM_RATIO, 2.0f, source.get());
  return source;
}

TEST(MetadataViewTest, ShowsTheDeclaredTagsWithoutCopying) {
  const auto source = MakeSource();
  const auto view =
      std::make_shared<MetadataView>(source, MetadataAccessList({ANDROID_CONTROL_AE_REGIONS, ANDROID_EDGE_MODE}));
  EXPECT_EQ(view->GetEntryData<int32_t>(ANDROID_CONTROL_AE_REGIONS).data(),
            source->GetEntryData<int32_t>(ANDROID_CONTROL_AE_REGIONS).data());
  // Copying a view walks its iterator, so the result has neither the hidden tags nor the declared
  // but absent edge mode.
  EXPECT_THAT(GetTagsFromMetadata(NativeCameraMetadata(*view)), UnorderedElementsAre(ANDROID_CONTROL_AE_REGIONS));
  // Ten values of 4 bytes; the absent edge mode adds nothing.
  EXPECT_EQ(view->GetDataSize(), 40);
  EXPECT_TRUE(view->Find(ANDROID_EDGE_MODE)->AtEnd());
  EXPECT_EQ(MetadataView(source).GetEntryCount(), 3);
  // An empty set hides all three entries, whereas the default list above shows them.
  EXPECT_TRUE(MetadataView(source, MetadataAccessList(absl::flat_hash_set<uint32_t>())).IsEmpty());

  // Counting must not ask the inner view for a tag that it hides.
  EXPECT_EQ(MetadataView(view, MetadataAccessList({ANDROID_CONTROL_AE_REGIONS, ANDROID_CONTROL_MODE})).GetEntryCount(),
            1);
}

TEST(MetadataViewTest, UndeclaredReadsAndAllWritesAreFatal) {
  MetadataView view(MakeSource(), MetadataAccessList({ANDROID_CONTROL_MODE, ANDROID_EDGE_MODE}));
  EXPECT_DEATH(view.GetEntry(ANDROID_CONTROL_ZOOM_RATIO), "inaccessible metadata tag: android.control.zoomRatio");
  EXPECT_DEATH(view.Exists(ANDROID_FLASH_MODE), "inaccessible");
  // Declaring a tag allows reading it, not erasing it.
  EXPECT_DEATH(view.Erase(ANDROID_CONTROL_MODE), "read-only");
  EXPECT_DEATH(UpdateMetadataOrDie(ANDROID_CONTROL_MODE, false, &view), "doesn't support InsertOrUpdate");
}

TEST(MetadataAccessListTest, KnowsWhetherAnOverrideCanTouchIt) {
  // One overridable tag in the list is enough, here the zoom ratio.
  EXPECT_TRUE(MetadataAccessList({ANDROID_CONTROL_MODE, ANDROID_CONTROL_ZOOM_RATIO}).has_overridable_tags);
  EXPECT_FALSE(MetadataAccessList({ANDROID_CONTROL_MODE, ANDROID_CONTROL_AE_MODE}).has_overridable_tags);
}

}  // namespace
}  // namespace rezaz
