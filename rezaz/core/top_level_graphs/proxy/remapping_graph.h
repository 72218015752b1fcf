// What the graphs of a session with a remote camera have in common. Towards such a graph a request processor stands for
// the session, which may have been opened on another camera.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/external_task_controller.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/core/proxy_camera/remapping_request_processor.h"
#include "rezaz/core/top_level_graphs/overriding_entry_point.h"
#include "rezaz/fabric/graph/processing_graph.h"

namespace rezaz {

class RemappingGraph : public ProcessingGraph {
 public:
  // Builds a new, finalised graph at each call.
  using Maker = std::function<StatusOr<std::shared_ptr<ProcessingGraph>>()>;

  struct Params {
    std::string name;
    std::shared_ptr<RemappingRequestProcessor> request_processor;
    std::shared_ptr<ExternalTaskController> external_tasks;
    bool force_async_start = false;
  };

  // The first step of every maker. Fatal unless the session is being configured.
  static StatusOr<Params> Prepare(std::string_view class_name, std::string name, SessionContext* session_context);

  explicit RemappingGraph(const Params& params);

  FrameworkEntryPoint* GetRequestInjector() override { return request_processor_.get(); }

 protected:
  // `add_nodes` gives the one at which requests enter.
  template <typename Graph, typename AddNodes>
  static StatusOr<std::shared_ptr<ProcessingGraph>> Build(const Params& params, AddNodes add_nodes) {
    const auto graph = std::make_shared<Graph>(params);
    ASSIGN_OR_RETURN(FrameworkEntryPoint* const requests, add_nodes(*graph));
    graph->request_processor_->SetEntryPoint(
        &graph->entry_point_.emplace(*requests, graph->request_override_tracker()));
    RETURN_IF_ERROR(graph->Finalize());
    return std::shared_ptr<ProcessingGraph>(graph);
  }

 private:
  const std::shared_ptr<RemappingRequestProcessor> request_processor_;
  std::optional<OverridingEntryPoint> entry_point_;
};

}  // namespace rezaz
