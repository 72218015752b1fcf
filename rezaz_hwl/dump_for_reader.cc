/*
 * Lets the caller write into an in-memory file first and then copies that to the descriptor in
 * parts of up to 16 KiB. Slowness or failure of the reader thus meets only the copying. The first
 * error ends it.
 */
#include "rezaz_hwl/dump_for_reader.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/mman.h>
#include <unistd.h>

#include <array>
#include <cerrno>

#include "absl/cleanup/cleanup.h"

namespace rezaz {
namespace {

status_t WriteAll(int fd, const char* next, size_t size) {
  while (size > 0) {
    const ssize_t written = TEMP_FAILURE_RETRY(write(fd, next, size));
    if (written >= 0) {
      next += written;
      size -= written;
    } else if (errno == EAGAIN) {  // a full pipe that does not block
      pollfd reader = {.fd = fd, .events = POLLOUT, .revents = 0};
      TEMP_FAILURE_RETRY(poll(&reader, 1, /*timeout=*/-1));
    } else {
      return -errno;
    }
  }
  return OK;
}

}  // namespace

status_t DumpForReader(int fd, const std::function<void(int file)>& write) {
  // Tested first, so that the callback does not run for a closed descriptor.
  if (fcntl(fd, F_GETFD) == -1) return -EINVAL;
  const int file = memfd_create("camera_state", MFD_CLOEXEC);
  if (file == -1) return -errno;
  const absl::Cleanup close_file = [file] { close(file); };
  write(file);

  std::array<char, 16384> part;
  // pread takes its own offset, since the callback leaves the file's position behind what it
  // wrote.
  for (off_t done = 0;;) {
    const ssize_t size = TEMP_FAILURE_RETRY(pread(file, part.data(), part.size(), done));
    if (size <= 0) return size == 0 ? OK : -errno;
    if (const status_t status = WriteAll(fd, part.data(), size); status != OK) return status;
    done += size;
  }
}

}  // namespace rezaz
