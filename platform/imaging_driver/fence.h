// The driver's fences. They have the form of the platform's, a socket pair whose fence end is only ever peeked at, so
// both kinds are waited for and handed over alike. Thread-safe.
#pragma once

#include "platform/android/sync.h"

namespace imaging_driver {

// The caller owns both descriptors; -1 and errno on failure.
platform::SyncFence MakeFence();

// 0 not signalled, 1 success, otherwise a negative errno value: -ECANCELED when all signal ends were closed unused,
// -EBADF or -ENOTTY for what is no fence.
int FenceStatus(int fence_fd);

// A new descriptor that signals the fence; -1 when its signal end is closed or MakeFence did not make it.
int DuplicateSignalEnd(int fence_fd);

// `error` is 0 or a negative errno value. Only the first signal counts.
void SignalFence(int signal_fd, int error);

}  // namespace imaging_driver
