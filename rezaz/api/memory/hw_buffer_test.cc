/*
 * Checks the life of mappings, the refusals of Map and the choice of cache maintenance against a
 * real 64-byte descriptor. Counts of the process's shared mappings show when memory is mapped and
 * given back.
 */
#include "rezaz/api/memory/hw_buffer.h"

#include <unistd.h>

#include <tuple>

#include "platform/android/dma_buffer.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/memory/allocator_test_util.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

using enum BufferAccessMode;

class HwBufferTest : public ::testing::Test {
 protected:
  // The handler is static and would otherwise stay set for later tests, with references to locals
  // that are gone. The descriptor is closed here because buffers do not own it.
  ~HwBufferTest() override {
    HwBuffer::partial_cpu_cache_sync_handler_ = nullptr;
    close(fd_);
  }
  std::shared_ptr<HwBuffer> Make(BufferCached cached) {
    return *MakeHwBufferFromFd(fd_, 64, BufferSecurity::kNonSecure, cached, {});
  }

  const int fd_ = platform::AllocateDmaBuffer("test", 64);
};

TEST_F(HwBufferTest, MapsOnceForEachModeUntilTheLastMappingEnds) {
  const int64_t before = ProcessResources::Count().shared_mappings;
  auto buffer = Make(BufferCached::kCached);
  (*buffer->Map(8, 1, kWrite))->GetData()[0] = 42;
  ASSERT_OK(buffer->Map(0, 64, kWrite));
  ASSERT_OK_AND_ASSIGN(auto reader, buffer->Map(4, 8, kRead));
  EXPECT_OK(buffer->FlushCache(kWrite));
  buffer.reset();
  // The reader starts at byte 4, so its index 4 is byte 8, the one written through the other
  // mapping. It also keeps the buffer alive after the reset above.
  EXPECT_EQ(reader->GetData()[4], 42);
  // Two mappings for three Map calls: both kWrite calls share one, and kRead has its own.
  EXPECT_EQ(ProcessResources::Count().shared_mappings, before + 2);
  reader.reset();
  EXPECT_EQ(ProcessResources::Count().shared_mappings, before);
}

TEST_F(HwBufferTest, RefusesWhatCannotBeMapped) {
  const auto buffer = Make(BufferCached::kCached);
  // An empty range at the very end is still inside: 64 + 0 = 64.
  EXPECT_OK(buffer->Map(64, 0, kRead));
  EXPECT_THAT(buffer->Map(-1, 1, kRead), StatusIs(StatusCode::kInvalidArgument));
  EXPECT_THAT(buffer->Map(1, 64, kRead), StatusIs(StatusCode::kOutOfRange));
  // The 64-bit sum 2 + UINT64_MAX wraps to 1, which would look like a valid end.
  EXPECT_THAT(buffer->Map(2, UINT64_MAX, kRead), StatusIs(StatusCode::kOutOfRange));
  EXPECT_THAT(SecureBuffer(fd_, 64, {}).Map(0, 1, kRead), StatusIs(StatusCode::kFailedPrecondition));
  // Asking for one byte is enough to fail, since the first Map covers the full claimed size of
  // 1048576 bytes.
  EXPECT_THAT(std::make_shared<HwBuffer>(fd_, 1 << 20, BufferProperties(), FenceFactory())->Map(0, 1, kRead),
              StatusIs(StatusCode::kInvalidArgument, HasSubstr("descriptor has only")));
  EXPECT_THAT(HwBuffer(-1, 64, {}, {}).Map(0, 1, kRead), StatusIs(StatusCode::kInternal, "Invalid FD: -1"));
  EXPECT_THAT(HwBuffer(1 << 20, 64, {}, {}).Map(0, 1, kRead).status().ToString(), HasSubstr("Error mapping: "));
}

TEST_F(HwBufferTest, OnlyPartsOfCachedBuffersGoToTheHandler) {
  std::vector<std::tuple<bool, uint32_t, uint32_t>> calls;
  HwBuffer::partial_cpu_cache_sync_handler_ = [&](auto&, bool begin, uint32_t offset, uint32_t length, auto) {
    calls.emplace_back(begin, offset, length);
  };
  ASSERT_OK(Make(BufferCached::kUncached)->Map(1, 2, kRead));
  ASSERT_OK(Make(BufferCached::kCached)->Map(0, 64, kRead));
  ASSERT_OK(Make(BufferCached::kCached)->Map(4, 8, kRead));
  // Just the 8 bytes at offset 4 reach the handler, once when the mapping begins and once when it
  // is dropped. The uncached buffer and the full range leave no calls.
  EXPECT_THAT(calls, ElementsAre(std::tuple(true, 4, 8), std::tuple(false, 4, 8)));
}

}  // namespace
}  // namespace rezaz
