/*
 * Tests the allocator on real graphics buffers, alone and beneath the pool, recycling and quota
 * allocators. A proxy in between records the requested usage and can make one chosen call fail.
 * The fixture compares the process's resources before and after each test, so every case is a leak
 * test as well. The last two tests go further: one fails each proxy call in turn, the other lets
 * four threads compete for buffers.
 */
#include "rezaz/memory/grallocator.h"

#include <cerrno>
#include <thread>

#include "platform/android/graphics.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/memory/allocator_test_util.h"
#include "rezaz/memory/gralloc_proxy_impl.h"
#include "rezaz/memory/multi_allocator.h"
#include "rezaz/memory/pool_allocator.h"
#include "rezaz/memory/quota_allocator.h"
#include "rezaz/memory/recycling_allocator.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

// Fails the call whose number, counted from 1, equals failing_call; the initial 0 therefore never
// matches. The fields are atomic because the threaded test allocates from several threads at once.
struct FaultyProxy : GrallocProxyImpl {
  int Allocate(Size size, HalPixelFormat format, uint64_t usage, GrallocAllocation* allocation) override {
    last_usage = usage;
    return ++calls == failing_call ? -ENOMEM : GrallocProxyImpl::Allocate(size, format, usage, allocation);
  }
  std::atomic<int> calls = 0;
  std::atomic<int> failing_call = 0;
  std::atomic<uint64_t> last_usage = 0;
};

// The width of 48 is no multiple of the platform's 64-byte stride, so a layout of ours and one of
// the platform can be told apart.
ImageFormat Yuv(std::optional<int> alignment = std::nullopt, std::optional<int> num_buffers = std::nullopt) {
  return *ImageFormat::Make({48, 4}, {HalPixelFormat::YCBCR_420_888, alignment, num_buffers});
}

class GrallocatorTest : public ::testing::Test {
 protected:
  // Runs before the members are destroyed: buffers must be gone while the allocator is still
  // alive, not because it dies.
  void TearDown() override { EXPECT_EQ(ProcessResources::Count(), before_); }

  const ProcessResources before_ = ProcessResources::Count();
  FaultyProxy proxy_;
  // Declared after proxy_ and so destroyed before it, which keeps the unowned pointer valid for
  // the allocator's whole life.
  const std::shared_ptr<Grallocator> gralloc_ = *Grallocator::Create(&proxy_, 0);
};

TEST_F(GrallocatorTest, RefusesWhatItCannotHold) {
  EXPECT_THAT(Allocate(*gralloc_, HeapBytes(8)),
              StatusIs(StatusCode::kFailedPrecondition,
                       "Only supports flags: 0x40000851, received: 0x20; gralloc received invalid allocation spec"));
  // A request without a settled size is stopped by the first check in Validate.
  EXPECT_THAT(Allocate(*gralloc_, AllocationSpec(FrameworkImageRequest{})), StatusIs(StatusCode::kNotFound));
  // Cut to 32 bits this would be 8, a size that could be allocated.
  EXPECT_THAT(Allocate(*gralloc_, AllocationSpec((uint64_t{1} << 32) + 8, kAllocDefault)),
              StatusIs(StatusCode::kInvalidArgument));
  // Fails only after the platform has handed out a buffer, so the count in TearDown also proves
  // that this one is released.
  EXPECT_THAT(Allocate(*gralloc_, AllocationSpec(Yuv(128), kAllocIpcSharable)),
              StatusIs(StatusCode::kInternal, "Requested stride alignment 128, actual stride 64"));

  const auto strict = *Grallocator::Create(&proxy_, Grallocator::kRequireSharingOrGpu);
  EXPECT_THAT(Allocate(*strict, AllocationSpec(8, kAllocDefault)), StatusIs(StatusCode::kFailedPrecondition));
  EXPECT_OK(Allocate(*strict, AllocationSpec(8, kAllocGpuAccess)));
}

TEST_F(GrallocatorTest, FlagsChooseTheUsage) {
  // Both secure rows contain 0x120 and lack the 0x2 of the default, with or without
  // kAllocUncached. JPEG input only adds its bit to the 0x2.
  const std::pair<AllocationFlags, uint64_t> kCases[] = {{kAllocDefault, 0x2},
                                                         {kAllocUncached | kAllocIpcSharable, 0},
                                                         {kAllocSecure | kAllocUncached, 0x120},
                                                         {kAllocSecure | kAllocGpuAccess, 0x124},
                                                         {kAllocJpegInput, 0x40000002}};
  for (const auto& [flags, usage] : kCases) {
    const auto buffer = Produce(*gralloc_, AllocationSpec(8, flags));
    EXPECT_EQ(proxy_.last_usage, usage);
    EXPECT_EQ(buffer->IsCached(), (flags & kAllocUncached) == 0);
    EXPECT_EQ(buffer->properties().security == BufferSecurity::kSecure, (flags & kAllocSecure) != 0);
  }
}

TEST_F(GrallocatorTest, WhatIsWrittenIsSeenThroughTheHandle) {
  ASSERT_OK_AND_ASSIGN(const Allocation allocation, Allocate(*gralloc_, AllocationSpec(Yuv(), kAllocDefault)));
  EXPECT_EQ(allocation.image_format(), Yuv());
  Buffer& buffer = *allocation.buffers().front();
  // The platform's padding is hidden: 48 * 4 + 48 * 2 = 288 bytes are visible.
  EXPECT_EQ(buffer.GetSize(), Yuv().GetSizeInBytes());
  AddressOf(buffer)[5] = 42;

  auto& mapper = android::GraphicBufferMapper::get();
  void* pixels = nullptr;
  // Maps the same memory by way of the handle. Byte 5 lies in the first row, so it is at the same
  // offset whatever the row stride is.
  ASSERT_EQ(mapper.lock(buffer.GetNativeHandle(), 0, {48, 4}, &pixels), android::OK);
  EXPECT_EQ(static_cast<uint8_t*>(pixels)[5], 42);
  mapper.unlock(buffer.GetNativeHandle());
}

TEST_F(GrallocatorTest, ASharedImageKeepsThePlatformsStrideAlsoWhenRecycled) {
  const auto recycler = *RecyclingAllocator::Create("recycler", gralloc_, ItemQuota{1});
  // The recycler is listed twice so that its second turn can reuse the buffer returned at the end
  // of its first. The format must then still be the platform's, with 48 rounded up to 64, not the
  // requested one.
  for (Allocator* allocator : std::initializer_list<Allocator*>{gralloc_.get(), recycler.get(), recycler.get()}) {
    ASSERT_OK_AND_ASSIGN(const Allocation allocation, Allocate(*allocator, AllocationSpec(Yuv(), kAllocIpcSharable)));
    EXPECT_EQ(allocation.image_format()->components().front().row_stride_bytes, 64);
  }
}

TEST_F(GrallocatorTest, ALayoutOfOurOwnGetsABlobForEachBuffer) {
  const AllocationSpec spec(Yuv(std::nullopt, 2), kAllocDefault, GetTwoStageFenceFactory());
  ASSERT_OK_AND_ASSIGN(const Allocation allocation, Allocate(*gralloc_, spec));
  ASSERT_EQ(allocation.buffers().size(), 2U);
  // Different descriptors show that each buffer is an allocation of its own.
  EXPECT_NE(allocation.buffers()[0]->GetFd(), allocation.buffers()[1]->GetFd());
  EXPECT_EQ(allocation.buffers()[1]->GetSize(), 96U);
  // The fence comes from the factory in the spec, which AllocateAsBlobs has to pass on to each
  // blob.
  EXPECT_NE(allocation.buffers()[1]->GetReadyToStartFence(), nullptr);
}

TEST_F(GrallocatorTest, ABufferIsFreedAfterItsSessionIsGone) {
  const auto tracker = *AllocationTracker::Make("test");
  gralloc_->SetAllocationTracker(tracker);
  auto buffer = Produce(*gralloc_, AllocationSpec(8, kAllocDefault));
  gralloc_->SetGrallocProxy(nullptr);
  EXPECT_THAT(Allocate(*gralloc_, AllocationSpec(8, kAllocDefault)), StatusIs(StatusCode::kFailedPrecondition));
  buffer.reset();
  // One event for the allocation and one for the release, which happens without a proxy. The
  // refused request leaves none, since tracking starts only once the proxy has delivered.
  EXPECT_THAT(FetchEvents(*tracker), ElementsAre(1, 2));
}

// The allocators of a session, over graphics buffers.
TEST_F(GrallocatorTest, NothingLeaksWhicheverCallFails) {
  // Two buffers mean two proxy calls for each allocation, so a failure can also strike when the
  // first half already exists.
  const AllocationSpec spec(Yuv(std::nullopt, 2), kAllocDefault);
  const auto run = [&]() -> Status {
    ASSIGN_OR_RETURN(const auto root,
                     MultiAllocator::Create("root", {std::make_shared<HeapAllocator>("heap"), gralloc_}));
    ASSIGN_OR_RETURN(const auto quota, QuotaAllocator::Create("quota", root, ItemQuota{8}));
    ASSIGN_OR_RETURN(const auto pool, PoolAllocator::Create("pool", quota, {2, spec}, {}));
    ASSIGN_OR_RETURN(const auto recycler, RecyclingAllocator::Create("recycler", quota, ItemQuota{2}));
    RETURN_IF_ERROR(recycler->Preallocate({spec}, {}, 2));
    // Declared after the allocators and so released before them; the allocations would otherwise
    // outlive the allocators they came from. Holding them all also forces each turn to get a
    // different buffer.
    std::vector<Allocation> held;
    for (Allocator* allocator :
         std::initializer_list<Allocator*>{pool.get(), recycler.get(), pool.get(), recycler.get()}) {
      ASSIGN_OR_RETURN(const Allocation allocation, Allocate(*allocator, spec));
      for (const auto& buffer : allocation.buffers()) buffer->Signal(OkStatus());
      *AddressOf(*held.emplace_back(allocation).buffers().back()) = 1;
      // Flushes while allocations are held, which must leave those usable.
      allocator->Flush();
    }
    return OkStatus();
  };
  ASSERT_OK(run());
  // The clean run has counted its proxy calls, say n. The count is copied before the reset, and
  // then calls n, n - 1 down to 1 fail in one run each. The -12 expected below is -ENOMEM from the
  // proxy.
  for (int call = proxy_.calls; call > 0; --call) {
    proxy_.calls = 0;
    proxy_.failing_call = call;
    EXPECT_THAT(run(), StatusIs(StatusCode::kUnavailable, HasSubstr("proxy returned: -12"))) << call;
    // Checked in each round, so a leak is reported with the number of the call that caused it.
    EXPECT_EQ(ProcessResources::Count(), before_) << call;
  }
}

TEST_F(GrallocatorTest, ThreadsThatAllocateAndFlushNeverShareABuffer) {
  const AllocationSpec spec(Yuv(), kAllocDefault);
  // Each of the four threads holds one buffer at a time, so four pool entries are enough for all.
  const std::shared_ptr<Allocator> allocators[] = {*PoolAllocator::Create("pool", gralloc_, {4, spec}, {}),
                                                   *RecyclingAllocator::Create("recycler", gralloc_, ItemQuota{2})};
  // Declared after the allocators: a jthread joins in its destructor, so the threads end before
  // the allocators go.
  std::vector<std::jthread> threads;
  for (uint8_t id = 1; id <= 4; ++id) {
    threads.emplace_back([&, id] {
      for (int i = 0; i < 400; ++i) {
        Allocator& allocator = *allocators[i % 2];
        const auto buffer = Produce(allocator, spec);
        *AddressOf(*buffer) = id;
        // Thread 1 flushes at i = 1, 38, 75 and so on, thread 2 one step later, which spreads the
        // flushes over the run.
        if (i % 37 == id) allocator.Flush();
        std::this_thread::yield();
        // Another id here would mean that two threads had the same buffer at once; the yield
        // before it gives them the chance.
        EXPECT_EQ(*AddressOf(*buffer), id);
      }
    });
  }
}

}  // namespace
}  // namespace rezaz
