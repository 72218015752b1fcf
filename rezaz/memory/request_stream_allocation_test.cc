#include "rezaz/memory/request_stream_allocation.h"

#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

TEST(AllocateForRequestStreamTest, NamesTheFrameworksBufferOnlyWithBothIds) {
  const ImageFormat format = *ImageFormat::Make({16, 4}, HalPixelFormat::RAW16);
  EXPECT_EQ(AllocateForRequestStream(0, 0, format, kAllocSecure), AllocationSpec(FrameworkImageRequest{0, 0}));
  EXPECT_EQ(AllocateForRequestStream(-1, 3, format, kAllocSecure), AllocationSpec(format, kAllocSecure));
  EXPECT_EQ(AllocateForRequestStream(7, -1, format, kAllocSecure), AllocationSpec(format, kAllocSecure));
}

}  // namespace
}  // namespace rezaz
