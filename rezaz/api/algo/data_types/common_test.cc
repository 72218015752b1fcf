#include "rezaz/api/algo/data_types/common.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/android/metadata/camera_metadata_tags.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;

TEST(OisSamplePacketTest, PublishesSamplesWithAnOffsetOnceSignalled) {
  const auto packet = OisSamplePacket::MakePending();
  packet->mutable_samples() = {{.kernel_timestamp_ns = 1, .offset = PointF{1, 2}},
                               {.kernel_timestamp_ns = 2},
                               {.kernel_timestamp_ns = 3, .vsync_aligned_timestamp_ns = 4, .offset = PointF{5, 6}}};
  EXPECT_TRUE(packet->GetMetadata()->IsEmpty());

  packet->Signal(OkStatus());
  const auto metadata = packet->GetMetadata();
  EXPECT_THAT(std::span<const int64_t>(metadata->GetEntryData<int64_t>(ANDROID_STATISTICS_OIS_TIMESTAMPS)),
              ElementsAre(1, 4));
  EXPECT_THAT(std::span<const float>(metadata->GetEntryData<float>(ANDROID_STATISTICS_OIS_Y_SHIFTS)),
              ElementsAre(2, 6));
}

TEST(ExposureWindowTest, LaterRowsEndLater) {
  using Window = std::pair<int64_t, int64_t>;
  EXPECT_EQ(ComputeExposureWindow(1000, Nanoseconds(400), Nanoseconds(50), 4, 1), Window(1000, 1050));
  EXPECT_EQ(ComputeExposureWindow(1000, Nanoseconds(400), Nanoseconds(50), 4, 4), Window(1000, 1350));
  EXPECT_EQ(ComputeExposureWindow(1000, Nanoseconds(400), Nanoseconds(50), 0, 4), Window(1000, 1050));
}

TEST(AmberlynMetadataPayloadTest, FollowsItsFenceIfItHasOne) {
  EXPECT_TRUE(AmberlynMetadataPayload(nullptr, nullptr).IsDone());
  const auto settled = std::make_shared<SoftwareFence>();
  const AmberlynMetadataPayload payload(nullptr, settled);
  EXPECT_FALSE(payload.IsDone());
  settled->Signal(OkStatus());
  EXPECT_TRUE(payload.IsDone());
  EXPECT_TRUE(payload.GetMetadataTags().empty());
}

}  // namespace
}  // namespace rezaz
