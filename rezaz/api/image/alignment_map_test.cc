#include "rezaz/api/image/alignment_map.h"

#include <cstring>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/memory/allocator_test_util.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;

TEST(AlignmentMapTest, UnpacksSignedVectorsOnceItIsComplete) {
  HeapAllocator heap("heap");
  const auto packed = *AllocateBuffer(heap, 64, kAllocHeap, GetSoftwareFenceFactory(), {});
  const auto map = AlignmentMap::Make({65, 128}, packed, AlignmentMap::EntryType::kPacked, 2, 16);
  EXPECT_EQ(map->GetWidth(), 2);
  ASSERT_EQ(map->GetRowStride(), 8);
  const uint32_t entry = 0xFFE'7FF'2A;
  constexpr int kIndex = 9;  // the second block of the second row
  std::memcpy(AddressOf(*packed) + kIndex * sizeof(entry), &entry, sizeof(entry));

  std::shared_ptr<Buffer> buffer;
  EXPECT_THAT(map->UnpackMotionVectors(heap, &buffer), StatusIs(StatusCode::kUnavailable));
  packed->Signal(OkStatus());
  ASSERT_OK_AND_ASSIGN(const auto vectors, map->UnpackMotionVectors(heap, &buffer));
  int32_t vector[2];
  std::memcpy(vector, vectors->GetData() + kIndex * sizeof(vector), sizeof(vector));
  EXPECT_THAT(vector, ElementsAre(-2, 2047));
  ASSERT_OK_AND_ASSIGN(const auto errors, map->UnpackMatchingErrors(heap, &buffer));
  EXPECT_EQ(errors->GetData()[kIndex], 0x2A);

  const auto too_large = AlignmentMap::Make({65, 129}, packed, AlignmentMap::EntryType::kPacked, 2, 16);
  EXPECT_THAT(too_large->UnpackMatchingErrors(heap, &buffer), StatusIs(StatusCode::kOutOfRange));
}

}  // namespace
}  // namespace rezaz
