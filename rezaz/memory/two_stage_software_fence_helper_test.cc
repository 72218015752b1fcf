#include "rezaz/memory/two_stage_software_fence_helper.h"

#include <thread>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/memory/allocator_test_util.h"

namespace rezaz {
namespace {

using ::testing::EndsWith;
using ::testing::HasSubstr;

using Helper = TwoStageSoftwareFenceHelper;

std::shared_ptr<Image> MakeTwoBufferImage(const FenceFactory& second = GetTwoStageFenceFactory()) {
  const ImageFormat format = *ImageFormat::Make({16, 4}, {HalPixelFormat::YCBCR_420_888, std::nullopt, 2});
  return *Image::Make(
      format, {},
      {std::make_shared<VirtualBuffer>(GetTwoStageFenceFactory()), std::make_shared<VirtualBuffer>(second)});
}

TEST(TwoStageSoftwareFenceHelperTest, ReadyToStartIsNotDone) {
  const std::vector images = {MakeTwoBufferImage(), MakeTwoBufferImage()};
  const std::jthread producer([&] { EXPECT_OK(Helper::SignalReadyToStart(images, OkStatus())); });
  EXPECT_OK(Helper::WaitForReadyToStart(images, InfiniteDuration()));
  EXPECT_FALSE(images[1]->IsSignaled());
}

TEST(TwoStageSoftwareFenceHelperTest, ATimeOutForfeitsAllImages) {
  const std::vector images = {MakeTwoBufferImage(), MakeTwoBufferImage()};
  ASSERT_OK(Helper::SignalReadyToStart(*images[0], OkStatus()));
  EXPECT_THAT(Helper::WaitForReadyToStart(images, ZeroDuration()),
              StatusIs(StatusCode::kDeadlineExceeded, HasSubstr("fence #2")));
  EXPECT_THAT(Fence::GetStatus(*images[1]->buffers()[0]->GetReadyToStartFence()), StatusIs(StatusCode::kInternal));
  for (const auto& image : images) EXPECT_THAT(Fence::GetStatus(*image), StatusIs(StatusCode::kInternal));
}

TEST(TwoStageSoftwareFenceHelperTest, TheProducersErrorIsPassedOn) {
  const auto image = MakeTwoBufferImage();
  ASSERT_OK(Helper::SignalReadyToStart(*image, AbortedError("flushed")));
  EXPECT_THAT(Helper::WaitForReadyToStart(*image, Seconds(1)), StatusIs(StatusCode::kAborted, EndsWith("fence #0")));
  EXPECT_TRUE(image->IsSignaled());
}

TEST(TwoStageSoftwareFenceHelperTest, AnImageThatIsDroppedOnItsWayIsNotWaitedFor) {
  const auto image = MakeTwoBufferImage();
  const std::jthread flush([&] { image->SignalFences(AbortedError("graph flush")); });
  EXPECT_THAT(Helper::WaitForReadyToStart(*image, Seconds(5)), StatusIs(StatusCode::kAborted));
}

TEST(TwoStageSoftwareFenceHelperTest, APlainFenceIsRefusedAndForfeitsNothing) {
  const auto image = MakeTwoBufferImage(GetSoftwareFenceFactory());
  EXPECT_THAT(Helper::SignalReadyToStart(*image, OkStatus()), StatusIs(StatusCode::kFailedPrecondition));
  EXPECT_THAT(Helper::WaitForReadyToStart(*image, ZeroDuration()), StatusIs(StatusCode::kFailedPrecondition));
  EXPECT_FALSE(image->buffers()[0]->IsSignaled());
}

}  // namespace
}  // namespace rezaz
