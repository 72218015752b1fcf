/*
 * Checks a packed metadata buffer against plain vectors, through random edits, appending and
 * cloning, and the refusal of truncated or damaged bytes. ReadAll turns a buffer into tags with
 * their value bytes, so two buffers compare equal whatever their spare capacity. BytesOf and
 * Receive form a round trip: one flattens a buffer, the other makes a checked copy of the bytes
 * and yields null when they are refused.
 */
#include "platform/android/metadata/camera_metadata.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <cstring>
#include <memory>
#include <random>
#include <utility>
#include <vector>

namespace {

using Buffer =
    std::unique_ptr<camera_metadata_t, decltype([](camera_metadata_t* buffer) { free_camera_metadata(buffer); })>;
using Contents = std::vector<std::pair<uint32_t, std::vector<uint8_t>>>;

Contents ReadAll(const camera_metadata_t* buffer) {
  Contents contents;
  camera_metadata_ro_entry_t entry;
  for (size_t index = 0; get_camera_metadata_ro_entry(buffer, index, &entry) == 0; ++index) {
    // The count is in elements, so it is scaled by the width of the type: four int32 values give
    // 16 bytes.
    const size_t size = entry.count * camera_metadata_type_size[entry.type];
    contents.emplace_back(entry.tag, std::vector<uint8_t>(entry.data.u8, entry.data.u8 + size));
  }
  return contents;
}

Buffer MakeSample() {
  // The capacity fits exactly. The single byte stays inside its entry, four int32 values take 16
  // bytes and one int64 takes 8, which makes 24.
  Buffer buffer(allocate_camera_metadata(3, 24));
  const uint8_t mode = 1;
  const int32_t crop[] = {1, 2, 3, 4};
  const int64_t exposure = 5;
  EXPECT_EQ(add_camera_metadata_entry(buffer.get(), ANDROID_CONTROL_MODE, &mode, 1), 0);
  EXPECT_EQ(add_camera_metadata_entry(buffer.get(), ANDROID_SCALER_CROP_REGION, crop, 4), 0);
  EXPECT_EQ(add_camera_metadata_entry(buffer.get(), ANDROID_SENSOR_EXPOSURE_TIME, &exposure, 1), 0);
  return buffer;
}

std::vector<uint8_t> BytesOf(const Buffer& buffer) {
  const auto* begin = reinterpret_cast<const uint8_t*>(buffer.get());
  return {begin, begin + get_camera_metadata_size(buffer.get())};
}

Buffer Receive(const std::vector<uint8_t>& bytes) {
  return Buffer(
      allocate_copy_camera_metadata_checked(reinterpret_cast<const camera_metadata_t*>(bytes.data()), bytes.size()));
}

// The buffer is small enough to run out of entries and of data again and again.
TEST(PackedMetadataTest, BehavesLikeAListUnderRandomEdits) {
  constexpr uint32_t kTags[] = {ANDROID_CONTROL_MODE, ANDROID_SCALER_CROP_REGION, ANDROID_JPEG_GPS_COORDINATES};
  const Buffer buffer(allocate_camera_metadata(8, 96));
  Contents expected;
  std::mt19937 random(1);
  int refusals = 0;
  for (int step = 0; step < 5000; ++step) {
    // Three of the possible indices lie past the end. A refused add therefore falls through to a
    // delete or an update of an entry that does not exist, and that must fail too.
    const size_t index = random() % (expected.size() + 3);
    const bool is_new = index >= expected.size();
    const uint32_t tag = is_new ? kTags[random() % 3] : expected[index].first;
    const size_t count = random() % 7;
    const std::vector<uint8_t> values(count * camera_metadata_type_size[get_camera_metadata_tag_type(tag)], step % 256);
    if (is_new && add_camera_metadata_entry(buffer.get(), tag, values.data(), count) == 0) {
      expected.emplace_back(tag, values);
    } else if (random() % 4 == 0 && delete_camera_metadata_entry(buffer.get(), index) == 0) {
      expected.erase(expected.begin() + index);
    } else if (update_camera_metadata_entry(buffer.get(), index, values.data(), count, nullptr) == 0) {
      expected[index].second = values;
    } else {
      ++refusals;
    }
    // This runs after refusals as well, because a refused edit must leave the contents as they
    // were.
    ASSERT_EQ(ReadAll(buffer.get()), expected) << step;
    ASSERT_EQ(validate_camera_metadata_structure(buffer.get(), nullptr), 0) << step;
  }
  EXPECT_GT(refusals, 0);
  EXPECT_LT(refusals, 2500);
}

TEST(PackedMetadataTest, AppendsClonesAndFinds) {
  const Buffer sample = MakeSample();
  const Buffer twice(allocate_camera_metadata(20, 64));
  EXPECT_EQ(append_camera_metadata(twice.get(), sample.get()), 0);
  EXPECT_EQ(append_camera_metadata(twice.get(), sample.get()), 0);
  // Two copies use 48 of the 64 data bytes. The third needs 24 and finds 16, although 14 entries
  // are still free.
  EXPECT_NE(append_camera_metadata(twice.get(), sample.get()), 0);

  const Buffer clone(clone_camera_metadata(twice.get()));
  EXPECT_EQ(get_camera_metadata_size(clone.get()), get_camera_metadata_compact_size(twice.get()));
  const Contents contents = ReadAll(clone.get());
  ASSERT_EQ(contents.size(), 6);
  EXPECT_EQ(Contents(contents.begin() + 3, contents.end()), ReadAll(sample.get()));

  camera_metadata_ro_entry_t entry;
  ASSERT_EQ(find_camera_metadata_ro_entry(clone.get(), ANDROID_SCALER_CROP_REGION, &entry), 0);
  // The tag occurs at index 1 and again at index 4, and the search has to report the first.
  EXPECT_EQ(entry.index, 1);
  EXPECT_EQ(find_camera_metadata_ro_entry(clone.get(), ANDROID_EDGE_MODE, &entry), -ENOENT);
  EXPECT_NE(add_camera_metadata_entry(twice.get(), 0x12345678, nullptr, 0), 0);
  // At 16 bytes an entry, this count multiplies to exactly zero in size_t, so the size calculation
  // has to notice the overflow.
  EXPECT_EQ(allocate_camera_metadata(SIZE_MAX / 16 + 1, 0), nullptr);
}

TEST(PackedMetadataTest, RefusesABufferThatIsCutShort) {
  std::vector<uint8_t> bytes = BytesOf(MakeSample());
  EXPECT_EQ(ReadAll(Receive(bytes).get()), ReadAll(MakeSample().get()));
  while (!bytes.empty()) {
    bytes.pop_back();
    EXPECT_EQ(Receive(bytes), nullptr) << bytes.size();
  }
}

// Sizes, counts, offsets and types: every word up to the data area but the one that holds the first entry's value.
TEST(PackedMetadataTest, RefusesADamagedStructure) {
  constexpr size_t kWordsBeforeData = 8 + 3 * 4;
  constexpr size_t kInlineValueWord = 8 + 2;
  for (size_t word = 0; word < kWordsBeforeData; ++word) {
    // Four times 0x40000005 wraps to 20 in 32 bits, the same as four times 5, so a size check in
    // wrapping 32-bit arithmetic would be fooled.
    for (uint32_t damage : {0x7u, 0x4000'0005u, 0x7fff'fff9u}) {
      std::vector<uint8_t> bytes = BytesOf(MakeSample());
      std::memcpy(&bytes[word * sizeof(damage)], &damage, sizeof(damage));
      EXPECT_EQ(Receive(bytes) != nullptr, word == kInlineValueWord) << "word " << word << " = " << damage;
    }
  }
}

TEST(PackedMetadataTest, NamesItsTags) {
  EXPECT_STREQ(get_camera_metadata_section_name(ANDROID_SENSOR_INFO_WHITE_LEVEL), "android.sensor.info");
  EXPECT_STREQ(get_camera_metadata_tag_name(ANDROID_CONTROL_AE_TARGET_FPS_RANGE), "aeTargetFpsRange");
  EXPECT_EQ(get_camera_metadata_tag_type(ANDROID_CONTROL_AE_COMPENSATION_STEP), TYPE_RATIONAL);
  // In turn: an unused index in a listed section, an index past the 64 slots, a section past the
  // table, and a number with both halves out of range.
  for (uint32_t unknown : {0x1001du, 0x1ffffu, 0x7fff0000u, 0xffffffffu}) {
    EXPECT_EQ(get_camera_metadata_tag_name(unknown), nullptr);
    EXPECT_EQ(get_camera_metadata_tag_type(unknown), -1);
  }
}

}  // namespace
