#include "rezaz/utils/vector_allocator.h"

#include <vector>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/memory/allocator_test_util.h"
#include "rezaz/memory/gralloc_proxy_impl.h"
#include "rezaz/memory/grallocator.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;

using Vector = std::vector<int32_t, VectorAllocator<int32_t>>;

std::shared_ptr<Buffer> BufferOf(const Vector& vector) {
  return vector.get_allocator().GetUnderlyingBuffer(vector.data());
}

TEST(VectorAllocatorTest, EachBlockIsOneBufferThroughGrowthCopiesAndMoves) {
  const auto parent = std::make_shared<FaultyAllocator>();
  {
    Vector vector({1, 2, 3}, VectorAllocator<int32_t>(parent));
    vector.reserve(10);
    EXPECT_EQ(BufferOf(vector)->GetSize(), 40U);
    EXPECT_EQ(AddressOf(*BufferOf(vector)), reinterpret_cast<uint8_t*>(vector.data()));
    EXPECT_EQ(parent->outstanding, 1);

    const Vector copy = vector;
    Vector target = {9};
    target = std::move(vector);
    EXPECT_THAT(target, ElementsAre(1, 2, 3));
    EXPECT_NE(BufferOf(target), BufferOf(copy));
    vector.assign(1, 4);
    EXPECT_EQ(BufferOf(vector)->GetSize(), 4U);
  }
  EXPECT_EQ(parent->outstanding, 0);
}

TEST(VectorAllocatorTest, TakesFlagsForAnAllocatorWithoutHeapMemory) {
  GrallocProxyImpl proxy;
  const Vector vector(4, VectorAllocator<int32_t>(*Grallocator::Create(&proxy, 0), kAllocUncached));
  EXPECT_GE(BufferOf(vector)->GetFd(), 0);
}

TEST(VectorAllocatorDeathTest, PlainMemoryHasNoBuffer) { EXPECT_DEATH(BufferOf(Vector(4)), "is std allocator"); }

}  // namespace
}  // namespace rezaz
