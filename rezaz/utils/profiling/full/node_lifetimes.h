#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "absl/functional/function_ref.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/time/time.h"

namespace rezaz {

class CameraPerformanceDataFile;
class ProcessingGraph;

// When each node of a graph was last started and stopped. Thread-safe, without a lock.
class NodeLifetimes {
 public:
  enum class Step { kStart, kStop };

  explicit NodeLifetimes(const ProcessingGraph& graph);

  // Runs the work. Fatal for a node that the graph does not have.
  Status Record(std::string_view node_name, Step step, absl::FunctionRef<Status()> work);

  // Until now while the step runs; empty when it has not begun.
  std::optional<Duration> GetDuration(std::string_view node_name, Step step) const;

  void AddToReport(CameraPerformanceDataFile& report) const;

 private:
  struct Interval {  // boot clock, ns; 0: not yet
    std::atomic<int64_t> begin = 0;
    std::atomic<int64_t> end = 0;
  };
  struct Lifetime {
    Interval start;
    Interval stop;
  };

  std::map<std::string, Lifetime, std::less<>> nodes_;
};

}  // namespace rezaz
