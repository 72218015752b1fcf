#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "rezaz/api/trace/trace.h"
#include "rezaz/utils/profiling/brief_mutex.h"

namespace rezaz {

// A named BriefMutex that shows in traces how long threads wait for it and hold it. It does so when the process
// traces at the level of "vendor.camera.debug.rezaz_mutex_trace_level"; tracing of contested locks shows the waits
// only.
class ABSL_LOCKABLE TracedMutex {
 public:
  explicit TracedMutex(std::string_view name);

  // The compiler follows this mutex for callers, and the one inside for the members.
  void Lock() ABSL_EXCLUSIVE_LOCK_FUNCTION() ABSL_EXCLUSIVE_LOCK_FUNCTION(mutex_) {
    if (trace_level_ <= PerfTrace::GetLevel() || !mutex_.try_lock()) LockAndTrace();
  }
  void Unlock() ABSL_UNLOCK_FUNCTION() ABSL_UNLOCK_FUNCTION(mutex_) {
    holding_section_.reset();
    mutex_.unlock();
  }
  void lock() ABSL_EXCLUSIVE_LOCK_FUNCTION() ABSL_EXCLUSIVE_LOCK_FUNCTION(mutex_) { Lock(); }  // for MutexLock
  void unlock() ABSL_UNLOCK_FUNCTION() ABSL_UNLOCK_FUNCTION(mutex_) { Unlock(); }

 private:
  void LockAndTrace() ABSL_EXCLUSIVE_LOCK_FUNCTION(mutex_);

  BriefMutex mutex_;
  const int32_t trace_level_;
  std::optional<PerfTrace> holding_section_ ABSL_GUARDED_BY(mutex_);
  const std::string waiting_label_;
  const std::string holding_label_;
};

}  // namespace rezaz
