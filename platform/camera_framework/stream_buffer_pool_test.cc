/*
 * Takes one blob stream with two buffers through refusals, lending, a return from another thread
 * and a late return after `Clear`.
 */
#include "platform/camera_framework/stream_buffer_pool.h"

#include <gtest/gtest.h>

#include <thread>

namespace android::vorivu_camera_hal {
namespace {

using namespace std::chrono_literals;

TEST(StreamBufferPoolTest, LendsEachBufferOnceUntilItComesBack) {
  const Stream stream = {.id = 1, .width = 64, .height = 48, .buffer_size = 5000};
  const HalStream hal_stream = {.id = 1, .override_format = ui::PixelFormat::BLOB, .max_buffers = 2};
  StreamBufferPool pool;
  ASSERT_EQ(pool.AddStream(stream, hal_stream), OK);
  std::vector<StreamBuffer> lent;
  EXPECT_EQ(pool.Take(2, 1, 0ms, &lent), -EINVAL);
  // Three buffers are asked of two. A refusal appends nothing, which the size check below relies
  // on.
  EXPECT_EQ(pool.Take(1, 3, 0ms, &lent), -ETIMEDOUT);
  ASSERT_EQ(pool.Take(1, 2, 0ms, &lent), OK);
  ASSERT_EQ(lent.size(), 2u);
  uint64_t width = 0;
  GraphicBufferMapper::get().getWidth(lent[0].buffer, &width);
  EXPECT_EQ(width, stream.buffer_size);
  {
    // The thread is joined at the end of the block. The long timeout only bounds a failing run.
    std::jthread reader([&pool, buffer = lent[1]] { pool.Return(buffer); });
    ASSERT_EQ(pool.Take(1, 1, 20s, &lent), OK);
  }
  EXPECT_EQ(lent[2].buffer, lent[1].buffer);

  pool.Clear();
  ASSERT_EQ(pool.AddStream(stream, hal_stream), OK);
  ASSERT_EQ(pool.Take(1, 2, 0ms, &lent), OK);
  // This buffer has an identifier from before `Clear`, 1 or 2, while the new ones have 3 and 4.
  pool.Return(lent[0]);
  EXPECT_EQ(pool.Take(1, 1, 0ms, &lent), -ETIMEDOUT) << "a buffer of the old configuration frees none of the new";
}

}  // namespace
}  // namespace android::vorivu_camera_hal
