// Answers a session in place of a remote camera that cannot serve it: with black pictures.
#pragma once

#include <string>

#include "rezaz/core/top_level_graphs/proxy/remapping_graph.h"

namespace rezaz {

//   retiming ─┬─> black_image, one for each stream ───────────┬─> retiming
//             ├─> camera_off_shutter ───┬─────────────────────┤
//             ├─> camera_off_metadata ─┐│                     │
//             └────────────────────────┴┴> metadata_aggregator ┘
class RemappingBlackFrameGraph : public RemappingGraph {
 public:
  // FailedPrecondition unless the session's camera is replaced by a remote one.
  static StatusOr<Maker> MakeFactory(std::string graph_name, SessionContext* session_context);

  using RemappingGraph::RemappingGraph;

  std::string GetClassName() const override { return "RemappingBlackFrameGraph"; }
};

}  // namespace rezaz
