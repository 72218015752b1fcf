/*
 * Logs the drop statistics of each camera by scope and tells the caller whether a camera lost so
 * many frames that a report is due. The same test runs with two sets of limits: the lower one
 * turns the log lines into warnings, the higher one decides the result.
 */
#include "rezaz/utils/profiling/full/drop_summary.h"

#include <algorithm>
#include <string>
#include <string_view>

#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {
namespace {

// A drop rate that is too high, once a camera has had more than so many frames.
struct Limit {
  double drop_rate;
  int64_t frames;
};
struct Limits {
  Limit any_session;
  Limit several_cameras;  // a follower may run only briefly
};
constexpr Limits kReportLimits = {.any_session = {0.02, 100}, .several_cameras = {0.1, 30}};
constexpr Limits kWarningLimits = {.any_session = {0.003, 30}, .several_cameras = {0.05, 15}};
// Applies without a minimum number of frames: 1 drop in 1999 exceeds it, 1 in 2000 does not.
constexpr double kVideoDropRateLimit = 0.0005;

// Limits must be exceeded, not just reached. The stricter number of frames comes with the lower
// rate, so a short session needs a higher rate and a second active camera.
bool Exceeds(const ScopeDropStatistics& scopes, const Limits& limits, bool several_cameras) {
  const DropStatistics& all = scopes.entire_session;
  const auto exceeds = [&](const Limit& limit) {
    return all.DropRateWithSensorDrops() > limit.drop_rate && all.request_frames > limit.frames;
  };
  return exceeds(limits.any_session) || (several_cameras && exceeds(limits.several_cameras)) ||
         scopes.video_recording.DropRateWithSensorDrops() > kVideoDropRateLimit;
}

void LogScopeDropSummary(uint32_t camera, bool warn, std::string_view scope_name, const DropStatistics& scope) {
  if (scope.request_frames < 1) return;
  const std::string line = StrCat("[CPA] camera ", camera, " (", scope_name, ") ", scope.SummaryLine());
  if (warn) {
    LOG(WARNING) << line;
  } else {
    LOG(INFO) << line;
  }
}

}  // namespace

bool LogDropSummaries(const std::map<uint32_t, ScopeDropStatistics>& by_camera) {
  const auto is_active = [](const auto& camera) { return camera.second.entire_session.request_frames > 0; };
  // Cameras without requests stay in the map but do not make the looser frame minimum apply.
  const bool several_cameras = std::ranges::count_if(by_camera, is_active) > 1;
  bool high_drop_rate = false;
  for (const auto& [camera, scopes] : by_camera) {
    high_drop_rate |= Exceeds(scopes, kReportLimits, several_cameras);
    const bool warn = Exceeds(scopes, kWarningLimits, several_cameras);
    LogScopeDropSummary(camera, warn, "entire_session", scopes.entire_session);
    LogScopeDropSummary(camera, warn, "video_recording", scopes.video_recording);
    LogScopeDropSummary(camera, warn, "preview_only", scopes.preview_only);
  }
  return high_drop_rate;
}

}  // namespace rezaz
