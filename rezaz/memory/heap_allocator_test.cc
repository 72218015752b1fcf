#include "rezaz/memory/heap_allocator.h"

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/memory/allocator_test_util.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

TEST(HeapAllocatorTest, RefusesWhatIsNoHeapRequest) {
  HeapAllocator heap("heap");
  EXPECT_THAT(Allocate(heap, AllocationSpec(8, kAllocDefault)),
              StatusIs(StatusCode::kFailedPrecondition, HasSubstr("specifically requested")));
  EXPECT_THAT(Allocate(heap, AllocationSpec(8, kAllocHeap | kAllocUncached)),
              StatusIs(StatusCode::kFailedPrecondition, "HeapAllocator only supports flags: 0x20, received: 0x21"));
  EXPECT_THAT(Allocate(heap, AllocationSpec(FrameworkImageRequest{})), StatusIs(StatusCode::kNotFound));
  EXPECT_THAT(Allocate(heap, HeapBytes(UINT64_MAX)), StatusIs(StatusCode::kResourceExhausted));
  EXPECT_THAT(AllocateBuffer(heap, 0, kAllocHeap, {}, {}), StatusIs(StatusCode::kInvalidArgument));
}

TEST(HeapAllocatorTest, AnImageIsReleasedWithItsLastBufferOrMapping) {
  HeapAllocator heap("heap");
  const auto tracker = *AllocationTracker::Make("test");
  heap.SetAllocationTracker(tracker);
  const ImageFormat format = *ImageFormat::Make({16, 4}, {HalPixelFormat::YCBCR_420_888, std::nullopt, 2});
  auto buffers = Allocate(heap, AllocationSpec(format, kAllocHeap, GetSoftwareFenceFactory()))->buffers();
  ASSERT_EQ(buffers.size(), 2U);
  EXPECT_EQ(buffers[0]->GetSize(), 64U);
  buffers[0]->Signal(OkStatus());
  ASSERT_OK_AND_ASSIGN(auto mapping, buffers[1]->Map(0, 32, BufferAccessMode::kRead));

  LogCapture log;
  buffers.clear();
  EXPECT_THAT(FetchEvents(*tracker), ElementsAre(1, 1));
  mapping.reset();
  EXPECT_THAT(FetchEvents(*tracker), ElementsAre(2, 2));
  EXPECT_EQ(log.text(), "Buffer from: heap, of size: 32 destroyed with unsignaled fence\n");
}

TEST(HeapAllocatorDeathTest, MustOutliveItsAllocations) {
  auto heap = std::make_unique<HeapAllocator>("heap");
  const auto buffer = Produce(*heap, HeapBytes(8));
  EXPECT_DEATH(heap.reset(), "Attempting to destroy HeapAllocator: heap with outstanding allocations");
}

}  // namespace
}  // namespace rezaz
