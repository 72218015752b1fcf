#include "platform/imaging_driver/fence.h"

#include <linux/sync_file.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdint>
#include <map>
#include <memory>

#include "platform/imaging_driver/descriptor.h"
#include "platform/imaging_driver/qmis_uapi.h"
#include "platform/thread/mutex.h"

namespace imaging_driver {
namespace {

// The driver keeps no signal end of its own, or an abandoned fence would never signal. It only notes where the maker's
// is; the inodes tell whether that number still means the same.
struct SignalEnds {
  struct Inodes {
    ino_t fence = 0;
    ino_t signal = 0;
  };
  platform::Mutex mutex;
  std::map<int, Inodes> by_descriptor ABSL_GUARDED_BY(mutex);
};

SignalEnds& GetSignalEnds() {
  static SignalEnds& ends = *std::make_unique<SignalEnds>().release();  // fences outlive static destruction
  return ends;
}

ino_t InodeOf(int fd) {
  struct stat file{};
  return fstat(fd, &file) == 0 ? file.st_ino : 0;
}

int KernelFenceStatus(int fd) {
  sync_file_info info{};
  return ioctl(fd, SYNC_IOC_FILE_INFO, &info) == 0 ? info.status : -errno;
}

}  // namespace

platform::SyncFence MakeFence() {
  const platform::SyncFence fence = platform::MakeSyncFence();
  if (fence.fence_fd < 0) return fence;
  SignalEnds& ends = GetSignalEnds();
  const platform::MutexLock lock(ends.mutex);
  ends.by_descriptor[fence.signal_fd] = {InodeOf(fence.fence_fd), InodeOf(fence.signal_fd)};
  return fence;
}

int FenceStatus(int fence_fd) {
  int32_t error = 0;
  const ssize_t size = recv(fence_fd, &error, sizeof(error), MSG_PEEK | MSG_DONTWAIT);
  if (size == 0) return -ECANCELED;
  if (size > 0) return error == 0 ? QMIS_FENCE_STATUS_SUCCESS : (error < 0 ? error : -EINVAL);
  if (errno == EAGAIN) return QMIS_FENCE_STATUS_NOT_SIGNALED;
  return errno == ENOTSOCK ? KernelFenceStatus(fence_fd) : -errno;
}

int DuplicateSignalEnd(int fence_fd) {
  const ino_t fence = InodeOf(fence_fd);
  SignalEnds& ends = GetSignalEnds();
  const platform::MutexLock lock(ends.mutex);
  for (const auto& [fd, inodes] : ends.by_descriptor) {
    if (inodes.fence != fence) continue;
    Descriptor copy = Descriptor::Duplicate(fd);
    if (copy.valid() && InodeOf(copy.get()) == inodes.signal) return copy.release();
  }
  return -1;
}

void SignalFence(int signal_fd, int error) {
  const int32_t value = error;
  send(signal_fd, &value, sizeof(value), MSG_NOSIGNAL | MSG_DONTWAIT);  // fails when nobody holds the fence any more
}

}  // namespace imaging_driver
