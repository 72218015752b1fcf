#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/profiling/camera_performance_analyzer.h"

namespace rezaz {

// How many of a session's frames ran at each thermal throttling severity. A request that several cameras served counts
// once. Its size is bounded. Not thread-safe.
class ThrottlingHistory {
 public:
  // A request with a lower id than the camera has seen only changes the temperature.
  void Add(uint32_t camera, const RequestAnalyzerRecord& request, uint32_t frames_per_request);
  void Fill(CameraSessionStats& stats) const;  // severities and temperatures

 private:
  struct AcceptedRun {  // of requests alike
    uint32_t severity;
    uint32_t frames_per_request;
    int64_t first_request;
    int64_t last_request;
  };

  struct CameraRuns {
    int64_t next_request = 0;
    std::vector<AcceptedRun> runs;
  };

  struct Summary {
    int64_t next_request = 0;  // those before it are counted
    std::optional<uint32_t> first_severity;
    uint32_t last_severity = 0;
    decltype(CameraSessionStats::frames_by_throttling_severity) frames = {};
  };

  Summary Summarize() const;

  absl::flat_hash_map<uint32_t, CameraRuns> cameras_;
  Summary forgotten_runs_;
  std::optional<float> first_temperature_;
  float last_temperature_ = 0;
};

}  // namespace rezaz
