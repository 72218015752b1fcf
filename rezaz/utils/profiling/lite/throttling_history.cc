#include "rezaz/utils/profiling/lite/throttling_history.h"

#include <algorithm>
#include <utility>

namespace rezaz {
namespace {

constexpr size_t kMaxRunsPerCamera = 256;

}  // namespace

void ThrottlingHistory::Add(uint32_t camera, const RequestAnalyzerRecord& request, uint32_t frames_per_request) {
  if (!first_temperature_.has_value()) first_temperature_ = request.skin_temperature;
  last_temperature_ = request.skin_temperature;

  const int64_t id = request.framework_request_id;
  auto& [next_request, runs] = cameras_[camera];
  if (id < next_request) return;
  next_request = id + 1;
  if (!runs.empty() && runs.back().severity == request.throttling_severity &&
      runs.back().frames_per_request == frames_per_request) {
    runs.back().last_request = id;
    return;
  }
  if (runs.size() == kMaxRunsPerCamera) {
    forgotten_runs_ = Summarize();
    for (auto& [any_camera, history] : cameras_) history.runs.clear();
  }
  runs.push_back({request.throttling_severity, frames_per_request, id, id});
}

// Where runs overlap, the one that began first has the requests.
ThrottlingHistory::Summary ThrottlingHistory::Summarize() const {
  std::vector<AcceptedRun> runs;
  for (const auto& [camera, history] : cameras_) runs.insert(runs.end(), history.runs.begin(), history.runs.end());
  std::ranges::sort(runs, {}, [](const AcceptedRun& run) { return std::pair(run.first_request, run.last_request); });

  Summary summary = forgotten_runs_;
  for (const AcceptedRun& run : runs) {
    const int64_t requests = run.last_request + 1 - std::max(run.first_request, summary.next_request);
    if (requests <= 0) continue;
    summary.next_request = run.last_request + 1;
    if (!summary.first_severity.has_value()) summary.first_severity = run.severity;
    summary.last_severity = run.severity;
    if (run.severity < summary.frames.size()) summary.frames[run.severity] += requests * run.frames_per_request;
  }
  return summary;
}

void ThrottlingHistory::Fill(CameraSessionStats& stats) const {
  const Summary summary = Summarize();
  stats.first_throttling_severity = summary.first_severity.value_or(0);
  stats.last_throttling_severity = summary.last_severity;
  stats.frames_by_throttling_severity = summary.frames;
  stats.first_temperature = first_temperature_.value_or(0);
  stats.last_temperature = last_temperature_;
}

}  // namespace rezaz
