/*
 * Runs the proxy against the platform's real allocator. Each test allocates small buffers, looks
 * at the usage, sizes or error code that comes back, and frees by id. Where a buffer is refused or
 * freed through another proxy, the process's resources are counted before and after, so that a
 * leak shows as a difference.
 */
#include "rezaz/memory/gralloc_proxy_impl.h"

#include <cerrno>

#include "rezaz/api/image/usage.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/memory/allocator_test_util.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;

TEST(GrallocProxyImplTest, ConvertsUsage) {
  // The display bit adds nothing to the result for 0, and 0x2 ends up the same as 0x3.
  const std::pair<uint64_t, uint64_t> kCases[] = {{0, 0x20000},
                                                  {0x2, 0x20003},
                                                  {0x3, 0x20003},
                                                  {0x124, 0x64100},
                                                  {0xC000, 0x20030},
                                                  {kUsageDisplay, 0x20000},
                                                  {kUsageNoCompression, 0x20020000}};
  GrallocProxyImpl proxy;
  for (const auto& [usage, expected] : kCases) {
    GrallocAllocation allocation;
    ASSERT_EQ(proxy.Allocate({64, 2}, HalPixelFormat::YCBCR_420_888, usage, &allocation), 0);
    EXPECT_EQ(allocation.usage, expected);
    // One buffer holds all planes: 64 * 2 bytes of luma and half as much chroma, 128 + 64 = 192.
    EXPECT_THAT(allocation.buffer_sizes, ElementsAre(192));
    EXPECT_EQ(proxy.Free(allocation.buffer_id), 0);
  }
}

TEST(GrallocProxyImplTest, AnotherProxyFreesTheRightBufferOnce) {
  const ProcessResources before = ProcessResources::Count();
  GrallocAllocation old, fresh;
  // The temporary proxy is gone after this statement, so only the shared table still knows the
  // buffer.
  ASSERT_EQ(GrallocProxyImpl().Allocate({8, 1}, HalPixelFormat::BLOB, 0, &old), 0);
  GrallocProxyImpl proxy;
  ASSERT_EQ(proxy.Allocate({8, 1}, HalPixelFormat::BLOB, 0, &fresh), 0);
  EXPECT_EQ(proxy.Free(old.buffer_id), 0);
  // A second free must miss; `fresh` is still out and would be lost if its id were the same.
  EXPECT_EQ(proxy.Free(old.buffer_id), -EINVAL);
  EXPECT_EQ(proxy.Free(fresh.buffer_id), 0);
  EXPECT_EQ(ProcessResources::Count(), before);
}

TEST(GrallocProxyImplTest, ARefusedBufferIsFreed) {
  const ProcessResources before = ProcessResources::Count();
  GrallocProxyImpl proxy;
  GrallocAllocation allocation;
  EXPECT_EQ(proxy.Allocate({8, 1}, HalPixelFormat::BLOB, 0, nullptr), -EINVAL);
  EXPECT_EQ(proxy.Allocate({0, 0}, HalPixelFormat::BLOB, 0, &allocation), -ENOMEM);

  // The platform hands this one out; only then it turns out to be too large.
  const LogCapture log;
  // 32768 * 32768 pixels of 2 bytes are 2147483648 bytes, one more than an int32_t holds.
  EXPECT_EQ(proxy.Allocate({1 << 15, 1 << 15}, HalPixelFormat::RAW16, 0, &allocation), -EINVAL);
  EXPECT_EQ(log.text(), "Unsupported buffer size, 2147483648\n");
  EXPECT_EQ(allocation.handle, nullptr);
  EXPECT_EQ(ProcessResources::Count(), before);
}

TEST(GrallocSupportsCompressionTest, AsksThePlatform) {
  const ProcessResources before = ProcessResources::Count();
  EXPECT_TRUE(GrallocSupportsCompression(HalPixelFormat::YCBCR_420_TILE_9, {64, 64}, kUsageDisplay));
  EXPECT_TRUE(GrallocSupportsCompression(HalPixelFormat::YCBCR_P010_TILE_6, {64, 64}, kUsageDisplay));
  // An empty size yields false rather than a fatal error.
  EXPECT_FALSE(GrallocSupportsCompression(HalPixelFormat::YCBCR_420_TILE_6, {0, 0}, kUsageDisplay));
  EXPECT_EQ(ProcessResources::Count(), before);
}

}  // namespace
}  // namespace rezaz
