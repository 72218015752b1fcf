/*
 * Runs the same expectations on the native store and on the growing one through their common
 * interface, then covers what is particular to the native store: fixed capacity, passing buffers
 * on, and filtering buffers from outside. The shared tests start with three entries in a known
 * order. Fatal cases run in a child process, so the expectations after them see an unchanged
 * store.
 */
#include "rezaz/metadata/native_camera_metadata.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;
using ::testing::ElementsAreArray;
using ::testing::IsEmpty;

// The three tags cover different layouts: a byte that fits into the packed entry, a list of
// varying length, and a single int64 that needs 8 bytes of the data section.
constexpr uint32_t kByteTag = ANDROID_CONTROL_MODE;
constexpr uint32_t kListTag = ANDROID_CONTROL_AE_REGIONS;
constexpr uint32_t kTimeTag = ANDROID_SENSOR_EXPOSURE_TIME;
// Seven values take 28 bytes, which the packed layout pads to 32, so that plain and padded sizes
// differ.
const std::vector<int32_t> kLongList = {1, 2, 3, 4, 5, 6, 7};

// The order of the inserts matters, as tests compare the order of iteration.
void Fill(CameraMetadata& metadata) {
  UpdateMetadataOrDie(kByteTag, uint8_t{1}, &metadata);
  UpdateMetadataOrDie(kListTag, kLongList, &metadata);
  UpdateMetadataOrDie(kTimeTag, int64_t{9}, &metadata);
}

std::vector<uint32_t> TagsInOrder(const CameraMetadata& metadata) {
  std::vector<uint32_t> tags;
  for (const auto& [tag, entry] : metadata) tags.push_back(tag);
  return tags;
}

// Both stores stand behind one interface, and must not differ in it.
class MetadataStoreTest : public ::testing::TestWithParam<bool> {
 protected:
  MetadataStoreTest() { Fill(store_); }

  // Leaves one entry and some data spare after Fill, so the lists can change size without reaching
  // the capacity.
  NativeCameraMetadata native_{4, 128};
  CameraMetadataImplementation growing_;
  // Must come after both stores, which it refers to. The constructor fills only the chosen one.
  CameraMetadata& store_ = GetParam() ? static_cast<CameraMetadata&>(native_) : growing_;
};
INSTANTIATE_TEST_SUITE_P(, MetadataStoreTest, ::testing::Bool(),
                         [](const auto& info) { return info.param ? "Native" : "Growing"; });

TEST_P(MetadataStoreTest, UpdatesAndErasesInPlace) {
  EXPECT_EQ(store_.GetDataSize(), 1 + 28 + 8);
  // The byte lies in its packed entry and adds nothing; the 28 bytes of the list are padded to 32.
  EXPECT_EQ(GetRequiredDataCapacity(store_), 32 + 8);
  EXPECT_EQ(store_.InsertOrUpdate(kListTag, MakeEntry(std::pair(8, 9)), TYPE_INT32), InsertOrUpdateResult::kUpdated);
  EXPECT_TRUE(store_.Erase(kByteTag));
  EXPECT_FALSE(store_.Erase(kByteTag));
  EXPECT_TRUE(store_.Find(kByteTag)->AtEnd());
  // kNoMetadataType leaves the type to the entry itself; it must still suit the tag, as
  // MisuseIsFatal shows.
  EXPECT_EQ(store_.InsertOrUpdate(kByteTag, MakeEntry(true), kNoMetadataType), InsertOrUpdateResult::kInserted);

  // Shrinking the list kept its position, while the erased tag came back at the end.
  EXPECT_THAT(TagsInOrder(store_), ElementsAre(kListTag, kTimeTag, kByteTag));
  EXPECT_THAT(store_.GetEntryData<int32_t>(kListTag), ElementsAre(8, 9));
  EXPECT_THAT(store_.GetEntryData<int64_t>(kTimeTag), ElementsAre(9));
  // Reading with another type gives an empty result and is not fatal.
  EXPECT_THAT(store_.GetEntryData<float>(kTimeTag), IsEmpty());
  EXPECT_TRUE(store_.Find(kListTag)->Equals(*store_.Begin()));
  EXPECT_TRUE(store_.Find(kTimeTag)->NotEquals(*store_.Begin()));
}

TEST_P(MetadataStoreTest, AnEntryFollowsEveryChangeOfValueAndSize) {
  // Starting from seven values: same count, shrink, same count of one, empty, grow from nothing,
  // same count of two, and back to seven.
  const std::vector<int32_t> kLists[] = {{7, 6, 5, 4, 3, 2, 1}, {8}, {9}, {}, {1, 2}, {3, 4}, kLongList};
  for (const std::vector<int32_t>& list : kLists) {
    UpdateMetadataOrDie(kListTag, list, &store_);
    // Rewritten in each round and read back below, to show that resizing the list does not disturb
    // its neighbour.
    UpdateMetadataOrDie(kTimeTag, std::ssize(list), &store_);
    EXPECT_THAT(store_.GetEntryData<int32_t>(kListTag), ElementsAreArray(list));
    EXPECT_EQ(store_.GetEntry(kListTag), MakeEntry(list));
    EXPECT_THAT(store_.GetEntryData<int64_t>(kTimeTag), ElementsAre(list.size()));
  }
}

TEST_P(MetadataStoreTest, MisuseIsFatal) {
  EXPECT_DEATH(UpdateMetadataOrDie(kTimeTag, 1.0, &store_), "Mismatched tag type");
  EXPECT_DEATH(store_.InsertOrUpdate(kListTag, MakeEntry(1.0f), kNoMetadataType), "Mismatched tag type");
  // Here the entry contradicts the type passed with it, which is noticed before the tag's own type
  // is looked at.
  EXPECT_DEATH(store_.InsertOrUpdate(kListTag, MakeEntry(1), TYPE_FLOAT), "Invalid entry variant");
  EXPECT_DEATH(store_.InsertOrUpdate(0x1ffff, MakeEntry(1), TYPE_INT32), "Unknown tag");
  store_.Finalize();
  EXPECT_DEATH(store_.InsertOrUpdate(kListTag, MakeEntry(1), TYPE_INT32), "after the metadata is finalized");
  EXPECT_DEATH(store_.Erase(kListTag), "after the metadata is finalized");
  // Clearing is still allowed after Finalize, unlike inserting and erasing.
  store_.Clear();
  EXPECT_TRUE(store_.IsEmpty());
}

TEST_P(MetadataStoreTest, ConvertsToABufferOfExactSize) {
  const NativeCameraMetadata copy(store_);
  EXPECT_EQ(MetadataToString(copy), MetadataToString(store_));
  // The compact size is what the contents need, so equality means no spare capacity.
  EXPECT_EQ(get_camera_metadata_size(copy.GetRawCameraMetadata()),
            get_camera_metadata_compact_size(copy.GetRawCameraMetadata()));
}

TEST(NativeCameraMetadataTest, NeverGrows) {
  // With a data capacity of 0 no buffer is made, and the 5 is ignored. The first write then
  // allocates one entry and 32 data bytes, so a second tag does not fit.
  NativeCameraMetadata metadata(5, 0);
  EXPECT_EQ(metadata.GetRawCameraMetadata(), nullptr);
  EXPECT_TRUE(metadata.Begin()->AtEnd());
  UpdateMetadataOrDie(kListTag, kLongList, &metadata);
  EXPECT_DEATH(UpdateMetadataOrDie(kByteTag, true, &metadata), "size overflow, tag: android.control.mode");
  EXPECT_DEATH(metadata.Append(NativeCameraMetadata(metadata)), "Failed to append");
  // The list is large enough for its entry to point into the buffer instead of holding the values.
  EXPECT_DEATH(metadata.InsertOrUpdate(kListTag, metadata.GetEntry(kListTag), TYPE_INT32), "same metadata buffer");
}

TEST(NativeCameraMetadataTest, HandsItsBufferOnWithoutCopying) {
  CameraMetadata::Entry<int32_t> survivor;
  {
    // Exactly what Fill needs: three entries and 32 + 8 data bytes.
    NativeCameraMetadata source(3, 40);
    Fill(source);
    NativeCameraMetadata appended;
    ASSERT_EQ(appended.Append(source), 0);
    const int32_t* values = appended.GetEntryData<int32_t>(kListTag).data();

    NativeCameraMetadata moved(std::move(appended));
    // The released buffer goes straight to a new owner, so nothing is left to free here.
    const NativeCameraMetadata adopted = NativeCameraMetadata::Adopt(moved.Release());
    EXPECT_FALSE(appended.Exists(kListTag));
    EXPECT_FALSE(moved.Exists(kListTag));
    // Shares the storage of `adopted`, and so keeps the values readable after the block has
    // destroyed it.
    survivor = adopted.GetEntryData<int32_t>(kListTag);
    EXPECT_EQ(survivor.data(), values);
  }
  EXPECT_THAT(survivor, ElementsAreArray(kLongList));
}

// Any of these would end the process when the settings are copied into another store.
TEST(NativeCameraMetadataTest, DropsUnknownMistypedAndRepeatedEntriesFromOutside) {
  NativeCameraMetadata settings(6, 64);
  Fill(settings);
  camera_metadata_t* raw = settings.Release();
  const uint8_t other_mode = 2;
  // The platform call does not look for duplicates, so these become entries 3, 4 and 5 with a tag
  // that is already present.
  for (int i = 0; i < 3; ++i) ASSERT_EQ(add_camera_metadata_entry(raw, kByteTag, &other_mode, 1), 0);
  // A packed entry is four words: tag, count, an inline value and the type.
  const auto retag = [&](size_t index, uint32_t tag) {
    camera_metadata_entry_t entry;
    ASSERT_EQ(get_camera_metadata_entry(raw, index, &entry), 0);
    // A single byte is stored inline, so its data pointer is at the third word, and two words back
    // is the tag.
    entry.data.i32[-2] = static_cast<int32_t>(tag);
  };
  // Entry 3 now has an unknown tag, entry 4 a tag that wants a float while holding a byte, and
  // entry 5 stays a repetition.
  retag(3, 0x9999'0000);
  retag(4, ANDROID_CONTROL_ZOOM_RATIO);

  const NativeCameraMetadata received = NativeCameraMetadata::Adopt(raw);
  EXPECT_THAT(TagsInOrder(received), ElementsAre(kByteTag, kListTag, kTimeTag));
  // The first of the repeated entries wins: 1 from Fill, not the 2 added later.
  EXPECT_THAT(received.GetEntryData<uint8_t>(kByteTag), ElementsAre(1));
  EXPECT_FALSE(received.Exists(ANDROID_CONTROL_ZOOM_RATIO));
}

}  // namespace
}  // namespace rezaz
