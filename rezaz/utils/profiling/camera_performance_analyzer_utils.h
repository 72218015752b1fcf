#pragma once

#include <cstdint>

#include "rezaz/api/profiling/camera_performance_analyzer.h"

namespace rezaz {

// A camera that works alone leads itself, and its requests name no leader.
inline bool Leads(const RequestAnalyzerRecord& request, uint32_t camera) {
  return request.leader_camera == camera || request.leader_camera == UINT32_MAX;
}

// Whether the sensor has run on without a request until this one.
inline bool ResumesFromIdle(const RequestAnalyzerRecord& request, uint32_t camera) {
  return request.inflight_requests == 1 && Leads(request, camera);
}

// Two consecutive starts of frame of one camera, as the graph numbers them and as the sensor counts them.
struct SensorDropFrameNumbers {
  int64_t current_frame_number = 0;
  int64_t previous_frame_number = 0;
  int64_t current_event_counter = 0;
  int64_t previous_event_counter = 0;
};

struct SensorDropCount {
  int32_t counted = 0;  // without the frame that is always lost after stream-on
  int32_t raw = 0;
};

// The sensor frames between the two that never reached the graph. A counter that ran backwards is logged and gives 0.
SensorDropCount CountDroppedSensorFrames(SensorDropFrameNumbers numbers);

}  // namespace rezaz
