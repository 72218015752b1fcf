// A graph that needs neither sensor nor image processor: it answers a session of one RAW10 stream with a bouncing disc.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "rezaz/fabric/graph/graph_configuration.h"
#include "rezaz/fabric/graph/processing_graph.h"

namespace rezaz {

class RetimingNode;

// It takes requests and results along the whole way that real pictures take through a session.
//
//   retiming ─┬─> raw_pattern ─────────────────────────┬─> retiming
//             ├─> fake_shutter ─┬──────────────────────┤
//             └─────────────────┴> metadata_aggregator ┘
class TestPatternGraph : public ProcessingGraph {
 public:
  struct Params {
    std::string graph_name;
    SessionContext* session_context = nullptr;
    GraphConfiguration graph_configuration;
  };
  using Maker = std::function<StatusOr<std::shared_ptr<ProcessingGraph>>()>;

  // FailedPrecondition for other streams. Each call of the maker gives a new graph, finalised.
  static StatusOr<Maker> Make(std::string graph_name, SessionContext* session_context);

  TestPatternGraph(std::string_view name, std::shared_ptr<Allocator> graph_allocator);

  std::string GetClassName() const override { return "TestPatternGraph"; }
  FrameworkEntryPoint* GetRequestInjector() override;

 private:
  static StatusOr<std::shared_ptr<ProcessingGraph>> MakeFactory(const Params& params);

  std::shared_ptr<RetimingNode> retiming_node_;
};

}  // namespace rezaz
