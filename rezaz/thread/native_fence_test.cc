/*
 * Checks the fence against real sync fences and against handles that cannot be used. FenceOver
 * hands over a descriptor and closes the original, so a test that uses it closes only the
 * signaling end itself.
 */
#include "rezaz/thread/native_fence.h"

#include <unistd.h>

#include <future>

#include "platform/android/sync.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

// The original handle and its descriptor are gone before the fence is used.
std::unique_ptr<NativeFence> FenceOver(int fd) {
  native_handle_t* handle = native_handle_create(1, 0);
  handle->data[0] = fd;
  auto fence = std::make_unique<NativeFence>(handle);
  native_handle_close(handle);
  native_handle_delete(handle);
  return fence;
}

TEST(NativeFenceTest, IsPendingUntilTheKernelSignalsThenWakesAllWaiters) {
  const platform::SyncFence ends = platform::MakeSyncFence();
  const auto fence = FenceOver(ends.fence_fd);
  EXPECT_FALSE(fence->IsSignaled());
  // A timeout must not settle the fence, or the waiters below would get a stale result instead of
  // the kernel's.
  EXPECT_EQ(fence->WaitForDone(Milliseconds(2)), std::nullopt);

  const auto wait = [&] { return fence->WaitForDone(InfiniteDuration()); };
  std::future<FenceState> waiters[] = {std::async(std::launch::async, wait), std::async(std::launch::async, wait)};
  const int32_t success = 0;
  ASSERT_EQ(write(ends.signal_fd, &success, sizeof(success)), sizeof(success));
  for (auto& waiter : waiters) EXPECT_EQ(waiter.get(), OkStatus());
  close(ends.signal_fd);
}

TEST(NativeFenceTest, IsDoneWithoutAUsableHandle) {
  EXPECT_EQ(NativeFence(nullptr).WaitForDone(ZeroDuration()), OkStatus());
  native_handle_t* two_descriptors = native_handle_create(2, 0);
  EXPECT_EQ(NativeFence(two_descriptors).WaitForDone(ZeroDuration()), OkStatus());
  // The handle is deleted but not closed, because its two descriptor slots were never given open
  // descriptors.
  native_handle_delete(two_descriptors);
}

TEST(NativeFenceTest, HasFailedWhenItsDescriptorCannotBeCopied) {
  native_handle_t* closed = native_handle_create(1, 0);
  // The number 1048576 stands for a descriptor that is not open, so duplicating it fails.
  closed->data[0] = 1 << 20;
  EXPECT_THAT(*NativeFence(closed).WaitForDone(ZeroDuration()), StatusIs(StatusCode::kInternal));
  native_handle_delete(closed);
}

TEST(NativeFenceTest, ABrokenDescriptorCompletesItWithTheError) {
  const platform::SyncFence ends = platform::MakeSyncFence();
  const int copy = dup(ends.fence_fd);  // finds the number that the fence's own copy will get
  close(copy);
  const auto fence = FenceOver(ends.fence_fd);
  // dup takes the lowest free number, so the fence's copy landed on the one just freed. That this
  // close succeeds proves it, and the wait then meets a descriptor that is no longer open.
  ASSERT_EQ(close(copy), 0);
  EXPECT_THAT(Fence::WaitWithTimeout(fence.get(), InfiniteDuration()), StatusIs(StatusCode::kInvalidArgument));
  close(ends.signal_fd);
}

TEST(NativeFenceDeathTest, BelongsToTheKernel) {
  NativeFence fence(nullptr);
  EXPECT_DEATH(fence.Signal(OkStatus()), "Native fence cannot be signaled");
}

}  // namespace
}  // namespace rezaz
