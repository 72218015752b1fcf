#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "rezaz/api/trace/trace.h"

namespace rezaz {

// A named mutex that shows in traces how long threads wait for it and hold it. It does so when the process
// traces at the level of "vendor.camera.debug.rezaz_mutex_trace_level"; tracing of contested locks shows the waits
// only.
class TracedMutex {
 public:
  explicit TracedMutex(std::string_view name);

  void Lock();
  void Unlock();
  void lock() { Lock(); }  // for std::lock_guard
  void unlock() { Unlock(); }

 private:
  std::mutex mutex_;
  const std::string waiting_label_;
  const std::string holding_label_;
  const int32_t trace_level_;
  std::optional<PerfTrace> holding_section_;  // guarded by mutex_
};

}  // namespace rezaz
