// Samples how much memory the process uses, as the kernel sees it: once when made and once for each fetch. Thread-safe.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "rezaz/api/thread/mutex.h"

namespace rezaz {

class MemoryMetricsTracker {
 public:
  // A figure that the kernel does not give is 0.
  struct LogEntry {
    uint32_t rss_kb = 0;
    uint32_t pss_kb = 0;
    uint32_t private_dirty_kb = 0;
    uint32_t shared_kb = 0;
    uint32_t swap_kb = 0;
    uint32_t peak_rss_kb = 0;
    int64_t time_ns = 0;  // boot clock
  };

  static std::unique_ptr<MemoryMetricsTracker> Make();
  MemoryMetricsTracker();

  // The samples that have not been fetched yet, oldest first.
  std::vector<LogEntry> FetchMemoryMetricLogs();

 private:
  Mutex mutex_;
  std::vector<LogEntry> log_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
