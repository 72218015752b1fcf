// The kinds of top-level graph, in the order in which a session offers itself to them. A graph class joins by one row
// in graph_candidates.cc.
#pragma once

#include <string_view>
#include <vector>

#include "rezaz/fabric/graph/choose_and_make.h"

namespace rezaz {

// For a camera of this device. Graphs for tests are among them only when they are requested by name.
std::vector<GraphCandidate> GetGraphCandidates(std::string_view requested_graph);

// For a camera of another device; none while such cameras are switched off.
std::vector<GraphCandidate> GetProxyGraphCandidates();

}  // namespace rezaz
