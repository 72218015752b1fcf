#include "rezaz/core/top_level_graphs/proxy/remapped_build.h"

#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/request_translator/request_translator.h"
#include "rezaz/core/subgraphs/graph_allocators.h"

namespace rezaz {

StatusOr<RemappedBuild> RemappedBuild::Begin(RemappingRequestProcessor& session, ProcessingGraph& graph) {
  ASSIGN_OR_RETURN(auto allocator, MakeQuotaAllocator("graph", session.GetGraphAllocator()),
                   "Failed to create QuotaAllocator for graph");
  RemappedBuild build = {.session = session,
                         .graph = graph,
                         .device_context = *session.GetDeviceContext(),
                         .graph_configuration = *session.GetGraphConfiguration(),
                         .camera_id = session.GetCameraId(),
                         .allocator = std::move(allocator)};
  const auto translator = build.device_context.GetController<RequestTranslator>().value_or(nullptr);
  ASSIGN_OR_RETURN(
      build.retiming,
      build.Add(RetimingNode::Make("retiming", build.graph_configuration, &session, translator.get(), build.allocator)),
      "Error constructing RetimingNode");
  ASSIGN_OR_RETURN(build.shutter, build.Add(CameraOffShutterNode::Make("camera_off_shutter")));
  Connect(build.shutter->request(), build.retiming->request());
  Connect(build.retiming->shutter_notification(), build.shutter->shutter_notification());
  build.metadata.partial_results_enabled = session.GetPartialResultCount(build.camera_id) > 1;
  build.metadata.AddFinal(build.shutter->shutter_notification());
  return build;
}

StatusOr<MetadataAggregatorNode*> RemappedBuild::AddAggregator() {
  ASSIGN_OR_RETURN(auto* const node, Add(MetadataAggregatorNode::Make(
                                         "metadata_aggregator",
                                         {.metadata_source = camera_id,
                                          .num_early_metadata_inputs = static_cast<int32_t>(metadata.early.size()),
                                          .num_final_metadata_inputs = static_cast<int32_t>(metadata.final.size())})));
  node->mandatory_metadata().Set(nullptr);
  Connect(node->request(), retiming->request());
  for (size_t i = 0; i < metadata.early.size(); ++i) Connect(node->GetEarlyMetadataInputPort(i), metadata.early[i]);
  for (size_t i = 0; i < metadata.final.size(); ++i) Connect(node->GetFinalMetadataInputPort(i), metadata.final[i]);
  if (!metadata.early.empty()) Connect(retiming->early_metadata_response(), node->early_metadata());
  Connect(retiming->metadata_response(), node->final_metadata());
  return node;
}

}  // namespace rezaz
