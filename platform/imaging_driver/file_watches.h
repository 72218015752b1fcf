// Lets programs poll plain files for changes, as they poll the files of sysfs.
#pragma once

#include <poll.h>

#include <map>
#include <span>

#include "platform/imaging_driver/descriptor.h"
#include "platform/thread/mutex.h"

namespace imaging_driver {

// Thread-safe.
class FileWatches {
 public:
  static FileWatches& Get();

  // Who polls a file of sysfs asks for nothing else.
  static bool IsWanted(const pollfd& polled) { return polled.events == POLLPRI; }

  // A file has changed when a writer closes it. The change is kept until no other descriptor is ready, since whoever
  // is interrupted does not look at the files.
  int Poll(std::span<pollfd> fds, int timeout_ms);
  void Forget(int fd);  // before it is closed

 private:
  struct Watch {
    Descriptor descriptor;
    bool was_reported = false;
  };

  platform::Mutex mutex_;
  std::map<int, Watch> watches_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace imaging_driver
