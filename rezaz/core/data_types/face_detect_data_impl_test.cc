/*
 * Checks which tags each mode publishes and how faces, heads and a cat end up in the lists. Both
 * tests complete a payload with the same made-up detections and read the metadata back. The
 * shutter notification among them is signalled beforehand, since the extended mode would otherwise
 * wait for it.
 */
#include "rezaz/core/data_types/face_detect_data_impl.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/metadata/vendor_tags.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;
using rezaz_api::DetectedFace;
using testing::ElementsAre;

constexpr uint8_t kOff = ANDROID_STATISTICS_FACE_DETECT_MODE_OFF;
constexpr uint8_t kSimple = ANDROID_STATISTICS_FACE_DETECT_MODE_SIMPLE;
constexpr uint8_t kFull = ANDROID_STATISTICS_FACE_DETECT_MODE_FULL;

// Face 5 is also listed as a head, to be dropped as a duplicate, while head 9 has no face. The cat
// borrows the face's age, and the fractions in the rectangle and score show how they are cut.
FaceDetections MakeDetections() {
  const DetectedFace face = {.id = 5,
                             .landmarks = {{1, 2, 3}, {4, 5, 6}, {7, 8, 9}, {10, 11, 12}},
                             .rectangle = {1.9f, 2, 30, 40},
                             .score = 87.5f,
                             .attributes = {{rezaz_api::FaceAttributeType::kAge, 0.5f, 33}}};
  const DetectedFace cat = {.id = 8, .attributes = face.attributes};
  auto shutter = std::make_shared<ShutterNotification>(0, std::nullopt, Milliseconds(10), SensorFrameTiming(), 0, 0);
  shutter->SignalWithCurrentTimeIfPending();
  return {.faces = {face}, .heads = {face, {.id = 9}}, .cats = {cat}, .shutter_notification = shutter};
}

TEST(FaceDetectDataImplTest, TheModeDecidesWhatTheResultHas) {
  const struct {
    uint8_t mode;
    bool pets;
    // Simple gives mode, rectangles and scores; full adds ids and landmarks. Extended adds 12
    // more, including the timestamp, which makes 17, and pets another 6, which makes 23. Below
    // extended the pet switch changes nothing.
    size_t tag_count;
  } kCases[] = {{kOff, true, 0}, {kSimple, true, 3}, {kFull, true, 5}, {128, false, 17}, {128, true, 23}};
  for (const auto& [mode, pets, tag_count] : kCases) {
    SCOPED_TRACE(int{mode});
    FaceDetectDataImpl data(mode, pets);
    EXPECT_FALSE(data.GetFence()->IsSignaled());
    data.Complete(MakeDetections());
    EXPECT_TRUE(data.GetFence()->IsSignaled());
    EXPECT_EQ(data.GetMetadata()->GetEntryCount(), tag_count);
    EXPECT_EQ(data.GetMetadataTags().size(), tag_count);
  }
}

TEST(FaceDetectDataImplTest, PublishesFacesAndPets) {
  FaceDetectDataImpl data(FaceDetectDataImpl::kExtendedMode, /*pet_results_enabled=*/true);
  data.Complete(MakeDetections());
  const auto metadata = data.GetMetadata();
  EXPECT_THAT(metadata->GetEntryData<int32_t>(ANDROID_STATISTICS_FACE_RECTANGLES), ElementsAre(1, 2, 30, 40));
  EXPECT_THAT(metadata->GetEntryData<uint8_t>(ANDROID_STATISTICS_FACE_SCORES), ElementsAre(87));
  // The third landmark, at 7 and 8, is passed over.
  EXPECT_THAT(metadata->GetEntryData<int32_t>(ANDROID_STATISTICS_FACE_LANDMARKS), ElementsAre(1, 2, 4, 5, 10, 11));
  // The head of the face is no pet.
  EXPECT_THAT(metadata->GetEntryData<int32_t>(tags::kPetIds), ElementsAre(8, 9));
  // The cat comes first, then head 9.
  EXPECT_THAT(metadata->GetEntryData<uint8_t>(tags::kHeadFlags), ElementsAre(0, 1));
  // A cat's age counts as an attribute, but is not told.
  EXPECT_THAT(metadata->GetEntryData<int32_t>(tags::kFaceAttributeCounts), ElementsAre(1, 1, 0));
  // The one value is the age of the face.
  EXPECT_THAT(metadata->GetEntryData<float>(tags::kFaceAttributeValues), ElementsAre(33));
}

}  // namespace
}  // namespace rezaz
