// Chooses the kind of top-level graph that serves a session, and builds it.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "rezaz/api/status/status.h"

namespace rezaz {

class ProcessingGraph;
class SessionContext;

using GraphMaker = std::function<StatusOr<std::shared_ptr<ProcessingGraph>>()>;

// A kind of top-level graph. `make` refuses a session that it cannot serve, or returns what builds the graph.
struct GraphCandidate {
  std::string_view name;
  StatusOr<GraphMaker> (*make)(std::string graph_name, SessionContext* session_context);
};

// Builds with the first candidate that accepts; its failure is the result. NotFound, with the reasons, when all refuse.
StatusOr<std::shared_ptr<ProcessingGraph>> ChooseAndMake(std::span<const GraphCandidate> candidates,
                                                         const std::string& graph_name,
                                                         SessionContext* session_context);

}  // namespace rezaz
