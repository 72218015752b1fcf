/*
 * Records the latest holds in a ring and adds up how much of them lies after a given moment.
 * NoteHoldBegins and NoteHoldEnds come in pairs around a running hold, while NoteStall enters a
 * finished one.
 */
#include "platform/imaging_driver/held_time.h"

#include <algorithm>
#include <array>

#include "platform/imaging_driver/job_thread.h"
#include "platform/thread/mutex.h"

namespace imaging_driver {
namespace {

struct Hold {
  int64_t begin = 0;
  int64_t end = 0;
};

// Without destructors that matter: sensors may run while the process ends.
constinit platform::Mutex mutex;
// The oldest entry is overwritten after 64 holds. Unused entries are empty spans and add nothing.
constinit std::array<Hold, 64> recent_holds ABSL_GUARDED_BY(mutex);
constinit size_t latest ABSL_GUARDED_BY(mutex) = 0;
constinit size_t current ABSL_GUARDED_BY(mutex) = 0;  // the latest that was begun

}  // namespace

int64_t TimeHeldSince(int64_t boot_time_ns) {
  const platform::MutexLock lock(mutex);
  const int64_t now = BootTime().count();
  int64_t held = 0;
  for (const auto [begin, end] : recent_holds) {
    // Only the overlap counts: a hold from 100 to 150 adds 30 to the time since 120. One still
    // running has no end yet and counts up to now.
    held += std::max<int64_t>(std::min(end, now) - std::max(begin, boot_time_ns), 0);
  }
  return held;
}

void NoteHoldBegins() {
  const platform::MutexLock lock(mutex);
  latest = (latest + 1) % recent_holds.size();
  recent_holds[current = latest] = {BootTime().count(), INT64_MAX};
}

void NoteHoldEnds() {
  const platform::MutexLock lock(mutex);
  // Not `latest`, which a NoteStall may have moved since the hold began.
  recent_holds[current].end = BootTime().count();
}

void NoteStall(int64_t begin_boot_time_ns, int64_t end_boot_time_ns) {
  const platform::MutexLock lock(mutex);
  latest = (latest + 1) % recent_holds.size();
  recent_holds[latest] = {begin_boot_time_ns, end_boot_time_ns};
}

}  // namespace imaging_driver
