#include "rezaz/fabric/graph/choose_and_make.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"

namespace rezaz {

StatusOr<std::shared_ptr<ProcessingGraph>> ChooseAndMake(std::span<const GraphCandidate> candidates,
                                                         const std::string& graph_name,
                                                         SessionContext* session_context) {
  std::string reasons;
  for (const GraphCandidate& candidate : candidates) {
    PerfTrace trace(0, candidate.name);
    const StatusOr<GraphMaker> maker = candidate.make(graph_name, session_context);
    if (maker.ok()) return (*maker)();
    LOG(INFO) << "Not making " << candidate.name << " due to: " << maker.status();
    // With this code a candidate leaves the session to another kind of graph.
    if (maker.status().code() == StatusCode::kFailedPrecondition) continue;
    reasons += StrCat("; ", candidate.name, ": ", maker.status().message());
  }
  return NotFoundError("Could not find a graph to make for the given args" + reasons);
}

}  // namespace rezaz
