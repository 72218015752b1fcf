/*
 * Notes requests to move a thread or process into scheduling groups and answers whether all the
 * named profiles are defined. Both setters go through Record, which appends to one process-wide
 * list; TakeTaskProfileCalls hands that list over.
 */
#include "platform/android/task_profiles.h"

#include <unistd.h>

#include <algorithm>
#include <string_view>

#include "platform/android/recent_calls.h"

namespace {

constexpr std::string_view kDefinedProfiles[] = {
    "CameraServicePerformance",     "NormalPerformance",         "CameraServiceMidCapacity",
    "CameraServiceMidHighCapacity", "CameraServiceHighCapacity", "CameraServiceCapacity",
};

platform::RecentCalls<platform::TaskProfileCall>& Calls() {
  [[clang::no_destroy]] static platform::RecentCalls<platform::TaskProfileCall> calls;
  return calls;
}

// The call is stored before its names are checked, so a refused one is listed too. An empty list
// of profiles gives true.
bool Record(pid_t id, const std::vector<std::string>& profiles) {
  Calls().Add({id != 0 ? id : gettid(), profiles});
  return std::ranges::all_of(profiles,
                             [](const std::string& name) { return std::ranges::count(kDefinedProfiles, name) != 0; });
}

}  // namespace

bool SetTaskProfiles(pid_t tid, const std::vector<std::string>& profiles, bool) { return Record(tid, profiles); }

bool SetProcessProfiles(uid_t, pid_t pid, const std::vector<std::string>& profiles) { return Record(pid, profiles); }

namespace platform {

std::vector<TaskProfileCall> TakeTaskProfileCalls() { return Calls().Take(); }

}  // namespace platform
