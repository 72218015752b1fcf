#include "rezaz/memory/hw_allocator.h"

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/memory/allocator_test_util.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

struct Controller : BufferManagementController {
  std::string GetName() const override { return "buffers"; }
  std::shared_ptr<Allocator> GetBufferAllocator() override { return device; }
  const std::shared_ptr<FaultyAllocator> device = std::make_shared<FaultyAllocator>();
};

TEST(HwAllocatorTest, DrawsFromTheControllersAllocator) {
  EXPECT_THAT(HwAllocator::Create(nullptr), StatusIs(StatusCode::kInvalidArgument));
  const auto controller = std::make_shared<Controller>();
  ASSERT_OK_AND_ASSIGN(auto hardware, HwAllocator::Create(controller));
  EXPECT_THAT(controller->device->GetChildren(), ElementsAre(hardware.get()));
  const auto tracker = *AllocationTracker::Make("test");
  hardware->SetAllocationTracker(tracker);

  controller->device->failing_call = 1;
  EXPECT_THAT(Allocate(*hardware, HeapBytes(8)),
              StatusIs(StatusCode::kUnavailable, HasSubstr("HwAllocator: hardware failed to allocate")));
  auto buffer = Produce(*hardware, HeapBytes(8));
  EXPECT_THAT(StateOf(*hardware), HasSubstr("allocations: 1, deallocations: 0"));
  buffer.reset();
  EXPECT_EQ(controller->device->outstanding, 0);
  const auto log = tracker->FetchLogs();
  ASSERT_EQ(log.size(), 2U);
  EXPECT_EQ(log[0].buffer, log[1].buffer);

  hardware.reset();
  EXPECT_THAT(controller->device->GetChildren(), IsEmpty());
}

}  // namespace
}  // namespace rezaz
