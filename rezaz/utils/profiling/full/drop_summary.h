#pragma once

#include <cstdint>
#include <map>

#include "rezaz/utils/profiling/full/frame_segments.h"

namespace rezaz {

// Logs the frames and drops of each camera of a session that has ended, as warnings where a user may have noticed.
// Returns whether a camera dropped so many that the session earns a report.
bool LogDropSummaries(const std::map<uint32_t, ScopeDropStatistics>& by_camera);

}  // namespace rezaz
