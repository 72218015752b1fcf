// The platform's small utilities: its error numbers, clocks and whole-file reads and writes.
#pragma once

#include <cerrno>
#include <cstddef>
#include <cstdint>
#include <string>

namespace android {

// 0, or a negated errno.
using status_t = int32_t;
inline constexpr status_t OK = 0;
inline constexpr status_t NO_MEMORY = -ENOMEM;
inline constexpr status_t BAD_VALUE = -EINVAL;
inline constexpr status_t NAME_NOT_FOUND = -ENOENT;
inline constexpr status_t INVALID_OPERATION = -ENOSYS;

// "Invalid argument (-22)".
std::string statusToString(status_t status);

// IEEE 754 binary16.
using half = _Float16;

// Right and bottom are exclusive.
struct Rect {
  Rect(int32_t width, int32_t height) : right(width), bottom(height) {}
  Rect(int32_t l, int32_t t, int32_t r, int32_t b) : left(l), top(t), right(r), bottom(b) {}

  int32_t left = 0;
  int32_t top = 0;
  int32_t right;
  int32_t bottom;
};

}  // namespace android

using nsecs_t = int64_t;
enum { SYSTEM_TIME_REALTIME = 0, SYSTEM_TIME_MONOTONIC = 1, SYSTEM_TIME_BOOTTIME = 4 };
nsecs_t systemTime(int clock = SYSTEM_TIME_MONOTONIC);

namespace android::base {

// These repeat interrupted and partial transfers, and return false with errno set. Without
// `follow_symlinks`, a link as the last component of the path fails.
bool ReadFileToString(const std::string& path, std::string* content, bool follow_symlinks = false);
bool WriteStringToFile(const std::string& content, const std::string& path, bool follow_symlinks = false);
bool WriteFully(int fd, const void* data, size_t byte_count);

}  // namespace android::base
