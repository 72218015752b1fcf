// The parts of a report that sum up a session.
#pragma once

#include "rezaz/utils/profiling/full/graph_description.h"
#include "rezaz/utils/profiling/full/node_group_recorder.h"
#include "rezaz/utils/profiling/full/per_camera_data.h"

namespace rezaz {

class AggregateNodePerformanceData;
class AllocationTracker;
class CameraPerformanceDataFile;
class MemoryMetricsTracker;
class SessionPerformanceData;

void FillSessionReport(const PerCameraData& data, const PortKeyTable& ports, SessionPerformanceData& out);
void FillNodeGroupReport(const NodeGroupStats& stats, AggregateNodePerformanceData& out);

// These take the trackers' logs: the next report has only what came since.
void AddAllocationsToReport(AllocationTracker& tracker, CameraPerformanceDataFile& report);
void AddMemoryMetricsToReport(MemoryMetricsTracker& tracker, CameraPerformanceDataFile& report);

}  // namespace rezaz
