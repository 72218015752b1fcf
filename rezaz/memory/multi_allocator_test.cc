#include "rezaz/memory/multi_allocator.h"

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/memory/allocator_test_util.h"

namespace rezaz {
namespace {

using ::testing::AllOf;
using ::testing::EndsWith;
using ::testing::HasSubstr;

TEST(MultiAllocatorTest, TheFirstThatCanServesAndAllRefusalsAreTold) {
  const auto first = std::make_shared<FaultyAllocator>();
  const auto second = std::make_shared<FaultyAllocator>();
  ASSERT_OK_AND_ASSIGN(const auto multi, MultiAllocator::Create("root", {first, second}));
  EXPECT_OK(Allocate(*multi, HeapBytes(8)));
  EXPECT_EQ(second->calls, 0);
  first->failing_call = 2;
  EXPECT_OK(Allocate(*multi, HeapBytes(8)));

  second->failing_call = 2;
  EXPECT_THAT(Allocate(*multi, AllocationSpec(8, kAllocDefault)),
              StatusIs(StatusCode::kUnavailable, AllOf(HasSubstr("this allocation: faulty: FAILED_PRECONDITION: "),
                                                       EndsWith("; faulty: UNAVAILABLE: injected;"))));
  EXPECT_THAT(Allocate(**MultiAllocator::Create("none", {}), HeapBytes(8)), StatusIs(StatusCode::kUnavailable));
}

}  // namespace
}  // namespace rezaz
