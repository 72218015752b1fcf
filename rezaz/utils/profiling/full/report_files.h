// Where performance reports go, what they are called, and when they are removed.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "rezaz/api/status/status.h"

namespace rezaz {

class CameraPerformanceDataFile;

inline constexpr std::string_view kReportDirectory = "/data/vendor/camera/profiler";  // on the device
inline constexpr std::string_view kMulticamReportPrefix = "multicam";

// Six digits of the number, for telling the reports of sessions apart.
std::string FormatSessionSuffix(uint64_t id);

// Writes "<prefix>-<local time>-<suffix>.cpa", never over another report, and returns its path. Only when that has
// worked, earlier reports with this prefix are removed: those of a week ago, and multi-camera reports beyond the latest
// hundred.
StatusOr<std::string> WriteReportFile(std::string_view prefix, std::string_view suffix,
                                      const CameraPerformanceDataFile& report);

}  // namespace rezaz
