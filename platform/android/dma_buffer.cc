#include "platform/android/dma_buffer.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>
#include <limits>
#include <string>
#include <string_view>

namespace platform {
namespace {

constexpr size_t kMaxNameLength = 200;  // the kernel refuses long ones

}  // namespace

int AllocateDmaBuffer(const char* name, size_t size) {
  const size_t page = sysconf(_SC_PAGESIZE);
  if (size == 0 || size > static_cast<size_t>(std::numeric_limits<off_t>::max()) - page) {
    errno = size == 0 ? EINVAL : ENOMEM;
    return -1;
  }
  const std::string label(std::string_view(name != nullptr ? name : "").substr(0, kMaxNameLength));
  const int fd = memfd_create(label.c_str(), MFD_CLOEXEC | MFD_ALLOW_SEALING);
  if (fd < 0) return -1;
  if (ftruncate(fd, (size + page - 1) / page * page) != 0 ||
      fcntl(fd, F_ADD_SEALS, F_SEAL_SHRINK | F_SEAL_GROW | F_SEAL_SEAL) != 0) {
    const int error = errno;
    close(fd);
    errno = error;
    return -1;
  }
  return fd;
}

}  // namespace platform
