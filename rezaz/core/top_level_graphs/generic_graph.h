// The graph of a session that streams from one physical camera.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "rezaz/core/top_level_graphs/generic_subgraph.h"
#include "rezaz/core/top_level_graphs/overriding_entry_point.h"
#include "rezaz/fabric/graph/processing_graph.h"

namespace rezaz {

class GenericGraph : public ProcessingGraph {
 public:
  // Builds a new, finalised graph at each call.
  using Maker = std::function<StatusOr<std::shared_ptr<ProcessingGraph>>()>;

  // Decides everything and builds nothing; parks the cameras of a logical camera that the graph will not use.
  // FailedPrecondition for a configuration that is another graph's.
  static StatusOr<Maker> Make(std::string name, SessionContext* session_context);

  // The two halves of that.
  static StatusOr<GenericSubgraphOptions> Decide(SessionContext* session_context);
  static StatusOr<std::shared_ptr<ProcessingGraph>> Build(const std::string& name,
                                                          const GenericSubgraphOptions& options);

  using ProcessingGraph::ProcessingGraph;

  std::string GetClassName() const override { return "GenericGraph"; }
  FrameworkEntryPoint* GetRequestInjector() override { return &*entry_point_; }

 private:
  GenericSubgraphInstance subgraph_;
  std::optional<OverridingEntryPoint> entry_point_;
};

}  // namespace rezaz
