/*
 * Checks a PoolAllocator on top of a FaultyAllocator, a parent that counts its calls and
 * outstanding allocations and can be told to fail one call. The tests take allocations from the
 * pool, keep or drop them, and compare statuses, addresses and the parent's counts. Each pool is
 * local to its test, so it is already gone when TearDown asks that the parent has everything back.
 */
#include "rezaz/memory/pool_allocator.h"

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/memory/allocator_test_util.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;

class PoolAllocatorTest : public ::testing::Test {
 protected:
  StatusOr<std::shared_ptr<PoolAllocator>> Make(PoolSpec spec, bool lazy = false) {
    return PoolAllocator::Create("pool", parent_, spec, {}, lazy);
  }
  void TearDown() override { EXPECT_EQ(parent_->outstanding, 0); }

  const std::shared_ptr<FaultyAllocator> parent_ = std::make_shared<FaultyAllocator>();
};

TEST_F(PoolAllocatorTest, RefusesBadArguments) {
  EXPECT_THAT(PoolAllocator::Create("pool", nullptr, {1}, {}), StatusIs(StatusCode::kInvalidArgument));
  EXPECT_THAT(Make({0}), StatusIs(StatusCode::kInvalidArgument));
  EXPECT_THAT(Make({1, AllocationSpec(FrameworkImageRequest{})}), StatusIs(StatusCode::kNotFound));
}

TEST_F(PoolAllocatorTest, NeverGrowsBeyondItsCount) {
  LogCapture log;
  {
    ASSERT_OK_AND_ASSIGN(const auto pool, Make({2, HeapBytes(8)}));
    // A pool that is not lazy draws its whole count in Create, before any request.
    EXPECT_EQ(parent_->calls, 2);
    auto first = Produce(*pool, HeapBytes(8));
    const auto second = Produce(*pool, HeapBytes(8));
    EXPECT_THAT(Allocate(*pool, HeapBytes(8)),
                StatusIs(StatusCode::kResourceExhausted, HasSubstr("PoolAllocator pool exhausted all 2 allocations")));

    const uint8_t* address = AddressOf(*first);
    first.reset();
    // Both places were taken until `first` went back, so this request must get the same memory,
    // now with an unsignaled fence from its own factory.
    const auto third = Allocate(*pool, AllocationSpec(8, kAllocHeap, GetTwoStageFenceFactory()))->buffers().front();
    EXPECT_EQ(AddressOf(*third), address);
    EXPECT_FALSE(third->IsSignaled());
    EXPECT_NE(third->GetReadyToStartFence(), nullptr);
    third->Signal(OkStatus());
  }
  EXPECT_EQ(log.text(), "");
}

TEST_F(PoolAllocatorTest, ALazyPoolDrawsWhenItMust) {
  ASSERT_OK_AND_ASSIGN(const auto pool, Make({3, HeapBytes(8)}, /*lazy=*/true));
  const auto first = Produce(*pool, HeapBytes(8));
  EXPECT_EQ(parent_->calls, 1);
  // The failed draw reaches the caller but leaves the pool usable: the next request makes the
  // parent's third call and succeeds.
  parent_->failing_call = 2;
  EXPECT_THAT(Allocate(*pool, HeapBytes(8)), StatusIs(StatusCode::kUnavailable));
  const auto second = Produce(*pool, HeapBytes(8));
  EXPECT_EQ(parent_->outstanding, 2);
}

TEST_F(PoolAllocatorTest, TheFirstSizedRequestFixesTheSpec) {
  ASSERT_OK_AND_ASSIGN(const auto pool, Make({2}));
  // The refused framework request leaves the spec open, so the 8 heap bytes below can still fix
  // it.
  EXPECT_THAT(Allocate(*pool, AllocationSpec(FrameworkImageRequest{})), StatusIs(StatusCode::kNotFound));
  EXPECT_OK(Allocate(*pool, HeapBytes(8)));
  EXPECT_THAT(Allocate(*pool, HeapBytes(9)), StatusIs(StatusCode::kFailedPrecondition));
  EXPECT_THAT(Allocate(*pool, AllocationSpec(8, kAllocDefault)), StatusIs(StatusCode::kFailedPrecondition));
}

TEST_F(PoolAllocatorTest, AFlushDisownsWhatIsOutAndListenersMayAllocate) {
  ASSERT_OK_AND_ASSIGN(const auto pool, Make({2, AllocationSpec(8, kAllocHeap, GetSoftwareFenceFactory())}));
  auto old = Produce(*pool, HeapBytes(8));
  // The buffer goes back to the pool at the end of this statement, so its fence is one that the
  // flush aborts.
  Fence* fence = Produce(*pool, HeapBytes(8))->GetFence();
  std::shared_ptr<Buffer> fresh;
  // Allocating here needs the pool's mutex, so Flush has to let go of it before it signals.
  ASSERT_OK(fence->AddListener([&](const Status& status) {
    EXPECT_EQ(status, AbortedError("pool allocator flush"));
    fresh = Produce(*pool, HeapBytes(8));
  }));

  pool->Flush();
  ASSERT_NE(fresh, nullptr);
  const auto another = Produce(*pool, HeapBytes(8));
  // `old` and two of the new generation. When `old` comes back it goes to the parent and frees no
  // place in the pool.
  EXPECT_EQ(parent_->outstanding, 3);
  old.reset();
  EXPECT_EQ(parent_->outstanding, 2);
  EXPECT_THAT(Allocate(*pool, HeapBytes(8)), StatusIs(StatusCode::kResourceExhausted));
}

}  // namespace
}  // namespace rezaz
