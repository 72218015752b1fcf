#include "platform/android/native_handle.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>

namespace {

constexpr int kMaxCount = 1024;

}  // namespace

native_handle_t* native_handle_create(int num_fds, int num_ints) {
  if (num_fds < 0 || num_ints < 0 || num_fds > kMaxCount || num_ints > kMaxCount) {
    errno = EINVAL;
    return nullptr;
  }
  auto* handle =
      static_cast<native_handle_t*>(std::calloc(1, sizeof(native_handle_t) + sizeof(int) * (num_fds + num_ints)));
  if (handle == nullptr) return nullptr;
  handle->version = sizeof(native_handle_t);
  handle->numFds = num_fds;
  handle->numInts = num_ints;
  std::fill_n(handle->data, num_fds, -1);
  return handle;
}

native_handle_t* native_handle_clone(const native_handle_t* handle) {
  if (handle == nullptr) return nullptr;
  native_handle_t* clone = native_handle_create(handle->numFds, handle->numInts);
  if (clone == nullptr) return nullptr;
  for (int i = 0; i < handle->numFds; ++i) {
    clone->data[i] = fcntl(handle->data[i], F_DUPFD_CLOEXEC, 0);
    if (clone->data[i] < 0) {
      native_handle_close(clone);
      native_handle_delete(clone);
      return nullptr;
    }
  }
  std::copy_n(handle->data + handle->numFds, handle->numInts, clone->data + handle->numFds);
  return clone;
}

int native_handle_close(const native_handle_t* handle) {
  if (handle == nullptr) return 0;
  const int saved_errno = errno;
  for (int i = 0; i < handle->numFds; ++i) {
    if (handle->data[i] >= 0) close(handle->data[i]);
  }
  errno = saved_errno;
  return 0;
}

int native_handle_delete(native_handle_t* handle) {
  std::free(handle);
  return 0;
}
