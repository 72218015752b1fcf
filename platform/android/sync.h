// Sync fences: descriptors that become readable, for good, when some work is done.
#pragma once

// 0 once the fence is signalled, whatever its status; otherwise -1 with errno ETIME (not within
// `timeout_ms`; negative: no limit) or EINVAL (not a descriptor).
int sync_wait(int fd, int timeout_ms);

namespace platform {

// The two ends of a fence, both owned by the caller. Writing an int32 status (0, or a negative
// errno) to `signal_fd` makes `fence_fd` and all its duplicates readable; a second write changes
// nothing. Closing `signal_fd` unsignalled counts as -ECANCELED, so nobody waits for a dead
// producer. Writing after every fence descriptor is closed gives EPIPE and raises no signal.
struct SyncFence {
  int fence_fd;
  int signal_fd;
};

// {-1, -1} with errno on failure.
SyncFence MakeSyncFence();

}  // namespace platform
