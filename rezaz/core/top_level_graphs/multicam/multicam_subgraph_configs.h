// The feature switches of the physical cameras of a session on a logical camera.
#pragma once

#include <map>
#include <optional>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/status/status.h"
#include "rezaz/core/subgraphs/subgraph_config.h"

namespace rezaz {

class SessionContext;

struct MulticamSubgraphConfig {
  SubgraphConfig streaming;
  std::optional<SubgraphConfig> reprocessing;  // of the camera whose raw frames may come back
};

// For each camera that has streams.
StatusOr<std::map<CameraId, MulticamSubgraphConfig>> ComputeMulticamSubgraphConfigs(const SessionContext& session);

}  // namespace rezaz
