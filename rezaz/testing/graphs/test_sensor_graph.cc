#include "rezaz/testing/graphs/test_sensor_graph.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/core/node_utils/graph_timeouts.h"
#include "rezaz/core/retiming/retiming_node.h"
#include "rezaz/core/session_context.h"
#include "rezaz/testing/graphs/test_sensor_nodes.h"

namespace rezaz {
namespace {

Status SortStreams(TestSensorGraph::Params& params) {
  const GraphConfiguration& configuration = params.graph_configuration;
  Size raw_size;
  for (const auto& [id, stream] : configuration.streams()) {
    const Size size(stream.width, stream.height);
    params.max_stream_size = {std::max(params.max_stream_size.width, size.width),
                              std::max(params.max_stream_size.height, size.height)};
    if (stream.format == HalPixelFormat::YCBCR_420_888) {
      params.yuv_outputs.push_back({.size = size, .format = stream.format, .stream_id = id});
    } else if (stream.format != HalPixelFormat::RAW10) {
      return FailedPreconditionErrorBuilder()
             << "TestSensorGraph only supports configurations raw or yuv streams, received: "
             << configuration.DebugStr();
    } else if (std::exchange(params.raw_stream_id, id)) {
      return FailedPreconditionError("TestSensorGraph only supports a single raw stream");
    } else {
      raw_size = size;
    }
  }
  if (!params.raw_stream_id && params.yuv_outputs.empty()) {
    return InvalidArgumentError("TestSensorGraph configuration has no supported streams (raw, yuv)");
  }
  if (params.raw_stream_id && raw_size != params.max_stream_size) {
    return FailedPreconditionError("TestSensorGraph supports no stream that is larger than the raw one");
  }
  return OkStatus();
}

}  // namespace

StatusOr<TestSensorGraph::Maker> TestSensorGraph::Make(std::string graph_name, SessionContext* session_context) {
  CHECK(session_context);
  CHECK(session_context->GetGraphConfiguration());
  CHECK(session_context->GetDeviceContext());
  CHECK(session_context->GetGraphAllocator());
  Params params = {std::move(graph_name), session_context, *session_context->GetGraphConfiguration()};
  if (const size_t cameras = params.graph_configuration.camera_ids().size(); cameras != 1) {
    return InvalidArgumentErrorBuilder() << "TestSensorGraph only supports a single camera, configuration has: "
                                         << cameras;
  }
  // Its requests would come for the logical camera, even if its streams are all of one lens.
  if (params.graph_configuration.configured_for_logical_camera)
    return FailedPreconditionError("TestSensorGraph can't serve a logical camera");
  RETURN_IF_ERROR(SortStreams(params));
  return Maker([params = std::move(params)] { return MakeFactory(params); });
}

TestSensorGraph::TestSensorGraph(std::string_view name, std::shared_ptr<Allocator> graph_allocator)
    : ProcessingGraph(std::move(graph_allocator), nullptr, {}, name, nullptr, /*force_async_start=*/false) {
  set_timeouts(TimeoutsForThisDevice());
}

FrameworkEntryPoint* TestSensorGraph::GetRequestInjector() { return retiming_node_.get(); }

StatusOr<std::shared_ptr<ProcessingGraph>> TestSensorGraph::MakeFactory(const Params& params) {
  const std::shared_ptr<Allocator> allocator = params.session_context->GetGraphAllocator();
  const auto graph = std::make_shared<TestSensorGraph>(params.graph_name, allocator);
  ASSIGN_OR_RETURN(
      graph->retiming_node_,
      RetimingNode::Make("retiming", params.graph_configuration, params.session_context, nullptr, allocator),
      "Error constructing RetimingNode");
  graph->AddNode(graph->retiming_node_);
  RETURN_IF_ERROR(AddTestSensorNodes(params, *graph->retiming_node_, *graph));
  RETURN_IF_ERROR(graph->Finalize());
  return graph;
}

}  // namespace rezaz
