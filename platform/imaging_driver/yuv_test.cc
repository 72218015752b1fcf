/*
 * Checks that a frame still in use when its pool is cleared gives its memory back to the heap on
 * release.
 */
#include "platform/imaging_driver/yuv.h"

#include <gtest/gtest.h>
#include <malloc.h>

namespace imaging_driver {
namespace {

// Large blocks may be mapped on their own, and mallinfo2 counts those only in hblkhd.
size_t HeapBytes() {
  const struct mallinfo2 heap = mallinfo2();
  return heap.uordblks + heap.hblkhd;
}

TEST(YuvFramePool, FreesWhatComesBackAfterItWasCleared) {
  YuvFramePool pool;
  const size_t before = HeapBytes();
  std::shared_ptr<YuvFrame> frame = pool.New(1920, 1080);
  pool.Clear();
  frame.reset();
  EXPECT_LT(HeapBytes(), before + 1920 * 1080);  // a third of the frame
}

}  // namespace
}  // namespace imaging_driver
