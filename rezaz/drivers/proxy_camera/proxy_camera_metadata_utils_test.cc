#include "rezaz/drivers/proxy_camera/proxy_camera_metadata_utils.h"

#include <cstring>

#include "platform/android/services/remote_camera/parcelled_metadata.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

using testing::HasSubstr;

std::shared_ptr<CameraMetadata> MakeMetadata() {
  auto metadata = std::make_shared<CameraMetadataImplementation>();
  UpdateMetadataOrDie(ANDROID_CONTROL_AE_MODE, uint8_t{1}, metadata.get());
  UpdateMetadataOrDie(ANDROID_SCALER_CROP_REGION, std::array{1, 2, 3, 4}, metadata.get());
  UpdateMetadataOrDie(ANDROID_TONEMAP_CURVE_RED, std::vector<float>(128, 0.5f), metadata.get());
  return metadata;
}

// The remote side has a packer of its own.
TEST(ProxyCameraMetadata, BothSidesReadEachOther) {
  ASSERT_OK_AND_ASSIGN(const auto bytes, SerializeMetadata(*MakeMetadata()));
  const platform::MetadataPtr remote = platform::UnparcelMetadata(bytes);
  ASSERT_EQ(get_camera_metadata_entry_count(remote.get()), 3u);
  for (const auto& sent : {bytes, platform::ParcelMetadata(remote.get())}) {
    ASSERT_OK_AND_ASSIGN(const auto metadata, DeserializeMetadata(sent));
    EXPECT_EQ(MetadataToString(*metadata, 2), MetadataToString(*MakeMetadata(), 2));
  }

  ASSERT_OK_AND_ASSIGN(const auto nothing, SerializeMetadata(nullptr));
  EXPECT_EQ(nothing, std::vector<uint8_t>(4, 0));
  ASSERT_OK_AND_ASSIGN(const auto empty, DeserializeMetadata(nothing));
  EXPECT_TRUE(empty->IsEmpty());
}

TEST(ProxyCameraMetadata, MalformedBytesAreRefused) {
  ASSERT_OK_AND_ASSIGN(const auto good, SerializeMetadata(*MakeMetadata()));
  const auto with_word = [&](size_t position, int32_t word) {
    std::vector<uint8_t> bytes = good;
    std::memcpy(bytes.data() + position, &word, sizeof(word));
    return bytes;
  };
  const size_t offset = good.size() - 4;
  for (const auto& [bytes, what] : std::initializer_list<std::pair<std::vector<uint8_t>, const char*>>{
           {{}, "Unable to read blob size"},
           {with_word(0, 8), "metadata blob is malformed, blob.size(8) should be larger than alignment(8)"},
           {with_word(0, -5), "Unable to read blob byte array"},
           {with_word(0, 1 << 30), "Unable to read blob byte array"},
           {with_word(4, 1), "Unsupported blob type: 1"},
           {with_word(offset, -1), "metadata offset(-1) should be less than alignment(8)"},
           {with_word(offset, 5), "metadata offset(5)"},  // would end behind the blob
           {with_word(offset, 8), "metadata offset(8)"},
           {with_word(offset, 0), "metadata allocation and copy failed"},
           {{good.begin(), good.end() - 8}, "Unable to read"},
       }) {
    const Status status = DeserializeMetadata(bytes).status();
    EXPECT_FALSE(status.ok()) << what;
    EXPECT_THAT(std::string(status.message()), HasSubstr(what));
  }
}

// The platform's buffer takes vendor tags of any type from outside.
TEST(ProxyCameraMetadata, EntriesThatMeanNothingHereAreLeftOut) {
  constexpr uint32_t kForeignTag = 0x8F000001;
  const auto metadata = platform::MetadataPtr(allocate_camera_metadata(4, 64));
  const int32_t value = 7;
  ASSERT_EQ(add_camera_metadata_entry(metadata.get(), ANDROID_SENSOR_SENSITIVITY, &value, 1), 0);
  ASSERT_EQ(add_camera_metadata_entry(metadata.get(), ANDROID_SENSOR_ORIENTATION, &value, 1), 0);
  std::vector<uint8_t> bytes = platform::ParcelMetadata(metadata.get());
  const uint32_t tag = ANDROID_SENSOR_ORIENTATION;
  const auto found = std::search(bytes.begin(), bytes.end(), reinterpret_cast<const uint8_t*>(&tag),
                                 reinterpret_cast<const uint8_t*>(&tag) + sizeof(tag));
  ASSERT_NE(found, bytes.end());
  std::memcpy(&*found, &kForeignTag, sizeof(kForeignTag));
  ASSERT_OK_AND_ASSIGN(const auto read, DeserializeMetadata(bytes));
  EXPECT_EQ(read->GetEntryCount(), 1u);
  EXPECT_EQ(read->GetFirst<int32_t>(ANDROID_SENSOR_SENSITIVITY), 7);
}

}  // namespace
}  // namespace rezaz
