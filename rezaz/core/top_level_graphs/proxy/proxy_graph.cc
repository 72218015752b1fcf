#include "rezaz/core/top_level_graphs/proxy/proxy_graph.h"

#include <utility>

#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/core/top_level_graphs/proxy/proxy_subgraph.h"

namespace rezaz {

StatusOr<RemappingGraph::Maker> ProxyGraph::MakeFactory(std::string graph_name, SessionContext* session_context) {
  ASSIGN_OR_RETURN(Params params, Prepare("ProxyGraph", std::move(graph_name), session_context));
  const GraphConfiguration& configuration = *params.request_processor->GetGraphConfiguration();
  if (configuration.camera_ids().empty()) return FailedPreconditionError("ProxyGraph needs a stream");
  const CameraId camera = configuration.proxy_camera.value_or(*configuration.camera_ids().begin());
  if (camera.GetModuleSpec().position != CameraPosition::kRemote) {
    return FailedPreconditionError("ProxyGraph only supports proxy camera");
  }
  ASSIGN_OR_RETURN(const ProxySubgraphOptions options, MakeProxySubgraphOptions(*params.request_processor, camera),
                   "ProxyGraph not constructable");
  ASSIGN_OR_RETURN(const auto model_data,
                   session_context->GetDeviceContext()->GetController<ModelSpecificDataController>(),
                   "ProxyGraph failed to get ModelSpecificDataController from device_context");
  params.force_async_start = model_data->StartsNodesAsynchronously();
  return Maker([params, options] {
    const PerfTrace trace(0, "ProxyGraph::MakeFactory");
    return Build<ProxyGraph>(params, [&](ProcessingGraph& graph) -> StatusOr<FrameworkEntryPoint*> {
      ASSIGN_OR_RETURN(FrameworkEntryPoint* const entry_point,
                       AddProxySubgraph(options, *params.request_processor, graph), "Failed to make ProxySubgraph");
      return entry_point;
    });
  });
}

}  // namespace rezaz
