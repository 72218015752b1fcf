#include "rezaz/api/memory/memory_metrics_tracker.h"

#include <cstdlib>
#include <fstream>
#include <initializer_list>
#include <string>
#include <string_view>
#include <utility>

#include "rezaz/api/time/time.h"

namespace rezaz {
namespace {

using LogEntry = MemoryMetricsTracker::LogEntry;

struct Figure {
  std::string_view label;
  uint32_t LogEntry::* member;
};

// Adds the numbers of lines like "Rss:     1024 kB".
void AddFigures(const char* path, std::initializer_list<Figure> figures, LogEntry& entry) {
  std::ifstream file(path);
  for (std::string line; std::getline(file, line);) {
    for (const auto& [label, member] : figures) {
      if (line.starts_with(label)) entry.*member += std::strtoul(line.c_str() + label.size(), nullptr, 10);
    }
  }
}

LogEntry Sample() {
  LogEntry entry{.time_ns = GetCurrentBootTimeNanos()};
  AddFigures("/proc/self/smaps_rollup",
             {{"Rss:", &LogEntry::rss_kb},
              {"Pss:", &LogEntry::pss_kb},
              {"Private_Dirty:", &LogEntry::private_dirty_kb},
              {"Shared_Clean:", &LogEntry::shared_kb},
              {"Shared_Dirty:", &LogEntry::shared_kb},
              {"Swap:", &LogEntry::swap_kb}},
             entry);
  AddFigures("/proc/self/status", {{"VmHWM:", &LogEntry::peak_rss_kb}}, entry);
  return entry;
}

}  // namespace

std::unique_ptr<MemoryMetricsTracker> MemoryMetricsTracker::Make() { return std::make_unique<MemoryMetricsTracker>(); }

MemoryMetricsTracker::MemoryMetricsTracker() : log_{Sample()} {}

std::vector<LogEntry> MemoryMetricsTracker::FetchMemoryMetricLogs() {
  MutexLock lock(mutex_);
  log_.push_back(Sample());
  return std::exchange(log_, {});
}

}  // namespace rezaz
