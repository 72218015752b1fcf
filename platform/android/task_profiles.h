// Puts threads and processes into the platform's scheduling groups. A workstation has none, so the calls
// are only recorded. Thread-safe.
#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

// True when every profile is one that the device defines. A `tid` of 0 is the calling thread.
bool SetTaskProfiles(pid_t tid, const std::vector<std::string>& profiles, bool use_fd_cache = false);
bool SetProcessProfiles(uid_t uid, pid_t pid, const std::vector<std::string>& profiles);

namespace platform {

struct TaskProfileCall {
  pid_t id;  // 0 is resolved to the caller's thread id
  std::vector<std::string> profiles;
};

// The calls since the last time, at most the latest 1024.
std::vector<TaskProfileCall> TakeTaskProfileCalls();

}  // namespace platform
