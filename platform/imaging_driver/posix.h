// The five system calls through which a program reaches the kernel. They serve /dev/qmis-* from the simulated machine
// and pass everything else to the C library, whose conventions they keep: -1 and errno on failure. Thread-safe.
#pragma once

#include <poll.h>
#include <sys/types.h>

#include <cstddef>

namespace imaging_driver {

// The descriptor of a node is a real one, readable while an event is queued, so poll and epoll work on it.
int Open(const char* path, int flags);

// A command that runs on another thread is finished first.
int Close(int fd);

// A node gives its feature text, from the start at every call.
ssize_t Read(int fd, void* buffer, size_t count);

// Reports a plain file that somebody has written as the kernel does a sysfs file: as POLLPRI, when only that is asked
// for, and once for a descriptor that was not polled before.
int Poll(pollfd* fds, nfds_t count, int timeout_ms);

// Serves QMIS_IOC_COMMAND on nodes and SYNC_IOC_FILE_INFO on fences.
int Ioctl(int fd, unsigned long request, void* argument);

// By how much the short limits of waits for the device grow: 1 on a phone. Here it is
// "vendor.camera.sim.timeout_scale", 50 unless that is a positive number.
double TimeoutScale();

}  // namespace imaging_driver
