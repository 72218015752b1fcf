// The way of requests into a camera's graph, and of pictures and results out of it.
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/properties/diagnosis_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/request_translator/request_translator.h"
#include "rezaz/controllers/subgraph/subgraph_controller.h"
#include "rezaz/core/conditional/conditional_dpm_node.h"
#include "rezaz/core/conditional/conditional_node.h"
#include "rezaz/core/metadata_aggregator/metadata_aggregator_node.h"
#include "rezaz/core/phase_detection/phase_detection_node.h"
#include "rezaz/core/retiming/retiming_node.h"
#include "rezaz/core/telemetry/telemetry_node.h"
#include "rezaz/core/top_level_graphs/camera_build.h"
#include "rezaz/core/top_level_graphs/request_conditions.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

constexpr Property<bool> kMlTelemetry{"vendor.camera.debug.ml_bedrock_telemetry_enabled", true,
                                      "telemetry of the faces that were found"};

constexpr uint8_t kPipelineDepth = 2;

// Those whose pictures come a batch at a time.
absl::flat_hash_set<int32_t> GetBatchedStreamIds(const CameraBuild& build) {
  const auto& yuv = build.streams.yuv;
  absl::flat_hash_set<int32_t> ids;
  if (yuv.video_stream_output_spec) ids.insert(yuv.video_stream_output_spec->stream_id);
  for (const ScalerOutputSpec& spec : yuv.other_stream_output_specs) ids.insert(spec.stream_id);
  if (build.config.simplified_graph) {
    for (const ScalerOutputSpec& spec : yuv.preview_stream_output_specs) ids.insert(spec.stream_id);
  }
  return ids;
}

// A setting without a choice is what it is, whatever the requests say.
Status DescribeSettingsWithoutChoice(const CameraCharacteristics& camera, CameraMetadata* out) {
  const std::pair<uint32_t, const std::vector<uint8_t>&> offers[] = {
      {ANDROID_COLOR_CORRECTION_ABERRATION_MODE, camera.color_correction.available_aberration_modes},
      {ANDROID_CONTROL_AF_MODE, camera.control.af_available_af_modes},
      {ANDROID_CONTROL_EFFECT_MODE, camera.control.available_effects},
      {ANDROID_LENS_OPTICAL_STABILIZATION_MODE, camera.lens.info.available_optical_stabilization},
      {ANDROID_STATISTICS_HOT_PIXEL_MAP_MODE, camera.statistics.info.available_hot_pixel_map_modes},
  };
  for (const auto& [setting, modes] : offers) {
    if (modes.size() == 1) RETURN_IF_ERROR(UpdateMetadata(setting, modes.front(), out));
  }
  const LensDescription& lens = camera.lens_infos.front();
  if (lens.apertures.empty()) {
    RETURN_IF_ERROR(UpdateMetadata(ANDROID_LENS_APERTURE, static_cast<float>(lens.aperture), out));
  }
  const std::vector<float>& densities = camera.lens.info.available_filter_densities;
  if (densities.size() == 1) RETURN_IF_ERROR(UpdateMetadata(ANDROID_LENS_FILTER_DENSITY, densities.front(), out));
  return UpdateMetadata(ANDROID_LENS_FOCAL_LENGTH, static_cast<float>(lens.focal_length), out);
}

// What every result says unless a node knows better.
StatusOr<std::shared_ptr<const CameraMetadata>> MakeFixedMetadata(const CameraBuild& build) {
  const CameraCharacteristics& camera_characteristics = build.characteristics();
  CHECK(camera_characteristics.lens_infos.size() >= 1);
  auto metadata = std::make_shared<CameraMetadataImplementation>();
  CameraMetadata* const out = metadata.get();
  RETURN_IF_ERROR(UpdateMetadata(ANDROID_REQUEST_PIPELINE_DEPTH, kPipelineDepth, out));
  RETURN_IF_ERROR(UpdateMetadata(ANDROID_INFO_REMOTE_CAMERA, uint8_t{0}, out));
  const CameraCharacteristics::Lens& lens = camera_characteristics.lens;
  const std::pair<Tag<float>, const std::vector<float>&> geometry[] = {
      {Tag<float>(ANDROID_LENS_POSE_ROTATION), lens.pose_rotation},
      {Tag<float>(ANDROID_LENS_POSE_TRANSLATION), lens.pose_translation},
      {Tag<float>(ANDROID_LENS_INTRINSIC_CALIBRATION), lens.intrinsic_calibration},
      {Tag<float>(ANDROID_LENS_DISTORTION), lens.distortion},
  };
  for (const auto& [tag, values] : geometry) {
    if (!values.empty()) RETURN_IF_ERROR(UpdateMetadata(tag, values, out));
  }
  if (!build.features.lens_af_capable) {
    const LensDescription& fixed = camera_characteristics.lens_infos.front();
    const std::array<float, 2> diopters = {float(1 / fixed.near_focus_distance), float(1 / fixed.far_focus_distance)};
    RETURN_IF_ERROR(UpdateMetadata(ANDROID_CONTROL_AF_STATE, uint8_t{ANDROID_CONTROL_AF_STATE_INACTIVE}, out));
    RETURN_IF_ERROR(UpdateMetadata(ANDROID_LENS_STATE, uint8_t{ANDROID_LENS_STATE_STATIONARY}, out));
    RETURN_IF_ERROR(UpdateMetadata(ANDROID_LENS_FOCUS_RANGE, diopters, out));
    RETURN_IF_ERROR(UpdateMetadata(ANDROID_LENS_FOCUS_DISTANCE, 0.0F, out));
  }
  RETURN_IF_ERROR(DescribeSettingsWithoutChoice(camera_characteristics, out));
  // Without a warp no picture is turned, whatever the requests say.
  if (!build.stages.mesh_warp) {
    RETURN_IF_ERROR(UpdateMetadata(ANDROID_SCALER_ROTATE_AND_CROP, uint8_t{ANDROID_SCALER_ROTATE_AND_CROP_NONE}, out));
  }
  if (!build.features.flash) {
    RETURN_IF_ERROR(UpdateMetadata(ANDROID_FLASH_MODE, uint8_t{ANDROID_FLASH_MODE_OFF}, out));
    RETURN_IF_ERROR(UpdateMetadata(ANDROID_FLASH_STATE, uint8_t{ANDROID_FLASH_STATE_UNAVAILABLE}, out));
  }
  return metadata;
}

}  // namespace

Status AddRetiming(CameraBuild& build) {
  const bool single_requests = build.config.hfr_raw_streaming;
  const bool reprocessing = build.config.is_reprocessing();  // beside the retiming node that streams
  RetimingNodeOptions options = {
      .batch_size = static_cast<uint32_t>(build.batch_size),
      .response_window = static_cast<uint32_t>(single_requests ? 1 : build.batch_size),
      .batched_stream_ids = GetBatchedStreamIds(build),
      .skip_raw_streams = reprocessing,
      .tolerate_raw_buffer_errors = build.options.is_first_party(),
      .elevated_scheduling = build.scheduling_flags.require_critical_nodes_realtime_priority,
      .pad_batches = true,  // for lists shorter than a batch, whose rest may never come
      .ignore_frontend_inflight_limit = build.config.multicam_controller_flag || reprocessing,
      .elevated_shutter_scheduling = build.scheduling_flags.require_retiming_node_shutter_notification_to_realtime,
      .is_reprocessing = reprocessing,
  };
  const auto translator =
      reprocessing ? nullptr : build.device_context.GetController<RequestTranslator>().value_or(nullptr);
  ASSIGN_OR_RETURN(
      build.retiming,
      build.Add(RetimingNode::Make(build.Name("retiming"), build.graph_configuration, build.options.session_context,
                                   translator.get(), build.graph_allocator, std::move(options))),
      "Error constructing RetimingNode");
  RetimingNode& node = *build.retiming;
  CameraSignals& s = build.signals;
  Produce({{s.request, node.request()}, {s.dpm_mode, node.dpm_mode()}});
  Consume({
      {node.shutter_notification(), s.shutter_notification},
      {node.early_metadata_response(), s.early_metadata},
      {node.metadata_response(), s.final_metadata},
  });
  if (kEnableAutoFeatureParityValidation.Get()) {
    LOG(INFO) << "Camera ID " << build.camera_id.GetVorivuCameraHalIdDeprecated() << " has Proto Stream Node: 0";
  }
  return OkStatus();
}

Status AddIsp(CameraBuild& build) {
  const PhaseDetectionPlan phase = PlanPhaseDetection(build);
  ASSIGN_OR_RETURN(const auto controller, build.device_context.GetController<SubgraphController>());
  ASSIGN_OR_RETURN(build.isp,
                   controller->MakeIspSubgraph({
                       .context = build,
                       .first_party_app = build.options.is_first_party(),
                       .video_call_power_saving = build.options.video_call_power_saving,
                       .requested_output_size = build.sizes.isp_output,
                       .requested_aspect = build.sizes.aspect_reference,
                       .mesh_margin = build.options.mesh_margin,
                       .crop_ratio_limit = GetCropRatioLimit(build),
                       .dynamic_lsc = build.features.dynamic_lsc,
                       .lens_af_capable = build.features.lens_af_capable,
                       .ois = build.features.ois,
                       .pd_node = phase.input_type != PhaseDetectionInputType::kInvalid,
                       .sparse_pd_dma = phase.input_type == PhaseDetectionInputType::kSparse,
                       .dual_pd_dma = phase.sends_views,
                       .vertical_pd_dma = phase.in_software && phase.input_type == PhaseDetectionInputType::kQuad,
                       .pd_output_format = phase.raw_format,
                       .video_bokeh = build.options.video_bokeh_mode || build.options.portrait_blur_node_enabled,
                       .blending = build.options.blending_enabled,
                       .raw_injection = IsRawInjected(),
                   }));
  return OkStatus();
}

Status AddConditionals(CameraBuild& build) {
  CameraSignals& s = build.signals;
  if (build.streams.HasYuvOrJpegOutput()) {
    const bool always = build.options.video_bokeh_mode || build.stages.rectiface;
    ASSIGN_OR_RETURN(auto* const node,
                     build.Add(ConditionalDpmNode::Make(
                         build.Name("conditional_dpm"), ProcessedOutputCondition(build.streams, always),
                         {.window_size = build.batch_size,
                          .blending_condition_enabled = build.options.blending_enabled,
                          .ignores_blending = PhysicalOutputCondition(build.graph_configuration)})));
    Consume({{node->request(), s.request}, {node->dpm_mode(), s.dpm_mode}});
    if (build.options.blending_enabled) s.blending_signal.AddInput(node->GetBlendingConditionInputPort());
    s.conditional_dpm_mode.SetOutput(node->dpm_mode_output());
  }
  if (build.stages.snapshot_exceeding_video) {
    ASSIGN_OR_RETURN(
        auto* const node,
        build.Add(ConditionalNode::Make(build.Name("snapshot_conditional"), /*num_ports=*/0, /*forward_request=*/true,
                                        SnapshotRequestCondition(build.streams), build.batch_size)));
    s.request.AddInput(node->request());
    s.snapshot_request.SetOutput(node->request_output());
  }
  if (build.options.rawish_conditional_enabled) {
    ASSIGN_OR_RETURN(auto* const node, build.Add(ConditionalNode::Make(
                                           build.Name("rawish_conditional"), /*num_ports=*/0, /*forward_request=*/true,
                                           RawishRequestCondition(build.streams), build.batch_size)));
    s.request.AddInput(node->request());
    s.rawish_request.SetOutput(node->request_output());
  } else {
    s.rawish_request.Connect(s.request);
  }
  return OkStatus();
}

Status AddTelemetry(CameraBuild& build) {
  const bool faces = build.features.face_detection_consumer_connection;
  const TelemetryNodeOptions options = {
      .camera_id = build.camera_id,
      .session_mode = build.options.app_info == AppType::kFirstPartyCamera,
      .frame_batch_size = build.batch_size,
      .af_telemetry_enabled = build.features.lens_af_capable,
      .ae_telemetry_enabled = build.features.ae_telemetry,
      .face_detection_enabled = faces,
      .ml_telemetry_enabled = (faces || build.options.segmentation_consumer_connection) && kMlTelemetry.Get(),
      .dma_cost_divisor = static_cast<int32_t>(build.options.session_camera_ids.size()),
  };
  ASSIGN_OR_RETURN(auto* const node, build.Add(TelemetryNode::Make(build.Name("telemetry"), build.device_context,
                                                                   options, build.graph_allocator)));
  node->active_array_size().Set(build.sensor_mode().active_array_size);
  CameraSignals& s = build.signals;
  Consume({
      {node->request(), s.request},
      {node->ml_bedrock_request(), s.request},
      {node->af_telemetry(), s.af_telemetry},
      {node->ae_telemetry(), s.ae_telemetry},
      {node->face_detection(), s.face_detect_data},
  });
  return OkStatus();
}

Status AddMetadataAggregator(CameraBuild& build) {
  const MetadataSources& sources = build.metadata;
  MetadataAggregatorNode::Spec spec = {
      .metadata_source = build.camera_id,
      .num_early_metadata_inputs = static_cast<int32_t>(sources.early.size()),
      .num_final_metadata_inputs = static_cast<int32_t>(sources.final.size() + sources.deferred.size()),
      .window_size = static_cast<uint32_t>(build.config.hfr_raw_streaming ? 1 : build.batch_size),
  };
  for (const auto& source : sources.best_effort) spec.best_effort_input_delays.push_back(source.delay);
  ASSIGN_OR_RETURN(auto* const node, build.Add(MetadataAggregatorNode::Make(build.Name("metadata_aggregator"), spec)));
  ASSIGN_OR_RETURN(auto fixed_metadata, MakeFixedMetadata(build));
  node->mandatory_metadata().Set(std::move(fixed_metadata));

  CameraSignals& s = build.signals;
  s.request.AddInput(node->request());
  for (size_t i = 0; i < sources.early.size(); ++i) Connect(node->GetEarlyMetadataInputPort(i), sources.early[i]);
  for (size_t i = 0; i < sources.final.size(); ++i) Connect(node->GetFinalMetadataInputPort(i), sources.final[i]);
  for (size_t i = 0; i < sources.deferred.size(); ++i) {
    sources.deferred[i]->AddInput(node->GetFinalMetadataInputPort(sources.final.size() + i));
  }
  for (size_t i = 0; i < sources.best_effort.size(); ++i) {
    Connect(node->GetBestEffortMetadataInputPort(i), sources.best_effort[i].output);
  }
  Produce({{s.early_metadata, node->early_metadata()}, {s.final_metadata, node->final_metadata()}});
  return OkStatus();
}

// A stream that nothing delivers leaves an input open, for which the graph is refused.
Status ConnectStreams(CameraBuild& build) {
  for (const auto& [stream_id, output] : build.stream_outputs)
    Connect(build.retiming->GetInputStreamIndex(stream_id), output);
  return OkStatus();
}

}  // namespace rezaz
