/*
 * Makes plain files pollable by putting an inotify descriptor in the place of each wanted one.
 * Poll waits on this substituted list, then translates the outcome back into the caller's entries
 * as POLLPRI | POLLERR. The watches are shared by all callers and keyed by descriptor number.
 */
#include "platform/imaging_driver/file_watches.h"

#include <sys/inotify.h>

#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace imaging_driver {
namespace {

// The path under /proc leads to the open file, so its name need not be known.
Descriptor WatchFile(int fd) {
  Descriptor watch(inotify_init1(IN_NONBLOCK | IN_CLOEXEC));
  const std::string file = "/proc/self/fd/" + std::to_string(fd);
  const bool watched = watch.valid() && inotify_add_watch(watch.get(), file.c_str(), IN_CLOSE_WRITE) >= 0;
  return watched ? std::move(watch) : Descriptor();
}

// Reads until the non-blocking descriptor is empty; otherwise the next poll would report the same
// change again.
void Drain(int watch) {
  alignas(inotify_event) char events[1024];
  while (read(watch, events, sizeof(events)) > 0) continue;
}

}  // namespace

FileWatches& FileWatches::Get() {
  static FileWatches& watches = *std::make_unique<FileWatches>().release();  // used during static destruction too
  return watches;
}

int FileWatches::Poll(std::span<pollfd> fds, int timeout_ms) {
  std::vector<pollfd> polled(fds.begin(), fds.end());
  for (pollfd& file : polled) {
    if (!IsWanted(file)) continue;
    const platform::MutexLock lock(mutex_);
    const auto [entry, is_new] = watches_.try_emplace(file.fd);
    if (is_new) entry->second.descriptor = WatchFile(file.fd);
    // A file that was never reported counts as ready, so the poll must not wait.
    if (!entry->second.was_reported) timeout_ms = 0;
    file = {.fd = entry->second.descriptor.get(), .events = POLLIN, .revents = 0};
  }
  if (const int result = poll(polled.data(), polled.size(), timeout_ms); result < 0) return result;

  int ready = 0;
  for (size_t i = 0; i < fds.size(); ++i) {
    fds[i].revents = IsWanted(fds[i]) ? 0 : polled[i].revents;
    if (fds[i].revents != 0) ++ready;
  }
  // The watches are neither drained nor marked here, so the next call still finds their changes.
  if (ready > 0) return ready;
  const platform::MutexLock lock(mutex_);
  for (size_t i = 0; i < fds.size(); ++i) {
    if (!IsWanted(fds[i])) continue;
    const bool is_first = !std::exchange(watches_[fds[i].fd].was_reported, true);
    if (!is_first && polled[i].revents == 0) continue;
    Drain(polled[i].fd);
    fds[i].revents = POLLPRI | POLLERR;
    ++ready;
  }
  return ready;
}

void FileWatches::Forget(int fd) {
  const platform::MutexLock lock(mutex_);
  // Otherwise a new file that gets the same number would inherit the old watch.
  watches_.erase(fd);
}

}  // namespace imaging_driver
