#include "platform/imaging_driver/posix.h"

#include <fcntl.h>
#include <linux/sync_file.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <string_view>
#include <utility>

#include "platform/android/properties.h"
#include "platform/android/simulated_world.h"
#include "platform/imaging_driver/fence.h"
#include "platform/imaging_driver/file_watches.h"
#include "platform/imaging_driver/machine.h"
#include "platform/imaging_driver/node_client.h"
#include "platform/thread/mutex.h"

namespace imaging_driver {
namespace {

constexpr std::string_view kNodePrefix = "/dev/qmis-";

// A running command shares its client, which closes the descriptor when the last share goes.
class OpenNodes {
 public:
  static OpenNodes& Get() {
    static OpenNodes& nodes = *std::make_unique<OpenNodes>().release();  // used during static destruction too
    return nodes;
  }

  int Add(std::shared_ptr<NodeClient> client) {
    const int fd = client->fd();
    const platform::MutexLock lock(mutex_);
    clients_[fd] = std::move(client);
    return fd;
  }

  std::shared_ptr<NodeClient> Find(int fd) {
    const platform::MutexLock lock(mutex_);
    const auto found = clients_.find(fd);
    return found == clients_.end() ? nullptr : found->second;
  }

  std::shared_ptr<NodeClient> Take(int fd) {
    const platform::MutexLock lock(mutex_);
    auto entry = clients_.extract(fd);
    return entry.empty() ? nullptr : std::move(entry.mapped());
  }

 private:
  platform::Mutex mutex_;
  std::map<int, std::shared_ptr<NodeClient>> clients_ ABSL_GUARDED_BY(mutex_);
};

int Fail(int error_number) {
  errno = error_number;
  return -1;
}

bool IsSocket(int fd) {
  struct stat file{};
  return fstat(fd, &file) == 0 && S_ISSOCK(file.st_mode);
}

}  // namespace

int Open(const char* path, int flags) {
  const std::string_view name = path;
  if (!name.starts_with(kNodePrefix)) return open(path, flags, DEFFILEMODE);
  DeviceNode* const node = Machine::Get().Find(name.substr(kNodePrefix.size()));
  if (node == nullptr) return Fail(ENOENT);
  std::unique_ptr<NodeClient> client = node->Open();
  return client == nullptr ? -1 : OpenNodes::Get().Add(std::move(client));
}

int Close(int fd) {
  if (OpenNodes::Get().Take(fd) != nullptr) return 0;
  FileWatches::Get().Forget(fd);
  return close(fd);
}

ssize_t Read(int fd, void* buffer, size_t count) {
  const std::shared_ptr<NodeClient> client = OpenNodes::Get().Find(fd);
  return client != nullptr ? client->ReadFeatures(buffer, count) : read(fd, buffer, count);
}

int Poll(pollfd* fds, nfds_t count, int timeout_ms) {
  const std::span polled(fds, count);
  return std::ranges::any_of(polled, FileWatches::IsWanted) ? FileWatches::Get().Poll(polled, timeout_ms)
                                                            : poll(fds, count, timeout_ms);
}

int Ioctl(int fd, unsigned long request, void* argument) {
  if (const std::shared_ptr<NodeClient> client = OpenNodes::Get().Find(fd)) {
    return request == QMIS_IOC_COMMAND ? client->Command(static_cast<qmis_cmd_header*>(argument)) : Fail(ENOTTY);
  }
  if (request != SYNC_IOC_FILE_INFO || !IsSocket(fd)) return ioctl(fd, request, argument);
  if (argument == nullptr) return Fail(EFAULT);
  static_cast<sync_file_info*>(argument)->status = FenceStatus(fd);
  return 0;
}

// Each wait for the device asks, many times a frame.
double TimeoutScale() {
  struct Parsed {
    uint32_t version;  // of the properties; none has 0
    float scale;
  };
  static std::atomic<Parsed> latest = {};
  Parsed parsed = latest;
  if (const uint32_t version = platform::PropertyVersion(); version != parsed.version)
    latest = parsed = {version, platform::PositiveSimProperty("timeout_scale", 50)};
  return parsed.scale;
}

}  // namespace imaging_driver
