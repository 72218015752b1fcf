/*
 * Checks that the fence factory takes no part in the equality and hash of a spec, while size or
 * image, flags and kind of request do.
 */
#include "rezaz/api/memory/allocation_spec.h"

#include "absl/hash/hash.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

TEST(AllocationSpecTest, OnlyTheFenceFactoryMakesNoDifference) {
  const auto blob = [] { return *ImageFormat::Make({8, 1}, HalPixelFormat::BLOB); };
  const auto make_all = [&](const FenceFactory& factory) {
    return std::vector{AllocationSpec(8, kAllocDefault, factory), AllocationSpec(8, kAllocHeap, factory),
                       AllocationSpec(blob(), kAllocDefault, factory), AllocationSpec(blob(), kAllocHeap, factory),
                       AllocationSpec(FrameworkImageRequest{8, 0}, factory)};
  };
  const auto plain = make_all({});
  const auto fenced = make_all(GetSoftwareFenceFactory());
  for (size_t i = 0; i < plain.size(); ++i) {
    EXPECT_EQ(absl::HashOf(plain[i]), absl::HashOf(fenced[i]));
    // Both lists hold the five specs in the same order, so a spec may equal only its own
    // counterpart: 8 bytes with kAllocHeap must differ from 8 bytes with kAllocDefault.
    for (size_t j = 0; j < plain.size(); ++j) EXPECT_EQ(plain[i] == fenced[j], i == j);
  }
}

}  // namespace
}  // namespace rezaz
