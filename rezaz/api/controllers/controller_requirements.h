#pragma once

#include <optional>
#include <string>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/profiling/node_performance_analyzer.h"

namespace rezaz {

// For whom a controller makes a context. The context keeps a copy; the node that asks outlives it.
struct ControllerRequirements {
  std::optional<CameraId> camera_id;
  std::string name;  // begins the context's messages
  std::optional<NodePerformanceAnalyzer> performance;
};

}  // namespace rezaz
