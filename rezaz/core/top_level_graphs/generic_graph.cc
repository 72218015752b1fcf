#include "rezaz/core/top_level_graphs/generic_graph.h"

#include "rezaz/api/controllers/external_task_controller.h"
#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/sensor/sensor_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/core/external_task/external_task_node.h"
#include "rezaz/core/node_utils/graph_timeouts.h"
#include "rezaz/core/session_context.h"
#include "rezaz/core/subgraphs/graph_allocators.h"
#include "rezaz/core/subgraphs/subgraph_config_inputs.h"
#include "rezaz/core/top_level_graphs/camera_parking.h"
#include "rezaz/fabric/graph/request_override_tracker.h"

namespace rezaz {
namespace {

StatusOr<SubgraphConfig> ChooseSubgraphConfig(const GraphConfiguration& configuration, const DeviceContext& device) {
  const CameraId& camera = *configuration.camera_ids().begin();
  ASSIGN_OR_RETURN(const SubgraphConfigInputs inputs, GatherSubgraphConfigInputs(camera, configuration, device));
  ASSIGN_OR_RETURN(const auto sensor, GetSensorStaticPropertiesForCamera(camera, device));
  const bool secure = HasSecureOutputStream(configuration);
  if (kEnableSimpleFrontEndGraph.Find().value_or(sensor.simple_fe_graph_default)) {
    LOG(INFO) << "Attempting to configure GenericGraph for simple fe graph";
    return MakeSimpleFeSubgraphConfig(inputs, secure);
  }

  const CameraMetadata* const session_params = configuration.GetSessionParams(camera);
  const bool hfr_raw = IsHfrRawStreamingRequested(session_params);
  if (hfr_raw) LOG(INFO) << "Using HFR RAW Streaming Mode";
  if (hfr_raw && inputs.stream_configuration_mode == rezaz_api::StreamConfigurationMode::kConstrainedHighSpeed) {
    return FailedPreconditionError("HFR RAW streaming and constrained high speed exclude each other");
  }
  if (const bool simple = IsSimpleComputerVisionRequested(session_params); simple || secure) {
    LOG(INFO) << "Attempting to configure GenericGraph for computer vision mode: "
              << (secure ? "secure" : "non-secure");
    return MakeComputerVisionSubgraphConfig(inputs, simple, secure);
  }
  return MakeGenericSubgraphConfig(inputs, hfr_raw);
}

}  // namespace

StatusOr<GenericGraph::Maker> GenericGraph::Make(std::string name, SessionContext* session_context) {
  ASSIGN_OR_RETURN(GenericSubgraphOptions options, Decide(session_context));
  return Maker([name = std::move(name), options = std::move(options)] { return Build(name, options); });
}

StatusOr<GenericSubgraphOptions> GenericGraph::Decide(SessionContext* session_context) {
  CHECK(session_context != nullptr);
  CHECK(session_context->GetGraphConfiguration() != nullptr);
  CHECK(session_context->GetDeviceContext() != nullptr);
  CHECK(session_context->GetGraphAllocator() != nullptr);
  const GraphConfiguration& configuration = *session_context->GetGraphConfiguration();
  const DeviceContext& device = *session_context->GetDeviceContext();
  if (configuration.configured_for_logical_camera) {
    return FailedPreconditionError("GenericGraph can't support stream configuration with logical camera");
  }
  if (configuration.camera_ids().size() != 1) {
    return FailedPreconditionErrorBuilder()
           << "GenericGraph only supports a single camera, configuration has: " << configuration.camera_ids().size();
  }
  if (configuration.CountStreamsOfTypeZero() != 0) {
    return FailedPreconditionError("GenericGraph takes no input stream");
  }
  ASSIGN_OR_RETURN(const auto model_data, device.GetController<ModelSpecificDataController>(),
                   "GenericGraph failed to get ModelSpecificDataController from device_context");

  GenericSubgraphArgs args = {.graph_configuration = configuration,
                              .session_context = session_context,
                              .session_allocator = session_context->GetGraphAllocator(),
                              .session_camera_ids = configuration.camera_ids()};
  ASSIGN_OR_RETURN(args.statistics_allocator,
                   MakeGraphAllocators(args.session_allocator, model_data->GetPreallocationCounts()));
  ASSIGN_OR_RETURN(args.subgraph_config, ChooseSubgraphConfig(configuration, device));
  ASSIGN_OR_RETURN(GenericSubgraphOptions options, MakeGenericSubgraphOptions(std::move(args)),
                   "GenericGraph not constructable");
  RETURN_IF_ERROR(ParkUnusedCameras(session_context->GetCameraId(), configuration.camera_ids(), device));
  return options;
}

StatusOr<std::shared_ptr<ProcessingGraph>> GenericGraph::Build(const std::string& name,
                                                               const GenericSubgraphOptions& options) {
  const PerfTrace trace(0, "GenericGraph::MakeFactory");
  const DeviceContext& device = *options.device_context;
  ASSIGN_OR_RETURN(const auto external_tasks, device.GetController<ExternalTaskController>(),
                   "GenericGraph failed to get ExternalTaskController");
  ASSIGN_OR_RETURN(const auto model_data, device.GetController<ModelSpecificDataController>());
  std::shared_ptr<RequestOverrideTracker> tracker;
  if (kEnableRequestOverride.Get()) {
    tracker = std::make_shared<RequestOverrideTracker>(name + "request_override_tracker",
                                                       absl::flat_hash_set<CameraId>{options.camera_id});
  }

  LOG(INFO) << "[MULTICAM_DEBUG] Making Generic graph.";
  const auto graph = std::make_shared<GenericGraph>(
      options.session_allocator, tracker, MakeCameraPriorityList(options.session_context->GetCameraId(), *model_data),
      name, external_tasks, /*force_async_start=*/model_data->StartsNodesAsynchronously());
  graph->set_timeouts(TimeoutsForThisDevice());
  ASSIGN_OR_RETURN(graph->subgraph_, BuildNodeGraph(options, *graph), "Failed to make GenericSubgraph");
  graph->entry_point_.emplace(*graph->subgraph_.request_injector, tracker);
  RETURN_IF_ERROR(ExternalTaskNode::AddTo(*graph, "ExternalTaskSubgraph", device))
      << "ExternalTaskSubgraph subgraph not constructable";
  RETURN_IF_ERROR(graph->Finalize());
  return graph;
}

}  // namespace rezaz
