#include "platform/android/fdtrack.h"

#include <fcntl.h>

#include <cstdlib>
#include <filesystem>
#include <set>

void fdtrack_iterate(fdtrack_callback_t callback, void* argument) {
  std::set<int> descriptors;
  std::error_code error;
  for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd", error)) {
    descriptors.insert(std::atoi(entry.path().filename().c_str()));
  }
  // The listing had a descriptor of its own.
  std::erase_if(descriptors, [](int fd) { return fcntl(fd, F_GETFD) < 0; });
  for (const int fd : descriptors) {
    if (!callback(fd, nullptr, nullptr, 0, argument)) return;
  }
}
