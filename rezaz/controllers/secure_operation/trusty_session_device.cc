#include "rezaz/controllers/secure_operation/trusty_session_device.h"

#include <unistd.h>

#include <utility>

#include "platform/android/trusty.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {

Status TrustySessionDevice::Connect() {
  fd_ = tipc_connect("/dev/trusty-ipc-dev0", "com.android.trusty.secure_camera");
  if (fd_ < 0) return InternalErrorBuilder() << "Failed to connect to Trusted App, fd = " << fd_;
  return OkStatus();
}

StatusOr<int32_t> TrustySessionDevice::SendRequest(std::span<const std::byte> request) {
  if (fd_ <= 0) return UnavailableError("Session not created");
  const ssize_t written = TEMP_FAILURE_RETRY(write(fd_, request.data(), request.size()));
  if (written != std::ssize(request)) {
    return InternalErrorBuilder() << "Failed to send request. " << written << " has been written, less than "
                                  << request.size() << " requested";
  }
  int32_t response = 0;
  const ssize_t received = TEMP_FAILURE_RETRY(read(fd_, &response, sizeof(response)));
  if (received != sizeof(response)) {
    return InternalErrorBuilder() << "Failed to get Trusty App response. " << received << " received, less than "
                                  << sizeof(response) << "expected";
  }
  return response;
}

void TrustySessionDevice::Close() {
  if (const int fd = std::exchange(fd_, -1); fd > 0) tipc_close(fd);
}

}  // namespace rezaz
