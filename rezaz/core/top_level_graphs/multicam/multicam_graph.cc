#include "rezaz/core/top_level_graphs/multicam/multicam_graph.h"

#include <future>

#include "rezaz/api/controllers/external_task_controller.h"
#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/thread/common_lock_scope.h"
#include "rezaz/api/thread/thread_pool.h"
#include "rezaz/api/thread/thread_schedule.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/controllers/scheduling/scheduling_controller.h"
#include "rezaz/core/autocal/autocal_node.h"
#include "rezaz/core/external_task/external_task_node.h"
#include "rezaz/core/multicam/coordinator/logical_camera.h"
#include "rezaz/core/multicam/coordinator/multicam_node.h"
#include "rezaz/core/multicam/routing/multicam_subgraph_connections.h"
#include "rezaz/core/node_utils/graph_timeouts.h"
#include "rezaz/core/subgraphs/graph_allocators.h"
#include "rezaz/core/top_level_graphs/adaptive_stream_nodes.h"
#include "rezaz/core/top_level_graphs/camera_parking.h"
#include "rezaz/core/top_level_graphs/multicam/multicam_subgraph_configs.h"
#include "rezaz/fabric/graph/request_override_tracker.h"

namespace rezaz {
namespace {

constexpr Property<bool> kSequencers{"vendor.camera.debug.node_instance_sequencer_enabled", true,
                                     "the same node of several cameras may take turns by a sequencer"};
constexpr Property<bool> kRawReprocessing{"vendor.camera.debug.enable_raw_reprocessing", true,
                                          "raw frames that come back are developed"};
constexpr Property<bool> kPrivateReprocessing{"vendor.camera.debug.enable_private_reprocessing", false,
                                              "frames in the device's own format that come back are developed"};
constexpr Property<int32_t> kRoutingLogLevel{"vendor.camera.debug.multicam_routing_debug_logging_level", 0,
                                             "1: logs the frames that are routed; 2: and how many wait"};

bool OffersSettingsOverride(const CameraId& camera) {
  return !camera.GetCameraCharacteristics()->control.available_settings_overrides.empty();
}

Status CheckCameras(const CameraId& logical, const GraphConfiguration& configuration,
                    const ModelSpecificDataController& model_data) {
  if (!configuration.configured_for_logical_camera) {
    return FailedPreconditionErrorBuilder()
           << "MulticamGraph failed due to: it answers for " << CameraIdToString(logical)
           << ", and the streams are configured for single cameras of it";
  }
  if (!model_data.IsLogicalCamera(logical) || configuration.camera_ids().empty()) {
    return FailedPreconditionErrorBuilder()
           << "MulticamGraph failed due to: No physical camera IDs found in model_specific_data_controller for "
           << CameraIdToString(logical);
  }
  for (const CameraId& camera : configuration.camera_ids()) {
    if (model_data.IsPhysicalCameraOf(logical, camera)) continue;
    return FailedPreconditionErrorBuilder()
           << "MulticamGraph failed due to: " << CameraIdToString(logical)
           << " is not a logical camera with physical camera: " << CameraIdToString(camera);
  }
  return OkStatus();
}

// The first picture waits for it. Each has a thread of its own: the session's pool is already running the caller, and
// the subgraph of a virtual camera waits for that of the sensor's.
StatusOr<std::vector<GenericSubgraphInstance>> BuildSideBySide(const std::vector<GenericSubgraphOptions>& cameras,
                                                               ProcessingGraph& graph,
                                                               MulticamSubgraphConnections* connections) {
  ThreadPool builders(static_cast<int>(cameras.size()), "BuildSubgraph");
  std::vector<std::future<StatusOr<GenericSubgraphInstance>>> builds;
  for (const GenericSubgraphOptions& camera : cameras) {
    const auto build = [&, is_marked = CommonLockScope::IsMarked()] {
      const CommonLockScope common_lock(is_marked);
      return BuildNodeGraph(camera, graph, connections);
    };
    builds.push_back(builders.ScheduleWithThreadSchedule(build, kSchedRealtimePriority));
  }
  for (const auto& build : builds) build.wait();  // also for those after one that fails, since they use the graph

  std::vector<GenericSubgraphInstance> subgraphs;
  for (size_t i = 0; i < cameras.size(); ++i) {
    ASSIGN_OR_RETURN(subgraphs.emplace_back(), builds[i].get(),
                     "Can't make a subgraph for camera " << CameraIdToString(cameras[i].camera_id));
  }
  return subgraphs;
}

// The lead's node works with the frames of both cameras.
void IntroduceAutocalNodes(const std::vector<GenericSubgraphInstance>& cameras) {
  std::vector<AutocalNodeSpec> specs;
  for (const auto& camera : cameras) {
    if (camera.autocal != nullptr && camera.autocal->spec().multicam) specs.push_back(camera.autocal->spec());
  }
  for (const auto& camera : cameras) {
    if (camera.autocal != nullptr && camera.autocal->spec().multicam) camera.autocal->SetCameraSpecs(specs);
  }
}

}  // namespace

struct MulticamGraph::BuildArgs {
  std::string name;
  SessionContext* session_context;
  std::shared_ptr<RequestOverrideTracker> request_override_tracker = nullptr;
  std::shared_ptr<MulticamNode> multicam_node = nullptr;
  std::vector<GenericSubgraphOptions> cameras = {};
};

StatusOr<MulticamGraph::Maker> MulticamGraph::Make(std::string name, SessionContext* session_context) {
  CHECK(session_context != nullptr);
  const GraphConfiguration& configuration = *session_context->GetGraphConfiguration();
  const DeviceContext& device = *session_context->GetDeviceContext();
  const CameraId& logical = session_context->GetCameraId();
  const std::set<CameraId>& cameras = configuration.camera_ids();
  ASSIGN_OR_RETURN(const auto model_data, device.GetController<ModelSpecificDataController>(),
                   "MulticamGraph failed to get ModelSpecificDataController from device_context");
  RETURN_IF_ERROR(CheckCameras(logical, configuration, *model_data));
  ASSIGN_OR_RETURN(const auto configs, ComputeMulticamSubgraphConfigs(*session_context));

  BuildArgs args = {std::move(name), session_context};
  if (kEnableRequestOverride.Find().value_or(OffersSettingsOverride(logical) ||
                                             (cameras.size() == 1 && OffersSettingsOverride(*cameras.begin())))) {
    args.request_override_tracker = std::make_shared<RequestOverrideTracker>(
        args.name + "request_override_tracker", absl::flat_hash_set<CameraId>(cameras.begin(), cameras.end()));
  }
  const CameraMetadata* const session_params = configuration.GetSessionParams(*cameras.begin());
  ASSIGN_OR_RETURN(
      args.multicam_node,
      MulticamNode::Make(
          "multicam", session_context,
          {.max_resolution_mode = configs.begin()->second.streaming.maximum_resolution_based_regions,
           .enable_zoom_ratio_recalculation = args.request_override_tracker != nullptr,
           .multicam_boost_disabled = IsPortraitSceneMode(session_params) || IsContinuousBokehMode(session_params)}));

  ASSIGN_OR_RETURN(const auto statistics_allocator,
                   MakeGraphAllocators(session_context->GetGraphAllocator(), model_data->GetPreallocationCounts()));
  for (const auto& [camera, config] : configs) {
    ASSIGN_OR_RETURN(args.cameras.emplace_back(),
                     MakeGenericSubgraphOptions({.name = StrCat("cam", NumberOf(camera), "_"),
                                                 .subgraph_config = config.streaming,
                                                 .reprocessing_config = config.reprocessing,
                                                 .graph_configuration = *configuration.MakeCameraConfiguration(camera),
                                                 .session_context = args.multicam_node->session_for_cameras(),
                                                 .session_allocator = session_context->GetGraphAllocator(),
                                                 .statistics_allocator = statistics_allocator,
                                                 .session_camera_ids = cameras}),
                     "MulticamGraph subgraph not constructable for: " << CameraIdToString(camera));
  }
  RETURN_IF_ERROR(ParkUnusedCameras(logical, cameras, device));
  return Maker([args = std::move(args)] { return MakeSubgraphs(args); });
}

StatusOr<std::shared_ptr<ProcessingGraph>> MulticamGraph::MakeSubgraphs(const BuildArgs& args) {
  const PerfTrace trace(0, "MulticamGraph::MakeSubgraphs");
  const SessionContext& session = *args.session_context;
  const DeviceContext& device = *session.GetDeviceContext();
  ASSIGN_OR_RETURN(const auto external_tasks, device.GetController<ExternalTaskController>(),
                   "Multigraph failed to get ExternalTaskController");
  ASSIGN_OR_RETURN(const auto model_data, device.GetController<ModelSpecificDataController>());
  ASSIGN_OR_RETURN(const auto scheduling, device.GetController<SchedulingController>());
  const auto graph =
      std::make_shared<MulticamGraph>(session.GetGraphAllocator(), args.request_override_tracker,
                                      MakeCameraPriorityList(session.GetCameraId(), *model_data), args.name,
                                      external_tasks, /*force_async_start=*/model_data->StartsNodesAsynchronously());
  graph->set_timeouts(TimeoutsForThisDevice());
  graph->node_instance_sequencer_enabled_ = kSequencers.Get();
  graph->cameras_ = args.cameras;

  MulticamNode& node = *(graph->multicam_node_ = args.multicam_node);
  graph->AddNode(graph->multicam_node_);
  PortProxy::ConnectOrDie(node.framework_capture_request_input(), node.framework_capture_request_output());

  const bool develops_returned_frames = kRawReprocessing.Get() || kPrivateReprocessing.Get();
  MulticamSubgraphConnections connections;
  ASSIGN_OR_RETURN(graph->subgraphs_,
                   BuildSideBySide(args.cameras, *graph, IsMulticamRoutingEnabled() ? &connections : nullptr));
  for (size_t i = 0; i < args.cameras.size(); ++i) {
    const GenericSubgraphOptions& options = args.cameras[i];
    const GenericSubgraphInstance& subgraph = graph->subgraphs_[i];
    node.AddCamera(options.camera_id, subgraph.request_injector);
    if (subgraph.reprocessing_injector != nullptr && develops_returned_frames) {
      node.AddReprocessingCamera(options.camera_id, subgraph.reprocessing_injector);
    }
  }
  IntroduceAutocalNodes(graph->subgraphs_);
  RETURN_IF_ERROR(AddMergedAdaptiveStream(graph->subgraphs_, device, session.GetGraphAllocator(), *graph, connections));
  RETURN_IF_ERROR(connections.Connect(
      *graph, "multicam_routing",
      {scheduling->GetSchedulingFlags().require_critical_nodes_realtime_priority, kRoutingLogLevel.Get()}))
      << "MulticamSubgraph subgraph not constructable";
  RETURN_IF_ERROR(ExternalTaskNode::AddTo(*graph, "ExternalTaskSubgraph", device))
      << "ExternalTaskSubgraph subgraph not constructable";
  RETURN_IF_ERROR(graph->Finalize());
  return graph;
}

FrameworkEntryPoint* MulticamGraph::GetRequestInjector() { return multicam_node_.get(); }

void MulticamGraph::OnCachedGraphReuse(SessionContext* session) {
  multicam_node_->SetSessionContext(session);
  const DeviceContext& device = *session->GetDeviceContext();
  const CameraId& logical = session->GetCameraId();
  // As when it was built: the device may have served others since, and the opening has powered up all cameras.
  Status status;
  for (const GenericSubgraphOptions& camera : cameras_) KeepFirstError(status, PrepareControllers(camera));
  KeepFirstError(status, ParkUnusedCameras(logical, cameras_.front().session_camera_ids, device));
  if (!status.ok()) LOG(ERROR) << status;
}

void MulticamGraph::RefreshCameraModels() {
  // The node tries again when it starts, and then fails the start.
  if (const Status status = multicam_node_->RefreshMulticamContext(); !status.ok()) LOG(ERROR) << status;
}

}  // namespace rezaz
