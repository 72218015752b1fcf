// The lens: the loop that focuses it, its stabiliser, and the ranging sensor.
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/controllers/calibration_data_controller.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/controllers/actuator/actuator_controller.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/actuator/actuator_node.h"
#include "rezaz/core/af/auto_focus_node.h"
#include "rezaz/core/af_meta/auto_focus_meta_node.h"
#include "rezaz/core/multicam/routing/multicam_subgraph_connections.h"
#include "rezaz/core/ois/ois_node.h"
#include "rezaz/core/tof/tof_node.h"
#include "rezaz/core/top_level_graphs/camera_build.h"
#include "rezaz/utils/camera_mode/session_parameters.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;
using LimitMode = OisNodeSpec::MovieAngleLimitMode;

constexpr Property<bool> kLensAnalyzer{"vendor.camera.debug.enable_lens_performance_analyzer", false,
                                       "the performance report has the lens's moves and samples"};
constexpr Property<bool> kCoilTemperature{"vendor.camera.debug.enable_vcm_temperature", false,
                                          "results carry the temperature of the lens's coil"};
constexpr Property<bool> kLtcOffset{"vendor.camera.debug.enable_ltc_vcm_offset_metadata", false,
                                    "results carry the lens's temperature compensation"};
constexpr Property<bool> kPdDebugBlob{"persist.vendor.camera.debug.enable_pd_debug_blob", true,
                                      "requests may ask for the debug data of phase detection"};
constexpr Property<bool> kDynamicAngleLimit{"vendor.camera.debug.enable_ois_dynamic_movie_angle_limit", true,
                                            "exposure decides how far the stabiliser swings in a video"};
constexpr Property<bool> kRangingDistances{"vendor.camera.debug.ranging_distance_enabled", false,
                                           "when set: whether results carry the ranging sensor's distances"};
constexpr Property<int32_t> kFollowerTimeout{"vendor.camera.debug.af_follower_to_lead_routing_timeout_ms", 200,
                                             "how long the lead's autofocus waits for the follower's"};

// Before the first position is converted.
Status DescribeLensToActuator(const CameraBuild& build) {
  ASSIGN_OR_RETURN(const auto actuator, build.device_context.GetController<ActuatorController>(build.camera_id));
  ASSIGN_OR_RETURN(const auto calibration,
                   build.device_context.GetController<CalibrationDataController>(build.camera_id));
  ASSIGN_OR_RETURN(const AutoFocusCalibration focus, calibration->GetAutoFocusCalibration());
  const ActuatorConfiguration configuration = {.camera_id = build.camera_id.GetVorivuCameraHalIdDeprecated(),
                                               .actuator_name = actuator->GetName(),
                                               .calibration = &focus,
                                               .lens = &build.characteristics().lens_infos.front(),
                                               .camera_characteristics = &build.characteristics(),
                                               .aperture_value = build.options.aperture_value,
                                               .is_replacement_module = calibration->IsServiceReplacementModule()};
  ASSIGN_OR_RETURN(const ActuatorInfo info, actuator->GetActuatorInfo(configuration));
  LOG(INFO) << "camera_id = " << configuration.camera_id << ", actuator_name = " << configuration.actuator_name
            << "; actuator_sensitivity: " << info.actuator_sensitivity
            << ", actuator_max_position_logical: " << info.actuator_max_position_logical;
  return OkStatus();
}

AutoFocusInputSpec MakeAfSpec(const CameraBuild& build) {
  const auto& video = build.streams.yuv.video_stream_output_spec;
  AutoFocusInputSpec spec = {
      .sensor_pipeline_delay = build.sensor->pipeline_delay,
      .batch_size = build.batch_size,
      .realtime_scheduling = build.low_rate(),
      .wake_thread = build.scheduling_flags.require_push_to_queue_mode_wake_thread_af_node,
      .enable_aligned_detection_and_segmentation = build.features.face_detection_consumer_connection,
      .enable_af_roi_tracking = build.features.roi_tracking,
      .enable_zir_roi_tracking = build.features.roi_tracking,
      .enable_final_metadata = build.metadata.partial_results_enabled,
      .telemetry_enabled = true,
      .dodud_pdaf_select_enabled = true,  // the sensor node takes these two in the modes that need them
      .vavuzad_pdaf_select_enabled = true,
      .enable_gyro_sample_recording = kLensAnalyzer.Get(),
      .camera_app_1p_enabled = build.options.app_info == AppType::kFirstPartyCamera,
      .isp_input_raw_image_size = build.binned_sensor_size(),
      .eco_input_size = video ? video->size : Size(),
  };
  spec.multicam_enabled = build.multicam_routing != nullptr;
  return spec;
}

// The cameras of a logical camera focus in turns: the lead first, and after the request before.
void RouteTurns(const CameraBuild& build, AutoFocusNode& af) {
  using enum MulticamInputPortGroupId;
  using enum MulticamRole;
  MulticamSubgraphConnections& routing = *build.multicam_routing;
  routing.ConfigureFeedbackGroup(kAfLeadToFollower, {kLeader, kFollower});
  routing.ConfigureFeedbackGroup(kAfFollowerToLead, {kFollower, kLeader, build.batch_size});
  routing.ConfigureFeedbackGroup(kAfLeadToLead, {kLeader, kLeader, build.batch_size});
  routing.SetFollowerTimeout(kAfFollowerToLead, Milliseconds(kFollowerTimeout.Get()));
  const CameraId& camera = build.camera_id;
  routing.Route(kAfLeadToFollower, camera, af.af_input_from_lead_to_follower(), af.af_output_from_lead_to_follower());
  routing.Route(kAfFollowerToLead, camera, af.af_input_from_follower_to_lead(), af.af_output_from_follower_to_lead());
  routing.Route(kAfLeadToLead, camera, af.af_input_from_lead_to_lead(), af.af_output_from_lead_to_lead());
}

StatusOr<AutoFocusNode*> AddAfNode(CameraBuild& build) {
  ASSIGN_OR_RETURN(auto* const node, build.Add(AutoFocusNode::Make(build.Name("af"), build.device_context,
                                                                   MakeAfSpec(build), build.camera_id)));
  node->sensor_mode().Set(build.sensor_mode());
  CameraSignals& s = build.signals;
  Consume({
      {node->request(), s.af_request},
      {node->request_for_mode_updating(), s.af_request},
      {node->throttle_control(), s.throttle_control},
      {node->crop_roi(), s.crop_roi_af},
      {node->actuator_statistics(), s.actuator_statistics},
      {node->sensor_properties(), s.sensor_properties},
      {node->shutter_notification(), s.shutter_notification},
      {node->cdaf_roi_stats_set(), s.cdaf_roi},
      {node->cdaf_window_stats_set(), s.cdaf_window},
      {node->exposure_stats_set(), s.exposure_stats},
      {node->motion_stats(), s.motion_metering_stats},
      {node->ae_frame_data(), s.ae_data},
      {node->ae_exposure_config(), s.exposure_config},
      {node->moon_detection_result(), s.moon_detection_result},
      {node->awb_telemetry(), s.awb_telemetry},
      {node->aligned_detection_and_segmentation_input(), s.aligned_detection_and_segmentation},
      {node->saliency_data(), s.saliency_data},
      {node->af_roi_tracking_data(), s.af_roi_tracking_data},
      {node->zir_roi_tracking_data(), s.zir_roi_tracking_data},
  });
  Produce({
      {s.actuator_position, node->lens_position()},
      {s.cdaf_config, node->cdaf_settings()},
      {s.pdaf_config, node->hw_pdaf_settings_always_valid()},
      {s.sparse_pd_config, node->sparse_pdaf_settings()},
      {s.dodud_pd_config, node->dodud_pdaf_select()},
      {s.vavuzad_pd_config, node->vavuzad_pdaf_select()},
      {s.focus_type, node->focus_type()},
      {s.elp_summary, node->elp_summary()},
      {s.af_shared_info, node->af_shared_info()},
      {s.af_roi_tracking_config, node->roi_tracking_config()},
      {s.af_telemetry, node->telemetry()},
  });
  build.metadata.AddFinal(node->final_metadata());
  return node;
}

StatusOr<ActuatorNode*> AddActuatorNode(CameraBuild& build, AutoFocusNode& af) {
  const ActuatorNodeSpec spec = {.batch_size = build.batch_size,
                                 .sensor_pipeline_delay = build.sensor->pipeline_delay,
                                 .enable_lens_movement_records = kLensAnalyzer.Get(),
                                 .use_realtime_priority = build.low_rate(),
                                 .report_lens_temperature = kCoilTemperature.Get(),
                                 .report_ltc_offset = kLtcOffset.Get()};
  ASSIGN_OR_RETURN(auto* const node,
                   build.Add(ActuatorNode::Make(build.Name("actuator"), build.device_context, spec, build.camera_id)));
  CameraSignals& s = build.signals;
  Consume({
      {node->actuator_request(), s.af_request},
      {node->request_for_power_updating(), s.af_request},
      {node->actuator_statistics_request(), s.af_request},
      {node->sample_report_request(), s.af_request},
      {node->actuator_lens_position_input(), s.actuator_position},
      {node->shutter_notification_for_vsync_updating(), s.shutter_notification},
      {node->actuator_statistics_prev_shutter_notification(), s.shutter_notification},
      {node->sample_report_shutter_notification(), s.shutter_notification},
      {node->actuator_statistics_sensor_properties(), s.sensor_properties},
      {node->sample_report_sensor_properties(), s.sensor_properties},
      {node->actuator_statistics_roi_stats_set(), s.cdaf_roi},
  });
  Connect(node->actuator_bracket_input(), af.lens_bracket_position());
  Connect(node->af_algorithm_metadata_af_data(), af.af_data());
  Produce({{s.actuator_statistics, node->actuator_statistics()}});
  build.metadata.AddFinal(node->metadata());
  return node;
}

Status AddAfMetadataNode(CameraBuild& build, AutoFocusNode& af, ActuatorNode& actuator) {
  const AutoFocusMetadataNode::Spec spec = {.batch_size = build.batch_size,
                                            .sensor_pipeline_delay = build.sensor->pipeline_delay,
                                            .enable_lens_performance_analyzer = kLensAnalyzer.Get(),
                                            .enable_pd_debug_blob = kPdDebugBlob.Get()};
  ASSIGN_OR_RETURN(auto* const node, build.Add(AutoFocusMetadataNode::Make(build.Name("af_meta"), build.device_context,
                                                                           spec, build.camera_id)));
  CameraSignals& s = build.signals;
  Consume({
      {node->request(), s.request},
      {node->dpm_mode(), s.dpm_mode},
      {node->shutter_notification(), s.shutter_notification},
  });
  Connect(node->af_algorithm_early_metadata(), af.af_data());
  Connect(node->lens_movement_early_metadata(), af.af_data());
  Connect(node->af_metering_early_metadata(), af.af_data());
  Connect(node->debug_metadata(), af.debug_metadata());
  Connect(node->debug_ui(), af.debug_metadata());
  Connect(node->synced_generic_af_actuator_dac_samples(), actuator.actuator_dac_samples());
  Produce({{s.af_data, node->response_metadata()}});
  build.metadata.AddEarly(node->response_metadata());
  return OkStatus();
}

// Only the first-party application's videos at a normal rate get more than the small limit.
LimitMode ChooseAngleLimit(const CameraBuild& build) {
  const auto ois = build.device_context.GetController<OisController>(build.camera_id);
  if (!ois.ok() || !(*ois)->RequiresMovieAngleLimit()) return LimitMode::kOff;
  const bool own_video = build.options.is_first_party() && build.streams.yuv.video_stream_output_spec.has_value();
  if (!own_video || build.config.hfr_level != HfrLevel::kNone) return LimitMode::kSmall;
  if (IsFirstPartyVendorExtendedSceneMode(build.options.session_params())) return LimitMode::kMedium;
  return kDynamicAngleLimit.Get() ? LimitMode::kFromExposure : LimitMode::kLarge;
}

}  // namespace

Status AddFocus(CameraBuild& build) {
  if (!build.features.lens_af_capable) return OkStatus();
  RETURN_IF_ERROR(DescribeLensToActuator(build));
  ASSIGN_OR_RETURN(AutoFocusNode* const af, AddAfNode(build));
  if (build.multicam_routing != nullptr) RouteTurns(build, *af);
  ASSIGN_OR_RETURN(ActuatorNode* const actuator, AddActuatorNode(build, *af));
  return AddAfMetadataNode(build, *af, *actuator);
}

bool ExposureLimitsOisAngle(const CameraBuild& build) {
  return build.features.ois && ChooseAngleLimit(build) == LimitMode::kFromExposure;
}

Status AddOis(CameraBuild& build) {
  if (!build.features.ois) return OkStatus();
  const OisNodeSpec spec = {.batch_size = build.batch_size,
                            .rolling_shutter_skew = build.sensor_mode().rolling_shutter_skew,
                            .enable_periodic_sampling = !build.config.simplified_graph,
                            .enable_lens_performance_analyzer = kLensAnalyzer.Get(),
                            .critical_node_priority_enabled = build.low_rate(),
                            .enable_fast_centering_with_eis = build.stages.eis,
                            .movie_angle_limit_mode = ChooseAngleLimit(build),
                            .enable_async_stream_on = !build.streams.yuv.video_stream_output_spec.has_value()};
  ASSIGN_OR_RETURN(auto* const node,
                   build.Add(OisNode::Make(build.Name("ois"), build.device_context, build.camera_id, spec)));
  CameraSignals& s = build.signals;
  Consume({
      {node->request(), s.request},
      {node->request_update_group(), s.request},
      {node->dpm_mode(), s.dpm_mode},
      {node->sensor_properties(), s.sensor_properties},
      {node->shutter(), s.shutter_notification},
      {node->movie_angle_limit(), s.ois_angle_limit},
      {node->synced_generic_ois_samples(), s.ois_samples},
  });
  Produce({{s.ois_samples, node->generic_samples()}});
  build.metadata.AddFinal(node->metadata());
  build.metadata.AddFinal(node->generic_samples());
  return OkStatus();
}

Status AddRanging(CameraBuild& build) {
  const CameraMetadata* const session = build.options.session_params();
  if (session == nullptr || build.camera_id.GetModuleSpec().position != CameraPosition::kRear ||
      !kRangingDistances.Find().value_or(IsSessionSwitchOn(session, tags::kRangingDistanceEnabled)) ||
      !build.device_context.GetController(ControllerId::kTof).ok()) {
    return OkStatus();
  }
  const TofSessionZoneConfig config = {.zone_mode = session->GetFirst<int32_t>(tags::kTofZoneMode).value_or(0),
                                       .value_b_override = session->GetFirst<int32_t>(tags::kTofOption2),
                                       .value_a_override = session->GetFirst<int32_t>(tags::kTofOption3),
                                       .ranging_distance_experimental_usage = true};
  ASSIGN_OR_RETURN(auto* const node,
                   build.Add(TofNode::Make(build.Name("tof_node"), build.camera_id, build.device_context, config)),
                   "Error making TofNode");
  Consume({{node->request(), build.signals.request}});
  build.metadata.AddFinal(node->response_metadata());
  return OkStatus();
}

}  // namespace rezaz
