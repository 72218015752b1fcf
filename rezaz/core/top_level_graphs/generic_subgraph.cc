#include "rezaz/core/top_level_graphs/generic_subgraph.h"

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/controllers/scheduling/scheduling_controller.h"
#include "rezaz/core/multicam/routing/multicam_subgraph_connections.h"
#include "rezaz/core/retiming/retiming_node.h"
#include "rezaz/core/session_context.h"
#include "rezaz/core/subgraphs/graph_allocators.h"
#include "rezaz/core/top_level_graphs/camera_build.h"

namespace rezaz {
namespace {

constexpr Property<bool> kFaceConsumers{"vendor.camera.debug.enable_face_detection_consumer_connection", true,
                                        "other nodes get the faces"};
constexpr Property<bool> kAeTelemetry{"vendor.camera.debug.ae_telemetry_enabled", false, "telemetry of the exposure"};
constexpr Property<bool> kPositiveOffsets{"vendor.camera.debug.enable_positive_offset", true,
                                          "for the first-party application some nodes look at later frames"};

constexpr Size kDefaultScaledRgbSize = {256, 192};  // without tone mapping, which has its own

// Nodes are joined by signals, so the order matters only where a builder needs what an earlier one has found out.
constexpr Status (*kBuilders[])(CameraBuild&) = {
    // The sensor's mode and the image processor's pictures, on which the others rest.
    AddSensor,
    AddRetiming,
    AddIsp,
    AddConditionals,

    AddThreeA,
    AddStatsParsing,
    AddFlash,
    AddFlickerProcessing,
    AddBackendAe,
    AddFocus,
    AddSoftwareFocusValue,
    AddOis,
    AddAperture,
    AddRanging,
    AddCameraModel,
    AddAutocal,
    AddFaceDetection,
    AddSegmentation,
    AddSceneDetection,
    AddSaliency,
    AddRoiTracking,
    AddTuning,
    AddSnapshotTuning,
    AddRawishTuning,
    AddDavad,
    AddLocalToneMapping,
    AddOisLumaShading,
    AddSlsDehaze,

    // What warps the pictures.
    AddEis,
    AddFacestab,
    AddRectiface,

    // What keeps a second camera streaming.
    AddAdaptiveStream,
    AddAlwaysOnStreaming,

    AddVideoBokeh,
    AddPortraitBlur,

    // Here belongs what changes the pictures, in the order in which they go through it.
    AddBlurRefinement,
    AddBlending,
    AddNibbeProcessing,
    AddEaf,
    AddVideoEsp,
    AddJpeg,
    AddFormatConverter,

    // These need to know what the features have done.
    AddDebugGui,
    AddTelemetry,
    AddDataDump,
    AddMetadataAggregator,
    AddReprocessingSaver,
    ConnectStreams,
    LimitInflightRequests,
};

CameraFeatures DecideCameraFeatures(const CameraBuild& build) {
  const SubgraphConfig& config = build.config;
  const auto camera_has = [&](ControllerId id) { return build.device_context.GetController(id, build.camera_id).ok(); };
  const bool positive_offsets = kPositiveOffsets.Get();
  LOG(INFO) << (positive_offsets ? "positive_offsets_enabled: ENABLED." : "positive_offsets_enabled: DISABLED");
  const auto& lenses = build.characteristics().lens_infos;
  const bool focuses = config.af_node_enabled && !lenses.empty() && !lenses.front().fixed_focus;
  return {
      .lens_af_capable = focuses,
      .ois = config.ois_node_enabled && camera_has(ControllerId::kOis),
      .flash =
          config.flash_node_enabled && build.characteristics().flash.info.available && camera_has(ControllerId::kFlash),
      .flicker_processing = config.flicker_processing_enabled && camera_has(ControllerId::kFlickerProcessing),
      .dynamic_lsc = config.tuning_enabled && config.tuning_node_enabled,
      .face_detection_consumer_connection = build.options.face_detection_enabled && kFaceConsumers.Get(),
      .saliency = focuses && FindsSalientRegions(build),
      .ae_telemetry = kAeTelemetry.Get(),
      .positive_offsets = positive_offsets && build.options.app_info == AppType::kFirstPartyCamera,
      .roi_tracking = TracksRegions(build),
      .aizoom_roi_tracking = TracksRegionsForZoom(build),
      .ois_luma_shading = CorrectsOisLumaShading(build),
      .sls_dehaze = MeasuresHaze(build),
  };
}

Status Prepare(CameraBuild& build) {
  const GenericSubgraphOptions& options = build.options;
  ASSIGN_OR_RETURN(build.graph_allocator, MakeQuotaAllocator("graph", options.session_allocator),
                   "Failed to create QuotaAllocator for graph");
  ASSIGN_OR_RETURN(const auto model_data, build.device_context.GetController<ModelSpecificDataController>());
  ASSIGN_OR_RETURN(const auto scheduling, build.device_context.GetController<SchedulingController>());
  if (const CameraId& opened = options.session_context->GetCameraId(); model_data->IsLogicalCamera(opened)) {
    build.logical_camera_id = opened;
  }
  build.batch_size = options.batch_size;
  build.scheduling_flags = scheduling->GetSchedulingFlags();
  build.statistics_allocator = options.statistics_allocator;
  build.metadata.partial_results_enabled = options.session_context->GetPartialResultCount(build.camera_id) > 1;
  build.features = DecideCameraFeatures(build);
  ASSIGN_OR_RETURN(build.sizes, DecidePictureSizes(build));
  if (build.graph.request_override_tracker() != nullptr) {
    LOG(INFO) << "Camera id " << build.camera_id.GetVorivuCameraHalIdDeprecated() << " supports settings override.";
  }
  return OkStatus();
}

}  // namespace

StatusOr<GenericSubgraphInstance> BuildNodeGraph(const GenericSubgraphOptions& options, ProcessingGraph& graph,
                                                 MulticamSubgraphConnections* multicam_routing) {
  const PerfTrace trace(0, [&] {
    return StrCat("GenericSubgraph::MakeFactory (cam_", options.camera_id.GetVorivuCameraHalIdDeprecated(), ")");
  });
  CameraBuild build = {{.graph = graph,
                        .device_context = *options.device_context,
                        .graph_configuration = options.graph_configuration,
                        .config = options.subgraph_config,
                        .streams = options.parsed_stream_info,
                        .stages = options.stages,
                        .name_prefix = options.name,
                        .camera_id = options.camera_id,
                        .fps_range = options.ae_target_fps_range},
                       options};
  build.multicam_routing = multicam_routing;
  if (multicam_routing != nullptr) multicam_routing->AddRequestSource(build.camera_id, build.signals.request);
  RETURN_IF_ERROR(Prepare(build));
  for (const auto builder : kBuilders) RETURN_IF_ERROR(builder(build));
  if (!build.isp->scaled_rgb_size().IsAssigned()) build.isp->scaled_rgb_size().Set(kDefaultScaledRgbSize);
  build.isp->scaler_crop().Set(build.output_crop);
  GenericSubgraphInstance instance = {build.graph_allocator, build.retiming};
  instance.autocal = build.autocal;
  instance.adaptive_stream_member = build.adaptive_stream_member;
  instance.isp = build.isp;
  if (options.reprocessing_config) {
    ASSIGN_OR_RETURN(instance.reprocessing_injector, AddReprocessingSubgraph(build),
                     "reprocessing subgraph not constructable");
  }
  return instance;
}

}  // namespace rezaz
