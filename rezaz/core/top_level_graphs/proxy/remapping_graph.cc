#include "rezaz/core/top_level_graphs/proxy/remapping_graph.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/node_utils/graph_timeouts.h"
#include "rezaz/fabric/graph/request_override_tracker.h"

namespace rezaz {
namespace {

// Only on request here, unlike in the graphs of local cameras.
std::shared_ptr<RequestOverrideTracker> MakeTracker(const RemappingGraph::Params& params) {
  if (!kEnableRequestOverride.Find().value_or(false)) return nullptr;
  const std::set<CameraId>& cameras = params.request_processor->GetGraphConfiguration()->camera_ids();
  return std::make_shared<RequestOverrideTracker>(params.name + "request_override_tracker",
                                                  absl::flat_hash_set<CameraId>(cameras.begin(), cameras.end()));
}

}  // namespace

StatusOr<RemappingGraph::Params> RemappingGraph::Prepare(std::string_view class_name, std::string name,
                                                         SessionContext* session_context) {
  CHECK_NE(session_context, nullptr);
  CHECK_NE(session_context->GetGraphConfiguration(), nullptr);
  CHECK_NE(session_context->GetDeviceContext(), nullptr);
  CHECK_NE(session_context->GetGraphAllocator(), nullptr);
  ASSIGN_OR_RETURN(std::shared_ptr<RemappingRequestProcessor> processor,
                   RemappingRequestProcessor::Create(session_context));
  ASSIGN_OR_RETURN(auto external_tasks, session_context->GetDeviceContext()->GetController<ExternalTaskController>(),
                   class_name << " failed to get ExternalTaskController");
  return Params{std::move(name), std::move(processor), std::move(external_tasks)};
}

RemappingGraph::RemappingGraph(const Params& params)
    : ProcessingGraph(params.request_processor->GetGraphAllocator(), MakeTracker(params), {}, params.name,
                      params.external_tasks, params.force_async_start),
      request_processor_(params.request_processor) {
  set_timeouts(TimeoutsForThisDevice());
}

}  // namespace rezaz
