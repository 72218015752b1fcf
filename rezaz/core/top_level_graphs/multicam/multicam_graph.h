// The graph of a session on a logical camera: the coordinator, a subgraph for each physical camera that has streams,
// and the routing node between them.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "rezaz/core/top_level_graphs/generic_subgraph.h"
#include "rezaz/fabric/graph/processing_graph.h"

namespace rezaz {

class MulticamNode;

class MulticamGraph : public ProcessingGraph {
 public:
  // Builds the finalised graph; for one call.
  using Maker = std::function<StatusOr<std::shared_ptr<ProcessingGraph>>()>;

  // Decides everything, and parks the cameras that the graph will not use. FailedPrecondition for a configuration that
  // is another graph's.
  static StatusOr<Maker> Make(std::string name, SessionContext* session_context);

  using ProcessingGraph::ProcessingGraph;

  std::string GetClassName() const override { return "MulticamGraph"; }
  FrameworkEntryPoint* GetRequestInjector() override;
  void OnCachedGraphReuse(SessionContext* session) override;
  void RefreshCameraModels() override;
  bool AreNodeInstanceSequencersEnabled() const override { return node_instance_sequencer_enabled_; }

 private:
  struct BuildArgs;

  static StatusOr<std::shared_ptr<ProcessingGraph>> MakeSubgraphs(const BuildArgs& args);

  std::vector<GenericSubgraphOptions> cameras_;
  std::shared_ptr<MulticamNode> multicam_node_;
  std::vector<GenericSubgraphInstance> subgraphs_;
  bool node_instance_sequencer_enabled_ = false;
};

}  // namespace rezaz
