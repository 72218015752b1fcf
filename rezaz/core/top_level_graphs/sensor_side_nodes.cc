// The sensor and the loop that exposes it.
#include <limits>

#include "rezaz/api/properties/property.h"
#include "rezaz/api/properties/sensor_module_properties.h"
#include "rezaz/api/properties/three_a_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/core/sensor/sensor_node.h"
#include "rezaz/core/session_context.h"
#include "rezaz/core/stats_parsing/stats_parsing_node.h"
#include "rezaz/core/subgraphs/camera_traits.h"
#include "rezaz/core/subgraphs/subgraph_config_inputs.h"
#include "rezaz/core/subgraphs/three_a_subgraph.h"
#include "rezaz/core/top_level_graphs/camera_build.h"
#include "rezaz/core/top_level_graphs/sensor_features.h"
#include "rezaz/drivers/sensors/multisensor_controller.h"

namespace rezaz {
namespace {

// Puts the sensor, the 3A subgraph and the statistics parser into one camera's graph. AddSensor
// has to run before AddStatsParsing: it sets build.sensor, whose pipeline delay the parser takes
// over, and it may replace build.fps_range. The nodes are not joined to each other directly.
// Through Consume a node names the signals in build.signals that it reads, and through Produce
// those that it makes, so the sensor's properties reach the parser while the sensor reads its
// exposure and white-balance settings from the same shared set. The helpers turn the session's
// options, streams and debug properties into settings for the nodes.
constexpr Property<bool> kRequestBinning{"vendor.camera.debug.request_sensor_binning", false, "the sensor always bins"};
// Turned off, it keeps every camera from opening suspended, even in a session of several cameras.
constexpr Property<bool> kDeviceSuspend{"vendor.camera.enable_device_suspend", true,
                                        "a camera that stands by is suspended"};
constexpr Property<bool> kRemosaicGains{"vendor.camera.debug.sensor_remosaic_apply_wb_gains", true,
                                        "a remosaicking sensor gets the white-balance gains"};
constexpr Property<bool> kApplyLensPosition{"vendor.camera.debug.sensor_apply_xtc_lens_position", true,
                                            "the sensor's crosstalk correction gets the lens position"};
constexpr Property<bool> kAeScenes{"vendor.camera.debug.enable_ae_scene_detection", true,
                                   "exposure knows the kind of scene, except beside RAW streams"};
constexpr Property<bool> kAeYuvInput{"vendor.camera.debug.enable_ae_yuv_image_input_for_autotune", false,
                                     "exposure sees the back end's picture"};
constexpr Property<bool> kBestEffortMetadata{"vendor.camera.debug.metadata_aggregator.enable_best_effort_input", true,
                                             "results carry tags of nodes that may be late"};
constexpr Property<bool> kParseFlicker{"vendor.camera.debug.stats_parsing_node_flicker", true,
                                       "flicker is detected in the statistics' rows"};
// The default is the largest float, which no real zoom reaches, so there is no cap until the
// property is set.
constexpr Property<float> kAeCropWindowCap{"vendor.camera.debug.cap_ae_crop_window_at_high_zoom_level",
                                           std::numeric_limits<float>::max(),
                                           "the zoom beyond which the metered window no longer shrinks"};

constexpr int32_t kMaxPipelineDelay = 16;  // the nodes of 3A hold as many frames

// The first two tests can only refuse. A camera that passes both must still pass
// ShouldEnableSensorFeature, which gets the required input size and the sensor's limits for the
// mode.
bool DecideDodud(const CameraBuild& build, const rezaz_api::SensorStaticProperties& sensor) {
  const std::string camera = CameraIdToString(build.camera_id);
  if (!build.config.dodud_supported) {
    LOG(INFO) << "Dodud not supported in " << camera;
    return false;
  }
  // Revision 10 with the camera in the session's set comes in here; revision 11, or a camera
  // outside the set, goes straight to the last test. The property does not switch the mode on by
  // itself: when true it merely lets the decision go on.
  if (GetFeatureRevision(build.device_context) <= 10 && build.options.camera_in_session_set) {
    const bool attempt = kEnablePhotoDodud.Get();
    LOG(INFO) << "Camera " << camera << (attempt ? " attempt to enable Dodud but" : " disabled Dodud because")
              << " Dodud is not officially supported in sibling camera use cases";
    if (!attempt) return false;
  }
  return ShouldEnableSensorFeature(build.options, build.sizes.required_input, sensor.dodud, "Dodud");
}

// This chip has no zavav path. The log names what else would be against it.
void LogZavavRefusal(const CameraBuild& build) {
  // Nothing in the build changes here. The reasons are listed only when one of the two settings
  // asked for the mode; the closing line is logged in any case.
  if (build.config.zavav_sensor_mode_enabled || build.config.legacy_zavav_sensor_mode_enabled) {
    const std::string camera = CameraIdToString(build.camera_id);
    const auto refuse = [&](const char* reason) {
      LOG(INFO) << "IsZavavCompatible: " << camera << " " << reason << ". Setting zavav_compatible to false.";
    };
    // This reason is logged each time. The next two are added where they apply, so one camera may
    // log three refusals: at 60 frames per second without a YUV or JPEG output, for example.
    refuse("device revision not compatible");
    if (build.fps_range.max > 30) refuse("frame_rate_range.max() > 30");
    if (!build.streams.HasYuvOrJpegOutput()) refuse("no backend yuv streams");

    const auto& video = build.streams.yuv.video_stream_output_spec;
    const auto& previews = build.streams.yuv.preview_stream_output_specs;
    // The video's size comes first, then that of the last preview. The test for an empty list must
    // stay ahead of back(), which is undefined on an empty vector.
    const Size size = video ? video->size : previews.empty() ? Size() : previews.back().size;
    LOG(INFO) << "Camera " << camera << " incompatible with Zavav. Mode=" << (video ? "Video" : "Preview")
              << ", fps: " << build.fps_range << " at " << size;
  }
  LOG(INFO) << "Camera " << build.camera_id.GetVorivuCameraHalIdDeprecated()
            << " Building graph with (Zavav + non-Dodud sensor mode) disabled, and Zavav disabled";
}

// A sensor that two cameras of the session share runs in one mode for both. They differ in physical streams only.
Size GetSensorSize(const CameraBuild& build) {
  Size size = build.sizes.raw_output;
  // With RAW streams the size stays as it is, because MakeSensorRequirements then asks for exactly
  // this size and a larger one would no longer fit the stream.
  if (!build.options.camera_in_session_set || !build.streams.raw.raw_streams.empty()) return size;
  for (const auto& [id, stream] : build.options.session_context->GetGraphConfiguration()->streams()) {
    // Both sides go through RealCounterpart, so that two camera ids on the same physical module
    // compare as equal. Streams that are not physical are passed over.
    if (stream.is_framework_physical_stream &&
        stream.camera_id.GetModuleSpec().RealCounterpart() == build.camera_id.GetModuleSpec().RealCounterpart()) {
      size = Enclosing(size, Size(stream.width, stream.height));
    }
  }
  return size;
}

// Gathers what the choice of a sensor mode depends on. It reads build.fps_range as the application
// gave it, since CheckFrameRate runs only once the sensor exists. A failure to get the sensor's
// properties or the RAW use case ends AddSensor before a node is made.
StatusOr<SensorOpenRequirements> MakeSensorRequirements(const CameraBuild& build) {
  const GenericSubgraphOptions& options = build.options;
  const auto& raw_streams = build.streams.raw.raw_streams;
  ASSIGN_OR_RETURN(const auto sensor, GetSensorStaticPropertiesForCamera(build.camera_id, build.device_context));
  const bool multi_camera_session = options.session_camera_ids.size() > 1;
  // A camera opens suspended if it shares the session or takes photos at maximum resolution, and
  // if neither portrait mode, video bokeh nor the debug property speaks against it. A lone camera
  // in maximum resolution qualifies; two cameras in portrait mode do not. Full field of view is
  // asked for only without RAW streams, which need their exact size instead.
  SensorOpenRequirements requirements = {
      .camera_id = build.camera_id,
      .size = GetSensorSize(build),
      .frame_rate_range = build.fps_range,
      .request_binning_mode = options.sensor_binning_requested || kRequestBinning.Get(),
      .request_pd_stream = build.streams.raw.pd_raw_stream_id.has_value(),
      .only_config_logical_cam_stream = build.graph_configuration.physical_streams_grouped,
      .require_full_fov = raw_streams.empty() && build.streams.has_narrower_than_16x9_output,
      .is_high_frame_rate = build.config.simplified_graph,
      .crop_margin = build.sizes.stabilization_margin,
      .is_sibling_camera_participating = options.camera_in_session_set,
      .secure_session = build.config.secure,
      .is_face_auth = options.face_auth_mode != 0,
      .is_video_mode = build.streams.yuv.video_stream_output_spec.has_value(),
      .open_suspended = (multi_camera_session || build.config.max_resolution_photo_use_case) &&
                        !options.scene_mode_is_portrait && !options.video_bokeh_mode && kDeviceSuspend.Get(),
      .is_high_resolution_mode = build.config.max_resolution_photo_use_case,
      .is_vavuzad_enabled = sensor.vavuzad.supported &&
                            ShouldEnableSensorFeature(options, build.sizes.required_input, sensor.vavuzad, "Vavuzad"),
      .is_dodud_enabled = DecideDodud(build, sensor),
      .override_sensor_sync_mode = options.sensor_sync_mode != 0,
      .is_specific_aspect_ratio_video = options.specific_aspect_ratio_video,
      .require_exact_size = !raw_streams.empty(),
      .is_multi_cam_usecase = multi_camera_session,
  };
  // Without RAW streams the use case keeps its default, and front() would have nothing to return.
  // With several, the first one speaks for all of them.
  if (!raw_streams.empty()) {
    ASSIGN_OR_RETURN(const auto use_case, build.graph_configuration.GetStreamUseCase(raw_streams.front().stream_id));
    requirements.raw_stream_usecase = static_cast<int32_t>(use_case);
  }
  return requirements;
}

// Needs two controllers of the device, and fails if either is missing. Of the sensor controller it
// asks only whether start and stop barriers exist: the front-end sync is enabled when there is no
// start barrier, and the stop fence when there is no stop barrier.
StatusOr<SensorNodeConfig> MakeSensorConfig(const CameraBuild& build) {
  ASSIGN_OR_RETURN(const auto model_data, build.device_context.GetController<ModelSpecificDataController>());
  ASSIGN_OR_RETURN(const auto sensors, build.device_context.GetController<MultiSensorController>(build.camera_id));
  // Limits are inclusive: 30 and 120 frames per second count, 60 does not. A range of 0 to 0 has
  // not been replaced yet at this point and counts as slow.
  const bool is_slow_or_batched = build.fps_range.max <= 30 || build.fps_range.max >= 120;
  // The minimum pipeline delay follows from the rate and the scene: 30 or 120 frames per second
  // give 3, 60 gives 4, and portrait mode gives 4 at any rate. The condition of the ?: is the
  // whole && expression, not just its last part.
  return SensorNodeConfig{
      .frames_per_request = build.batch_size,
      .dump_data_enabled = build.config.cam_data_dump.any() || build.config.reprocessing_cam_data_dump.any(),
      .has_af_node = build.features.lens_af_capable,
      .has_white_balance_gains_input = true,
      .has_remosaic_white_balance_gains_input = kRemosaicGains.Get(),
      .minimum_pipeline_delay = is_slow_or_batched && !build.options.scene_mode_is_portrait ? 3 : 4,
      .sensor_sync_mode = build.options.sensor_sync_mode,
      .publish_flash_state = build.config.strobe_controlled_flash_enabled,
      .need_actuator_controller = build.features.lens_af_capable && kApplyLensPosition.Get(),
      .fe_sensor_sync_enabled = sensors->sensor_start_barrier() == nullptr,
      .acquire_context_at_start = !model_data->GetCameraIdsForGraphRecycling().empty(),
      .metadata_output_enabled = build.options.face_auth_mode != 0,
      .sensor_stop_fence_enabled = sensors->sensor_stop_barrier() == nullptr,
      .lens_settlement_time_enabled = build.options.amberlyn_report_settlement_time && HasVariableAperture(build),
  };
}

// Decides only whether exposure gets the scenes. AddThreeA sets scene detection itself from the
// configuration alone, so the detector can be on while exposure goes without it, as beside a RAW
// stream or on revision 4.
bool GivesScenesToExposure(const CameraBuild& build) {
  constexpr int32_t kLeastRevision = 5;
  return build.config.scene_detection_enabled && !build.options.rear_wide_portrait_mode &&
         build.streams.raw.raw_streams.empty() && GetFeatureRevision(build.device_context) >= kLeastRevision &&
         kAeScenes.Get();
}

// An application may ask for anything, and with 0 to 0 for nothing.
void CheckFrameRate(CameraBuild& build) {
  // A range of 0 to 30 passes, while 0 to 0 and -1 to 30 are replaced.
  if (build.fps_range.min >= 0 && build.fps_range.max > 0) return;
  const rezaz_api::Range<float>& sensor_range = build.sensor_mode().frame_rate_range;
  LOG(INFO) << "Frame rate range from the camera app is not valid: " << build.fps_range
            << ", moving on with the rate from sensor: " << sensor_range;
  // Code that runs after this, such as the crop margins of the stabilisation nodes, sees the
  // corrected range. The sensor's own requirements and configuration were made before it.
  build.fps_range = sensor_range;
}

}  // namespace

// The order matters: requirements and configuration go into the node, the node gives build.sensor,
// and only then can the frame rate and the pipeline delay be checked. An error after AddNode
// leaves the node in the graph, so the caller has to give up the build and not go on with it.
Status AddSensor(CameraBuild& build) {
  ASSIGN_OR_RETURN(const SensorOpenRequirements requirements, MakeSensorRequirements(build));
  ASSIGN_OR_RETURN(const SensorNodeConfig config, MakeSensorConfig(build));
  LogZavavRefusal(build);
  ASSIGN_OR_RETURN(const auto node, SensorNode::Make(build.Name("sensor"), build.device_context, requirements, config),
                   "Error making sensor_node");
  build.graph.AddNode(node);
  // Later steps read the sensor through this view: its pipeline delay here and in AddStatsParsing,
  // its crop and physical size in the stabilisation nodes.
  build.sensor = SensorNode::GetView(node);
  CheckFrameRate(build);
  LOG(INFO) << "minimum pipeline delay: " << config.minimum_pipeline_delay
            << ", is_portrait_mode: " << build.options.scene_mode_is_portrait
            << " pipeline delay: " << build.sensor->pipeline_delay;
  // Both ends are allowed: 1 and 16 pass, 0 and 17 fail. AddStatsParsing hands the same number on
  // as the delay of the statistics.
  if (build.sensor->pipeline_delay < 1 || build.sensor->pipeline_delay > kMaxPipelineDelay) {
    return InvalidArgumentErrorBuilder() << "A sensor's settings take 1 to " << kMaxPipelineDelay << " frames, not "
                                         << build.sensor->pipeline_delay;
  }

  CameraSignals& s = build.signals;
  // Each pair is a port of the node and the signal it reads. These are the settings that come back
  // to the sensor from the rest of the loop.
  Consume({
      {node->request(), s.request},
      {node->dpm_mode(), s.dpm_mode},
      {node->frontend_nodes_ready_to_process(), s.frontend_nodes_ready_to_process},
      {node->config(), s.exposure_config},
      {node->white_balance_gains(), s.white_balance_config},
      {node->remosaic_white_balance_gains(), s.remosaic_white_balance_config},
      {node->sparse_pd_config(), s.sparse_pd_config},
      {node->dodud_pd_config(), s.dodud_pd_config},
      {node->vavuzad_pd_config(), s.vavuzad_pd_config},
      {node->lens_settlement_time(), s.aperture_settling_duration},
  });
  // This port is wired under the same flag that went into the node's configuration, so the two
  // must change together.
  if (config.need_actuator_controller) s.actuator_position.AddInput(node->GetActuatorPositionInput());
  Produce({
      {s.sensor_properties, node->properties()},
      {s.shutter_notification, node->shutter_notification()},
      {s.raw_otf_set, node->raw_otf_set()},
  });
  build.metadata.AddFinal(node->properties());
  build.metadata.AddFinal(node->shutter_notification());
  // The node was told to put out metadata only for face authentication, and the aggregator must
  // not expect it otherwise. Properties and shutter notifications are final results of every
  // session.
  if (config.metadata_output_enabled) build.metadata.AddFinal(node->metadata());
  build.dumps.Add(DumpInput::kSensor, node->dump_data());
  return OkStatus();
}

// Translates the build into the options of the 3A subgraph. Several of them need two things at
// once: focus tracks a region only if tracking is on and the lens can focus, and the crop of the
// stabiliser counts only if a stage stabilises and the property allows it. Without a video stream
// the encoded size is an empty Size.
Status AddThreeA(CameraBuild& build) {
  const GenericSubgraphOptions& options = build.options;
  const CameraFeatures& features = build.features;
  const auto& yuv = build.streams.yuv;
  const bool stabilised = build.stages.stabilises();
  return AddThreeASubgraph(
      build, {
                 .af_enabled = features.lens_af_capable,
                 .flash = features.flash,
                 .face_detection = features.face_detection_consumer_connection,
                 .segmentation = options.segmentation_consumer_connection,
                 .scene_detection = build.config.scene_detection_enabled,
                 .flicker_detection = features.flicker_processing,
                 .lsc_tuning = features.dynamic_lsc,
                 .eis = stabilised,
                 .dehaze = features.sls_dehaze,
                 .saliency = features.saliency,
                 .ae_roi_tracking = features.roi_tracking,
                 .af_roi_tracking = features.roi_tracking && features.lens_af_capable,
                 .zir_roi_tracking = features.roi_tracking,
                 .zova_ae_result = options.large_ml_ae_model,
                 .saliency_to_ae = GivesSaliencyToExposure(build),
                 .scene_detect_to_ae = GivesScenesToExposure(build),
                 .didoroviz_to_ae = GivesDidorovizToExposure(build),
                 .isp_be_yuv_to_ae = build.streams.HasYuvOrJpegOutput() && kAeYuvInput.Get(),
                 .reduced_3a = options.rear_wide_portrait_mode,
                 .eis_crop = stabilised && kEnable3aCropRoi.Get(),
                 .ois_angle_limit = ExposureLimitsOisAngle(build),
                 .moon_best_effort = features.positive_offsets && kBestEffortMetadata.Get(),
                 .ae_telemetry = features.ae_telemetry,
                 .has_rawish_video = yuv.vuzivaz64_video_stream_output_spec.has_value(),
                 .ae_scheduling_option = options.is_first_party(),
                 .encoded_size = yuv.video_stream_output_spec ? yuv.video_stream_output_spec->size : Size(),
             });
}

// Stricter than the flicker option in AddThreeA, which looks at the feature alone: here positive
// offsets and the debug property are needed as well.
bool ParsesFlicker(const CameraBuild& build) {
  return build.features.flicker_processing && build.features.positive_offsets && kParseFlicker.Get();
}

// Dereferences build.sensor, so it can run only after AddSensor has succeeded.
Status AddStatsParsing(CameraBuild& build) {
  // The same option sets reduced_3a in AddThreeA. Whoever changes one side should look at the
  // other, as the flags below switch off inputs that the reduced 3A goes without.
  const bool full = !build.options.rear_wide_portrait_mode;
  const StatsParsingNodeOptions options = {
      .decimation = build.batch_size,
      .stats_delay = build.sensor->pipeline_delay,
      .parse_mode = build.options.face_auth_mode,
      .stats_image_size = build.binned_sensor_size(),
      .enable_face_detection = build.features.face_detection_consumer_connection,
      .enable_awb_exposure_stats = full,
      .enable_ae_data_for_awb = full,
      .awb_realtime = build.low_rate(),
      .ae_realtime = build.low_rate(),
      .enable_ae_exposure_stats = full,
      .enable_motion_stats = full,
      .enable_ae_shutter_notification = full,
      .enable_flicker = ParsesFlicker(build),
      .cap_ae_crop_window_at_high_zoom_level = kAeCropWindowCap.Get(),
  };
  ASSIGN_OR_RETURN(const auto allocator, build.MakeRecycler("stats_parsing_awb", 5, {.clear_proxy_option = true}),
                   "Failed to make RecyclingAllocator for StatsParsingNode");
  ASSIGN_OR_RETURN(auto* const node, build.Add(StatsParsingNode::Make(build.Name("stats_parsing"), build.device_context,
                                                                      allocator, options, build.camera_id)));
  // The mode is fixed while the graph is built, so it is set once as a value and does not arrive
  // with each frame as a signal.
  node->sensor_mode().Set(build.sensor_mode());
  CameraSignals& s = build.signals;
  // White balance, exposure and flicker are parsed separately, each with a request port of its
  // own. That is why signals such as exposure_stats and sensor_properties appear more than once.
  Consume({
      {node->awb_request(), s.awb_request},
      {node->awb_throttle_control(), s.throttle_control},
      {node->awb_parsing_param_input(), s.awb_parsing_params},
      {node->awb_exposure_stats(), s.exposure_stats},
      {node->ae_data_for_awb(), s.ae_data},
      {node->awb_face_detection(), s.face_detect_data},
      {node->ae_request(), s.ae_request},
      {node->ae_throttle_control(), s.throttle_control},
      {node->ae_sensor_properties(), s.sensor_properties},
      {node->ae_shutter_notification(), s.shutter_notification},
      {node->ae_exposure_stats(), s.exposure_stats},
      {node->motion_stats(), s.motion_metering_stats},
      {node->ae_face_detection(), s.face_detect_data},
      {node->parsed_ae_feedback_input(), s.parsed_ae_feedback},
      {node->crop_roi(), s.crop_roi},
      {node->crop_roi_tracked(), s.crop_roi_tracked},
      {node->eis_crop_roi_with_margin(), s.eis_crop_roi_with_margin},
      {node->flicker_request(), s.flicker_processing_request},
      {node->flicker_sensor_properties(), s.sensor_properties},
      {node->flicker_exposure_stats(), s.exposure_stats},
      {node->flicker_shutter_notification(), s.shutter_notification},
  });
  Produce({
      {s.parsed_awb, node->awb_parsed_output()},
      {s.parsed_ae, node->ae_parsed_output()},
      {s.parsed_flicker, node->flicker_parsed_output()},
  });
  return OkStatus();
}

}  // namespace rezaz
