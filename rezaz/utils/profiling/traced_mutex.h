#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "rezaz/api/trace/trace.h"
#include "rezaz/utils/profiling/brief_mutex.h"

namespace rezaz {

// A named BriefMutex that shows in traces how long threads wait for it and hold it. It does so when the process
// traces at the level of "vendor.camera.debug.rezaz_mutex_trace_level"; tracing of contested locks shows the waits
// only.
class TracedMutex {
 public:
  explicit TracedMutex(std::string_view name);

  void Lock() {
    if (trace_level_ <= PerfTrace::GetLevel() || !mutex_.try_lock()) LockAndTrace();
  }
  void Unlock() {
    holding_section_.reset();
    mutex_.unlock();
  }
  void lock() { Lock(); }  // for std::lock_guard
  void unlock() { Unlock(); }

 private:
  void LockAndTrace();

  BriefMutex mutex_;
  const int32_t trace_level_;
  std::optional<PerfTrace> holding_section_;  // guarded by mutex_
  const std::string waiting_label_;
  const std::string holding_label_;
};

}  // namespace rezaz
