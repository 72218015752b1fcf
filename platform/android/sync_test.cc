/*
 * Checks fences through their descriptors alone: signalling, duplicates, and either end closing
 * first.
 */
#include "platform/android/sync.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cerrno>
#include <cstdint>
#include <thread>

namespace platform {
namespace {

ssize_t Signal(const SyncFence& fence, int32_t status) { return write(fence.signal_fd, &status, sizeof(status)); }

TEST(SyncFenceTest, ASignalWakesEveryDuplicateForGood) {
  const SyncFence fence = MakeSyncFence();
  const int duplicate = dup(fence.fence_fd);
  EXPECT_EQ(sync_wait(fence.fence_fd, 1), -1);
  EXPECT_EQ(errno, ETIME);
  {
    // The jthread joins at the end of the block, so the endless wait is over before the
    // descriptors are closed.
    std::jthread waiter([&] { EXPECT_EQ(sync_wait(duplicate, -1), 0); });
    EXPECT_GT(Signal(fence, -EIO), 0);
  }
  // sync_wait reads nothing, so the status stays in the socket and each later wait succeeds at
  // once.
  for (const int fd : {fence.fence_fd, duplicate, fence.fence_fd}) EXPECT_EQ(sync_wait(fd, 0), 0);
  for (const int fd : {fence.fence_fd, duplicate, fence.signal_fd}) close(fd);
}

TEST(SyncFenceTest, EitherEndMayGoFirst) {
  const SyncFence orphaned = MakeSyncFence();
  close(orphaned.signal_fd);
  EXPECT_EQ(sync_wait(orphaned.fence_fd, 0), 0);
  close(orphaned.fence_fd);

  const SyncFence unheard = MakeSyncFence();
  close(unheard.fence_fd);
  EXPECT_EQ(Signal(unheard, 0), -1);
  EXPECT_EQ(errno, EPIPE);
  // Both are refused at once in spite of the endless timeout: poll reports the closed number, and
  // -1 doesn't get that far.
  for (const int fd : {unheard.fence_fd, -1}) {
    EXPECT_EQ(sync_wait(fd, -1), -1);
    EXPECT_EQ(errno, EINVAL);
  }
  close(unheard.signal_fd);
}

}  // namespace
}  // namespace platform
