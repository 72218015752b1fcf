/*
 * Waits for a fence with poll, and makes one from a connected socket pair, whose one end becomes
 * readable once the other is written to or closed.
 */
#include "platform/android/sync.h"

#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <chrono>

int sync_wait(int fd, int timeout_ms) {
  using std::chrono::milliseconds;
  using std::chrono::steady_clock;
  if (fd < 0) {
    errno = EINVAL;
    return -1;
  }
  const auto deadline = steady_clock::now() + milliseconds(timeout_ms);
  pollfd watched = {.fd = fd, .events = POLLIN, .revents = 0};
  int ready;
  while ((ready = poll(&watched, 1, timeout_ms)) < 0 && errno == EINTR) {
    if (timeout_ms <= 0) continue;
    // Rounded up, as 0.4 ms cut down to 0 would end the wait early.
    const auto left = std::chrono::ceil<milliseconds>(deadline - steady_clock::now());
    timeout_ms = std::max<int>(0, left.count());
  }
  // POLLHUP, from a closed signal end, counts as signalled too.
  if (ready > 0 && (watched.revents & POLLNVAL) == 0) return 0;
  errno = ready == 0 ? ETIME : EINVAL;
  return -1;
}

namespace platform {

SyncFence MakeSyncFence() {
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0) return {-1, -1};
  return {.fence_fd = ends[0], .signal_fd = ends[1]};
}

}  // namespace platform
