/*
 * Plays the secure side of a connection with a socket pair and no thread. tipc_connect queues the
 * answer before handing out the client's end; the client writes its request and reads the answer;
 * tipc_close then collects the request from the other end and records it, so a request cannot be
 * taken before that.
 */
#include "platform/android/trusty.h"

#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <map>
#include <string_view>

#include "platform/android/recent_calls.h"
#include "platform/thread/mutex.h"

namespace {

constexpr std::string_view kDevice = "/dev/trusty-ipc-dev0";
constexpr std::string_view kSecureCameraPort = "com.android.trusty.secure_camera";
// 8 + 3 * 4 = 20, while sizeof gives 24 where uint64_t is aligned to 8 bytes.
constexpr ssize_t kRequestBytes = 20;  // the record without its padding

struct SecureWorld {
  static SecureWorld& Get() {
    [[clang::no_destroy]] static SecureWorld world;
    return world;
  }

  platform::RecentCalls<platform::SecureCameraRequest> requests;
  platform::Mutex mutex;
  std::optional<int32_t> result ABSL_GUARDED_BY(mutex) = 0;
  std::map<int, int> own_ends ABSL_GUARDED_BY(mutex);  // by the client's end
};

}  // namespace

int tipc_connect(const char* device, const char* port) {
  if (device != kDevice || port != kSecureCameraPort) return -ENOENT;
  SecureWorld& world = SecureWorld::Get();
  platform::MutexLock lock(world.mutex);
  if (!world.result) return -ECONNREFUSED;

  int ends[2];
  if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0) return -errno;
  // Nobody listens at our end, so the answer waits there before the request is made.
  if (write(ends[1], &*world.result, sizeof(int32_t)) < 0) {
    // Saved because close may change errno.
    const int error = errno;
    for (const int end : ends) close(end);
    return -error;
  }
  world.own_ends[ends[0]] = ends[1];
  return ends[0];
}

int tipc_close(int fd) {
  SecureWorld& world = SecureWorld::Get();
  platform::MutexLock lock(world.mutex);
  // A descriptor that did not come from tipc_connect has no entry and is merely closed.
  if (const auto own_end = world.own_ends.extract(fd)) {
    platform::SecureCameraRequest request = {};
    // Without MSG_DONTWAIT, a client that sent nothing would block here. A message shorter than 20
    // bytes is not recorded.
    if (recv(own_end.mapped(), &request, kRequestBytes, MSG_DONTWAIT) == kRequestBytes) world.requests.Add(request);
    close(own_end.mapped());
  }
  return close(fd);
}

namespace platform {

std::vector<SecureCameraRequest> TakeSecureCameraRequests() { return SecureWorld::Get().requests.Take(); }

// Open connections keep the answer already queued for them.
void SetSecureCameraResult(std::optional<int32_t> result) {
  SecureWorld& world = SecureWorld::Get();
  platform::MutexLock lock(world.mutex);
  world.result = result;
}

}  // namespace platform
