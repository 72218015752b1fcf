#include "rezaz/memory/allocation_registry.h"

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/memory/allocator_test_util.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;

TEST(AllocationRegistryTest, CountsBySpecAndPlace) {
  constexpr SourceLocation kHere = {"some/where/node.cc", 12};
  constexpr SourceLocation kThere = {"other.cc", 12};
  const AllocationSpec framework(FrameworkImageRequest{1, 2});
  AllocationRegistry registry("book");
  registry.Add(HeapBytes(100), kHere);
  registry.Add(AllocationSpec(100, kAllocHeap, GetSoftwareFenceFactory()), kHere);
  registry.Add(HeapBytes(100), kThere);
  registry.Add(framework, kHere);
  registry.Remove(HeapBytes(100), kThere);
  registry.Remove(framework, kHere);

  LogCapture log;
  registry.Remove(HeapBytes(100), kThere);
  EXPECT_THAT(log.text(), HasSubstr("but no entry found"));
  EXPECT_EQ(registry.StatsStr(),
            " - lifetime allocations: 4, deallocations: 2, outstanding: 2, peak outstanding: 4\n"
            " - current bytes allocated: 200, peak bytes allocated: 300 (framework buffers not tracked)\n"
            " -  2 instances of AllocationSpec {size: 100, flags: 32} allocated at node.cc:12\n");
  registry.Remove(HeapBytes(100), kHere);
  EXPECT_FALSE(registry.Empty());
  registry.Remove(HeapBytes(100), kHere);
  EXPECT_TRUE(registry.Empty());
}

}  // namespace
}  // namespace rezaz
