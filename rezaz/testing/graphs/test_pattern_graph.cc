#include "rezaz/testing/graphs/test_pattern_graph.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/core/metadata_aggregator/metadata_aggregator_node.h"
#include "rezaz/core/node_utils/graph_timeouts.h"
#include "rezaz/core/retiming/retiming_node.h"
#include "rezaz/core/session_context.h"
#include "rezaz/core/shutter/fake_shutter_node.h"
#include "rezaz/sw_nodes/raw_pattern_node.h"

namespace rezaz {

StatusOr<TestPatternGraph::Maker> TestPatternGraph::Make(std::string graph_name, SessionContext* session_context) {
  CHECK(session_context);
  CHECK(session_context->GetGraphConfiguration());
  CHECK(session_context->GetGraphAllocator());
  const GraphConfiguration& configuration = *session_context->GetGraphConfiguration();
  if (configuration.configured_for_logical_camera)
    return FailedPreconditionError("TestPatternGraph can't serve a logical camera");
  if (configuration.streams().size() != 1 || configuration.CountStreamsWithFormat(HalPixelFormat::RAW10) != 1) {
    return FailedPreconditionErrorBuilder()
           << "TestPatternGraph only supports configurations with a single RAW10 stream, received: "
           << configuration.DebugStr();
  }
  return Maker(
      [params = Params{std::move(graph_name), session_context, configuration}] { return MakeFactory(params); });
}

TestPatternGraph::TestPatternGraph(std::string_view name, std::shared_ptr<Allocator> graph_allocator)
    : ProcessingGraph(std::move(graph_allocator), nullptr, {}, name, nullptr, /*force_async_start=*/false) {
  set_timeouts(TimeoutsForThisDevice());
}

FrameworkEntryPoint* TestPatternGraph::GetRequestInjector() { return retiming_node_.get(); }

StatusOr<std::shared_ptr<ProcessingGraph>> TestPatternGraph::MakeFactory(const Params& params) {
  const std::shared_ptr<Allocator> allocator = params.session_context->GetGraphAllocator();
  const StreamInfo& stream = params.graph_configuration.streams().begin()->second;
  const CameraId& camera = *params.graph_configuration.camera_ids().begin();

  ASSIGN_OR_RETURN(
      const auto retiming,
      RetimingNode::Make("retiming", params.graph_configuration, params.session_context, nullptr, allocator),
      "Error constructing RetimingNode");
  ASSIGN_OR_RETURN(const auto raw_pattern, RawPatternNode::Make("raw_pattern", allocator, stream.width, stream.height,
                                                                /*use_framework_buffer=*/true, stream.stream_id));
  ASSIGN_OR_RETURN(const auto shutter, FakeShutterNode::Make("fake_shutter"));
  ASSIGN_OR_RETURN(
      const auto aggregator,
      MetadataAggregatorNode::Make("metadata_aggregator", {.metadata_source = camera, .num_final_metadata_inputs = 1}));
  aggregator->mandatory_metadata().Set(std::make_shared<CameraMetadataImplementation>());

  const auto graph = std::make_shared<TestPatternGraph>(params.graph_name, allocator);
  graph->retiming_node_ = retiming;
  for (const auto& node : std::initializer_list<std::shared_ptr<Node>>{retiming, raw_pattern, shutter, aggregator})
    graph->AddNode(node);

  PortProxy::ConnectOrDie(retiming->shutter_notification(), shutter->shutter_notification());
  PortProxy::ConnectOrDie(aggregator->request(), retiming->request());
  PortProxy::ConnectOrDie(aggregator->GetFinalMetadataInputPort(0), shutter->shutter_notification());
  PortProxy::ConnectOrDie(retiming->metadata_response(), aggregator->final_metadata());
  PortProxy::ConnectOrDie({shutter->request(), raw_pattern->input_request()}, retiming->request());
  PortProxy::ConnectOrDie(retiming->GetInputStreamIndex(stream.stream_id), raw_pattern->output_raw());
  PortProxy::ConnectOrDie(retiming->early_metadata_response(), shutter->early_metadata());
  RETURN_IF_ERROR(graph->Finalize());
  return graph;
}

}  // namespace rezaz
