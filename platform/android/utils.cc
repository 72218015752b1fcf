/*
 * Wraps clock reads, error texts and whole-file transfers around the system calls. The whole-file
 * functions share Open and CloseAfter, and WriteStringToFile sends its bytes through WriteFully.
 */
#include "platform/android/utils.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdlib>
#include <ctime>
#include <system_error>

nsecs_t systemTime(int clock) {
  constexpr nsecs_t kNanosPerSecond = 1'000'000'000;
  // An unknown clock number falls back to the monotonic clock.
  clockid_t id = CLOCK_MONOTONIC;
  if (clock == SYSTEM_TIME_REALTIME) id = CLOCK_REALTIME;
  if (clock == SYSTEM_TIME_BOOTTIME) id = CLOCK_BOOTTIME;
  timespec now{};
  clock_gettime(id, &now);
  return now.tv_sec * kNanosPerSecond + now.tv_nsec;
}

namespace android {

std::string statusToString(status_t status) {
  // Either sign works: -22 and 22 give the same text, followed by the status as passed.
  const auto error_number = static_cast<int>(std::llabs(status));
  return std::generic_category().message(error_number) + " (" + std::to_string(status) + ")";
}

namespace base {
namespace {

int Open(const std::string& path, int flags, bool follow_symlinks) {
  constexpr mode_t kNewFileMode = 0666;
  return TEMP_FAILURE_RETRY(open(path.c_str(), flags | O_CLOEXEC | (follow_symlinks ? 0 : O_NOFOLLOW), kNewFileMode));
}

// Whether the transfer and the close both succeeded; errno tells of the first failure.
bool CloseAfter(bool transferred, int fd) {
  // The close may overwrite errno, so the transfer's error is kept aside.
  const int error_number = errno;
  const bool closed = close(fd) == 0;
  if (!transferred) errno = error_number;
  return transferred && closed;
}

}  // namespace

bool ReadFileToString(const std::string& path, std::string* content, bool follow_symlinks) {
  // Cleared first, so a failed open leaves it empty; a later read error leaves the part read so
  // far.
  content->clear();
  const int fd = Open(path, O_RDONLY, follow_symlinks);
  if (fd < 0) return false;
  char chunk[16 * 1024];
  ssize_t count = 0;
  while ((count = TEMP_FAILURE_RETRY(read(fd, chunk, sizeof(chunk)))) > 0) content->append(chunk, count);
  return CloseAfter(count == 0, fd);
}

bool WriteStringToFile(const std::string& content, const std::string& path, bool follow_symlinks) {
  // Truncation happens at the open, so a failed write can leave an empty or partial file.
  const int fd = Open(path, O_WRONLY | O_CREAT | O_TRUNC, follow_symlinks);
  return fd >= 0 && CloseAfter(WriteFully(fd, content.data(), content.size()), fd);
}

bool WriteFully(int fd, const void* data, size_t byte_count) {
  const auto* next = static_cast<const char*>(data);
  while (byte_count > 0) {
    const ssize_t count = TEMP_FAILURE_RETRY(write(fd, next, byte_count));
    if (count < 0) return false;
    // If write takes 4 of 10 bytes, the next round starts at byte 4 with 6 left.
    next += count;
    byte_count -= count;
  }
  return true;
}

}  // namespace base
}  // namespace android
