#include "rezaz/memory/recycling_allocator.h"

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/memory/allocator_test_util.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;
using ::testing::StartsWith;

class RecyclingAllocatorTest : public ::testing::Test {
 protected:
  std::shared_ptr<RecyclingAllocator> Make(AllocationQuota quota, auto... options) {
    return *RecyclingAllocator::Create("recycler", parent_, quota, options...);
  }
  void TearDown() override { EXPECT_EQ(parent_->outstanding, 0); }

  const std::shared_ptr<FaultyAllocator> parent_ = std::make_shared<FaultyAllocator>();
};

TEST_F(RecyclingAllocatorTest, RefusesBadArguments) {
  for (const auto& result :
       {RecyclingAllocator::Create("r", nullptr, ItemQuota{1}), RecyclingAllocator::Create("r", parent_, ItemQuota{0}),
        RecyclingAllocator::Create("r", parent_, ByteQuota{0}),
        RecyclingAllocator::Create("r", parent_, ItemQuota{1}, false, 0, ZeroDuration()),
        RecyclingAllocator::Create("r", parent_, ItemQuota{1}, false, 0, Seconds(1), 0)}) {
    EXPECT_THAT(result, StatusIs(StatusCode::kInvalidArgument));
  }
}

TEST_F(RecyclingAllocatorTest, HandsOutWhatCameBackLastWithAPendingFence) {
  const auto recycler = Make(ItemQuota{4});
  const auto tracker = *AllocationTracker::Make("test");
  recycler->SetAllocationTracker(tracker);
  auto first = Produce(*recycler, HeapBytes(8));
  auto second = Produce(*recycler, HeapBytes(8));
  const uint8_t* address = AddressOf(*first);
  second.reset();
  first.reset();

  const auto again = Allocate(*recycler, HeapBytes(8))->buffers().front();
  EXPECT_EQ(AddressOf(*again), address);
  EXPECT_FALSE(again->IsSignaled());
  again->Signal(OkStatus());
  EXPECT_THAT(Allocate(*recycler, AllocationSpec(FrameworkImageRequest{})), StatusIs(StatusCode::kNotFound));
  EXPECT_THAT(FetchEvents(*tracker), ElementsAre(1, 1, 5, 5, 6));
  EXPECT_THAT(StateOf(*recycler), StartsWith("RecyclingAllocator\n - Hits: 1/3, Misses: 2/3, Evictions: 0\n"
                                             " - Currently Cached: 1 (8 bytes)\n - Currently Allocated: 1 (8 bytes)\n"
                                             " - Number of deferred framework allocations: 1\n"));
}

TEST_F(RecyclingAllocatorTest, AHitGetsTheKindOfFenceThatItAsksFor) {
  const auto recycler = Make(ItemQuota{1});
  Produce(*recycler, HeapBytes(8));
  EXPECT_NE(Produce(*recycler, AllocationSpec(8, kAllocHeap, GetTwoStageFenceFactory()))->GetReadyToStartFence(),
            nullptr);
  EXPECT_EQ(parent_->calls, 1);
}

TEST_F(RecyclingAllocatorTest, EvictsTheSpecThatCameBackLongestAgo) {
  const auto recycler = Make(ItemQuota{2});
  for (const int size : {1, 2, 1, 4}) Produce(*recycler, HeapBytes(size));
  EXPECT_EQ(recycler->GetStats().currently_cached_bytes, 5U);
  EXPECT_EQ(recycler->GetStats().evictions, 1U);
  EXPECT_EQ(parent_->outstanding, 2);
}

TEST_F(RecyclingAllocatorTest, KeepsToAByteQuota) {
  const auto recycler = Make(ByteQuota{100});
  for (const int size : {10, 20, 30, 101, 70}) Produce(*recycler, HeapBytes(size));
  EXPECT_EQ(recycler->GetStats().currently_cached_bytes, 100U);
  EXPECT_EQ(parent_->outstanding, 2);
}

TEST_F(RecyclingAllocatorTest, ASurplusExpires) {
  const auto recycler = Make(ItemQuota{8}, false, 0, Milliseconds(300), 10.0f);
  ASSERT_OK(recycler->Preallocate({HeapBytes(8)}, {.name = "test", .number = 10}, 3));
  Produce(*recycler, HeapBytes(8), 13);
  EXPECT_EQ(parent_->outstanding, 3);
  Produce(*recycler, HeapBytes(8), 14);
  EXPECT_EQ(parent_->outstanding, 2);
}

TEST_F(RecyclingAllocatorTest, AFlushAlsoDropsWhatIsOutAndListenersMayAllocate) {
  const auto recycler = Make(ItemQuota{4});
  auto held = Produce(*recycler, HeapBytes(8));
  auto cached = Produce(*recycler, AllocationSpec(8, kAllocHeap, GetSoftwareFenceFactory()));
  Fence* fence = cached->GetFence();
  cached.reset();
  Status heard;
  ASSERT_OK(fence->AddListener([&](const Status& status) {
    heard = status;
    Produce(*recycler, HeapBytes(16));
  }));

  recycler->Flush();
  EXPECT_EQ(heard, AbortedError("recycling allocator flush"));
  held.reset();
  EXPECT_EQ(recycler->GetStats().currently_cached_bytes, 16U);
  EXPECT_EQ(parent_->outstanding, 1);
}

TEST_F(RecyclingAllocatorTest, RoundedSizesShareOneBufferThatIsSplitForImages) {
  const auto recycler = Make(ItemQuota{1}, false, 0, InfiniteDuration(), 1.0f, 3000);
  const uint8_t* base = AddressOf(*Produce(*recycler, HeapBytes(2999)));
  const ImageFormat format = *ImageFormat::Make({16, 4}, {HalPixelFormat::YCBCR_420_888, std::nullopt, 2});
  ASSERT_OK_AND_ASSIGN(const Allocation image, Allocate(*recycler, AllocationSpec(format, kAllocHeap)));
  EXPECT_EQ(image.image_format(), format);
  EXPECT_EQ(AddressOf(*image.buffers()[0]), base);
  EXPECT_EQ(AddressOf(*image.buffers()[1]), base + 64);
  EXPECT_EQ(image.buffers()[1]->GetSize(), 32U);
  image.buffers()[0]->Signal(OkStatus());
  EXPECT_THAT(Allocate(*recycler, HeapBytes(UINT64_MAX)), StatusIs(StatusCode::kInvalidArgument));
}

TEST_F(RecyclingAllocatorTest, CleanupsOutliveAHandOutUnlessTheOptionClearsThem) {
  for (const bool clear_proxy_option : {false, true}) {
    const auto recycler = Make(ItemQuota{1}, clear_proxy_option);
    bool ran = false;
    Produce(*recycler, HeapBytes(8))->AddCleanup([&](Buffer&) { ran = true; }, /*of_memory=*/true);
    EXPECT_EQ(ran, clear_proxy_option);
    recycler->Flush();
    EXPECT_TRUE(ran);
  }
}

}  // namespace
}  // namespace rezaz
