// The debug properties that decide which performance reports there are.
#pragma once

#include "rezaz/api/properties/property.h"

namespace rezaz {

// Read when a CameraLatencyProfiler is constructed; false leaves it without an analyzer to hand
// its latencies to.
inline constexpr Property<bool> kEnablePerformanceAnalyzer{
    "vendor.camera.debug.camera_performance_analyzer.enable", true,
    "records what every node does, for reports, and how long cameras take to open, configure and close"};
// CameraLatencyAnalyzer combines this with the build type once, in its constructor.
inline constexpr Property<bool> kEnablePerformanceAnalyzerLite{
    "vendor.camera.debug.camera_performance_analyzer.enable_lite", false,
    "only counts frames, drops and latencies, as on user builds, and writes no reports"};
// Lite mode wins over this: with both set no report file is written, though telemetry still gets
// the session.
inline constexpr Property<bool> kWritePerformanceReports{
    "vendor.camera.debug.camera_performance_analyzer.write_to_disk", false,
    "writes the reports at the end of every session, not only when something went wrong"};
inline constexpr Property<bool> kEnableLensPerformanceAnalyzer{
    "vendor.camera.debug.enable_lens_performance_analyzer", false,
    "the performance report has the lens's moves and samples"};

}  // namespace rezaz
