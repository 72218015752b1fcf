#include "rezaz/core/session_manager/graph_candidates.h"

#include "rezaz/controllers/proxy_camera/proxy_camera_controller.h"
#include "rezaz/core/top_level_graphs/generic_graph.h"
#include "rezaz/core/top_level_graphs/multicam/multicam_graph.h"
#include "rezaz/core/top_level_graphs/proxy/proxy_graph.h"
#include "rezaz/core/top_level_graphs/proxy/remapping_black_frame_graph.h"
#include "rezaz/testing/graphs/test_pattern_graph.h"
#include "rezaz/testing/graphs/test_sensor_graph.h"

namespace rezaz {
namespace {

enum class Use { kOnRequest, kLocalCamera, kProxyCamera };

struct Row {
  Use use;
  GraphCandidate candidate;
};
constexpr Row kGraphs[] = {
    {Use::kOnRequest, {"TestSensorGraph", &TestSensorGraph::Make}},
    {Use::kOnRequest, {"TestPatternGraph", &TestPatternGraph::Make}},
    {Use::kLocalCamera, {"GenericGraph", &GenericGraph::Make}},
    {Use::kLocalCamera, {"MulticamGraph", &MulticamGraph::Make}},
    {Use::kProxyCamera, {"ProxyGraph", &ProxyGraph::MakeFactory}},
    {Use::kProxyCamera, {"RemappingBlackFrameGraph", &RemappingBlackFrameGraph::MakeFactory}},
};

}  // namespace

std::vector<GraphCandidate> GetGraphCandidates(std::string_view requested_graph) {
  std::vector<GraphCandidate> candidates;
  for (const auto& [use, candidate] : kGraphs) {
    const bool is_requested = use == Use::kOnRequest && candidate.name == requested_graph;
    if (is_requested || use == Use::kLocalCamera) candidates.push_back(candidate);
  }
  return candidates;
}

std::vector<GraphCandidate> GetProxyGraphCandidates() {
  std::vector<GraphCandidate> candidates;
  for (const auto& [use, candidate] : kGraphs) {
    if (use == Use::kProxyCamera && AreProxyCamerasEnabled()) candidates.push_back(candidate);
  }
  return candidates;
}

}  // namespace rezaz
