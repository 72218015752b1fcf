#include "rezaz/metadata/aggregate_metadata.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;

std::shared_ptr<CameraMetadata> With(uint32_t tag, uint8_t value) {
  auto metadata = std::make_shared<CameraMetadataImplementation>();
  UpdateMetadataOrDie(tag, value, metadata.get());
  return metadata;
}

class AggregateMetadataTest : public ::testing::Test {
 protected:
  AggregateMetadata result_{std::make_unique<CameraMetadataImplementation>(), rezaz_vendor_tags::GetTagMap()};
};

TEST_F(AggregateMetadataTest, ThePolicyDecidesBetweenSources) {
  result_.Add(With(ANDROID_EDGE_MODE, 1), false, MergePolicy::kUnique);
  result_.Add(With(ANDROID_EDGE_MODE, 2), false, MergePolicy::kKeepExisting);
  EXPECT_THAT(result_.GetEntryData<uint8_t>(ANDROID_EDGE_MODE), ElementsAre(1));
  result_.Add(With(ANDROID_EDGE_MODE, 3), false, MergePolicy::kOverwrite);
  EXPECT_THAT(result_.GetEntryData<uint8_t>(ANDROID_EDGE_MODE), ElementsAre(3));
  EXPECT_DEATH(result_.Add(With(ANDROID_EDGE_MODE, 3), false, MergePolicy::kUnique),
               "android.edge.mode already exists");
}

TEST_F(AggregateMetadataTest, SkipsDebugTagsOnlyWhenAsked) {
  result_.Add(With(rezaz_vendor_tags::kAfDebugInfo, 1), true, MergePolicy::kUnique);
  result_.Add(With(rezaz_vendor_tags::kMakerNote, 1), true, MergePolicy::kUnique);
  result_.Add(With(rezaz_vendor_tags::kAfDebugUi, 1), false, MergePolicy::kUnique);
  EXPECT_THAT(GetTagsFromMetadata(result_),
              ::testing::UnorderedElementsAre(rezaz_vendor_tags::kMakerNote, rezaz_vendor_tags::kAfDebugUi));
}

}  // namespace
}  // namespace rezaz
