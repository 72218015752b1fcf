/*
 * Checks the quota for items and for bytes through what is refused, when room comes back and what
 * gets logged. The byte test puts a RecyclingAllocator that rounds sizes up between the quota and
 * the FaultyAllocator, so that the parent delivers more than was asked.
 */
#include "rezaz/memory/quota_allocator.h"

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/memory/allocator_test_util.h"
#include "rezaz/memory/recycling_allocator.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;

TEST(QuotaAllocatorTest, RefusesBadArguments) {
  const auto parent = std::make_shared<FaultyAllocator>();
  // Both arguments are bad here; the message shows that the parent is tested first.
  EXPECT_THAT(QuotaAllocator::Create("q", nullptr, ItemQuota{0}).status().ToString(), HasSubstr("cannot be null"));
  EXPECT_THAT(QuotaAllocator::Create("q", parent, ItemQuota{0}), StatusIs(StatusCode::kInvalidArgument));
  EXPECT_THAT(QuotaAllocator::Create("q", parent, ByteQuota{0}), StatusIs(StatusCode::kInvalidArgument));
}

TEST(QuotaAllocatorTest, AnItemComesBackWithItsLastBuffer) {
  const auto parent = std::make_shared<FaultyAllocator>();
  ASSERT_OK_AND_ASSIGN(const auto quota, QuotaAllocator::Create("q", parent, ItemQuota{1}));
  parent->failing_call = 1;
  // The parent's failure must not use up the single item, or the image below would be refused.
  EXPECT_THAT(Allocate(*quota, HeapBytes(8)), StatusIs(StatusCode::kUnavailable));

  const ImageFormat format = *ImageFormat::Make({16, 4}, {HalPixelFormat::YCBCR_420_888, std::nullopt, 2});
  auto buffers = Allocate(*quota, AllocationSpec(format, kAllocHeap))->buffers();
  // One of the image's two buffers is still held, so the item stays in use until the second
  // pop_back.
  buffers.pop_back();
  EXPECT_THAT(Allocate(*quota, HeapBytes(8)),
              StatusIs(StatusCode::kResourceExhausted, "1 items already allocated, limit reached"));
  LogCapture log;
  quota->LogOutstandingAllocations();
  EXPECT_THAT(log.text(), HasSubstr("QuotaAllocator q has outstanding allocations"));
  buffers.pop_back();
  EXPECT_OK(Allocate(*quota, HeapBytes(8)));
}

TEST(QuotaAllocatorTest, BytesAreTestedAsRequestedAndAsDelivered) {
  const auto rounding = *RecyclingAllocator::Create("r", std::make_shared<FaultyAllocator>(), ItemQuota{4}, false, 0,
                                                    InfiniteDuration(), 1, /*size_alignment=*/500);
  ASSERT_OK_AND_ASSIGN(const auto quota, QuotaAllocator::Create("q", rounding, ByteQuota{1000}));
  // The rounding parent delivers 1000 bytes, which just fits, but the registry counts the 600 of
  // the request.
  const auto held = Produce(*quota, HeapBytes(600));
  EXPECT_THAT(StateOf(*quota), HasSubstr(" - 600 / 1000 (60.0%) bytes allocated\n"));

  EXPECT_THAT(Allocate(*quota, HeapBytes(500)),
              StatusIs(StatusCode::kResourceExhausted, HasSubstr("total of 1100 would exceed")));
  EXPECT_THAT(Allocate(*quota, HeapBytes(UINT64_MAX - 10)), StatusIs(StatusCode::kResourceExhausted));
  // The one miss is from the 600 bytes: the refused 500 never reached the parent.
  EXPECT_EQ(rounding->GetStats().misses, 1U);
  const LogCapture log;
  // 300 passes as requested, 900 in all, but is delivered as 500. The refused buffers go back with
  // their fences aborted, so the recycler logs no unsignaled fence.
  EXPECT_THAT(Allocate(*quota, AllocationSpec(300, kAllocHeap, GetSoftwareFenceFactory())),
              StatusIs(StatusCode::kResourceExhausted, HasSubstr("(more than expected), the new total of 1100")));
  EXPECT_EQ(rounding->GetStats().currently_allocated_items, 1);
  EXPECT_EQ(log.text(), "");
}

}  // namespace
}  // namespace rezaz
