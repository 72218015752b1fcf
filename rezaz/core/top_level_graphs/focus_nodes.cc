// The lens: the loop that focuses it and what that measures by, its stabiliser and aperture, and the ranging sensor.
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/controllers/calibration_data_controller.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/controllers/actuator/actuator_controller.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/actuator/actuator_node.h"
#include "rezaz/core/af/auto_focus_node.h"
#include "rezaz/core/af_meta/auto_focus_meta_node.h"
#include "rezaz/core/amberlyn/amberlyn_node.h"
#include "rezaz/core/multicam/routing/multicam_subgraph_connections.h"
#include "rezaz/core/ois/ois_node.h"
#include "rezaz/core/phase_detection/phase_detection_node.h"
#include "rezaz/core/software_focus_value/software_focus_value_node.h"
#include "rezaz/core/subgraphs/camera_traits.h"
#include "rezaz/core/tof/tof_node.h"
#include "rezaz/core/top_level_graphs/camera_build.h"
#include "rezaz/fabric/node/node_instance_sequencer.h"
#include "rezaz/utils/camera_mode/session_parameters.h"
#include "rezaz/utils/profiling/analyzer_properties.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;
using LimitMode = OisNodeSpec::MovieAngleLimitMode;

// Builds the lens's part of a camera's graph. AddFocus makes autofocus, actuator, phase detection
// and focus metadata in that order, because each later node is connected to ports of earlier ones.
// Autofocus and phase detection form a loop, settings going one way and statistics the other.
// PlanPhaseDetection decides which kind of phase detection runs; autofocus and the phase detection
// node both ask it, so they agree. Software focus value, stabiliser, aperture and ranging have
// their own Add functions, which do nothing where the camera or session lacks the feature.
constexpr Property<bool> kCoilTemperature{"vendor.camera.debug.enable_vcm_temperature", false,
                                          "results carry the temperature of the lens's coil"};
constexpr Property<bool> kLtcOffset{"vendor.camera.debug.enable_ltc_vcm_offset_metadata", false,
                                    "results carry the lens's temperature compensation"};
constexpr Property<bool> kPdDebugBlob{"persist.vendor.camera.debug.enable_pd_debug_blob", true,
                                      "requests may ask for the debug data of phase detection"};
constexpr Property<bool> kSoftwarePd{"vendor.camera.debug.force_software_pd_on", true,
                                     "phase detection also looks at the images of the two views"};
constexpr Property<bool> kSoftwarePdAtHighSpeed{
    "vendor.camera.debug.force_hfr_software_pd_on", false,
    "phase detection also looks at the images of the two views while frames come in batches"};
constexpr Property<bool> kSparsePd{"vendor.camera.debug.pdaf_sparse_consumer_enabled", true,
                                   "focus uses sensors that measure the phase themselves"};
constexpr Property<bool> kHardwarePdRaw{"persist.vendor.camera.debug.enable_hwpd_raw", false,
                                        "the statistics' phase detection gets the images too"};
constexpr Property<bool> kPdInSteps{
    "vendor.camera.enable_pd_node_zarez_pipeline", false,
    "phase detection runs in steps, which none of its engines can: it has no results then"};
// A floor, not a setting: GetPdCapability uses it only to raise what the camera and frame rate
// give.
constexpr Property<int32_t> kPdCapability{"vendor.camera.debug.pdaf_thessa_capability", 1,
                                          "the least that the results of phase detection are used for"};
constexpr Property<bool> kDynamicAngleLimit{"vendor.camera.debug.enable_ois_dynamic_movie_angle_limit", true,
                                            "exposure decides how far the stabiliser swings in a video"};
// Read with Find, so that unset differs from false. Unset leaves the choice to the session's tag;
// a set value decides alone, either way.
constexpr Property<bool> kRangingDistances{"vendor.camera.debug.ranging_distance_enabled", false,
                                           "when set: whether results carry the ranging sensor's distances"};
// In milliseconds.
constexpr Property<int32_t> kFollowerTimeout{"vendor.camera.debug.af_follower_to_lead_routing_timeout_ms", 200,
                                             "how long the lead's autofocus waits for the follower's"};

// Before the first position is converted.
Status DescribeLensToActuator(CameraBuild& build) {
  // An error in any of these steps fails AddFocus: a lens that can focus must have an actuator
  // controller and a readable calibration.
  ASSIGN_OR_RETURN(const auto actuator, build.device_context.GetController<ActuatorController>(build.camera_id));
  ASSIGN_OR_RETURN(const auto calibration,
                   build.device_context.GetController<CalibrationDataController>(build.camera_id));
  ASSIGN_OR_RETURN(const AutoFocusCalibration focus, calibration->GetAutoFocusCalibration());
  // The configuration holds the address of the local calibration, so it may be used only until
  // this function returns. The camera must list at least one lens, since front() has no meaning
  // for an empty list.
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
  // A camera without autofocus keeps the scale it had, because AddFocus returns before this
  // function is called.
  build.lens_position_scale = info.actuator_max_position_logical;
  return OkStatus();
}

// Sparse phase detection is left out on purpose: it has a flag and statistics of its own.
bool HasTwoViews(PhaseDetectionInputType type) {
  return type == PhaseDetectionInputType::kDual || type == PhaseDetectionInputType::kQuad;
}

// Asked both for the autofocus spec and by AddSoftwareFocusValue, so autofocus expects these
// values exactly when the node that measures them is made.
bool MeasuresSoftwareFocusValue(const CameraBuild& build) {
  return build.config.software_focus_value_node_enabled && build.features.lens_af_capable &&
         build.device_context.GetController(ControllerId::kSoftwareFocusValue).ok();
}

// The cameras of a logical camera focus in turns, the lead first: the graph's sequencer holds a node back until its
// turn, or else tokens are routed between them. The sequencer cannot count in batches.
bool HasSequencer(const CameraBuild& build) {
  // With a batch size of 4 this is false even if both switches are on, and a logical camera then
  // routes tokens instead.
  return build.graph.AreNodeInstanceSequencersEnabled() && build.config.af_node_instance_sequencer_enabled &&
         build.batch_size == 1;
}
// Cannot be true together with HasSequencer. Both may be false: a camera without multicam routing
// and without a sequencer takes no turns at all.
bool RoutesTurns(const CameraBuild& build) { return build.multicam_routing != nullptr && !HasSequencer(build); }

AutoFocusInputSpec MakeAfSpec(const CameraBuild& build) {
  // AddPhaseDetection computes the plan again from the same build, so nothing that the plan
  // depends on may change between the two calls, or the nodes would disagree about their ports.
  const PhaseDetectionPlan phase = PlanPhaseDetection(build);
  const auto& video = build.streams.yuv.video_stream_output_spec;
  // Hardware and sparse phase detection exclude each other, as the plan holds a single input type.
  // Software phase detection comes only on top of the two-view types, because the plan sets
  // in_software in that branch alone.
  AutoFocusInputSpec spec = {
      .sensor_pipeline_delay = build.sensor->pipeline_delay,
      .batch_size = build.batch_size,
      .realtime_scheduling = build.low_rate(),
      .wake_thread = build.scheduling_flags.require_push_to_queue_mode_wake_thread_af_node,
      .enable_hw_pdaf = HasTwoViews(phase.input_type),
      .enable_sw_pdaf = phase.in_software,
      .enable_sparse_pdaf = phase.input_type == PhaseDetectionInputType::kSparse,
      .enable_aligned_detection_and_segmentation = build.features.face_detection_consumer_connection,
      .enable_saliency = build.features.saliency,
      .enable_swfv = MeasuresSoftwareFocusValue(build),
      .enable_af_roi_tracking = build.features.roi_tracking,
      .enable_zir_roi_tracking = build.features.roi_tracking,
      .enable_final_metadata = build.metadata.partial_results_enabled,
      .telemetry_enabled = true,
      .dodud_pdaf_select_enabled = true,  // the sensor node takes these two in the modes that need them
      .vavuzad_pdaf_select_enabled = true,
      .enable_gyro_sample_recording = kEnableLensPerformanceAnalyzer.Get(),
      .camera_app_1p_enabled = build.options.app_info == AppType::kFirstPartyCamera,
      .isp_input_raw_image_size = build.binned_sensor_size(),
      .eco_input_size = video ? video->size : Size(),
  };
  // The same condition guards the call of RouteTurns in AddFocus. If the two differed, the node
  // would count on tokens that nobody routes, or the reverse.
  spec.multicam_enabled = RoutesTurns(build);
  return spec;
}

void RouteTurns(const CameraBuild& build, AutoFocusNode& af) {
  using enum MulticamInputPortGroupId;
  using enum MulticamRole;
  // The caller must have asked RoutesTurns first, which is what rules out a null pointer here.
  MulticamSubgraphConnections& routing = *build.multicam_routing;
  // The first two groups make a loop, lead to follower and back, and the third carries the lead's
  // state to itself. The two that end at the lead are given the batch size as well.
  routing.ConfigureFeedbackGroup(kAfLeadToFollower, {kLeader, kFollower});
  routing.ConfigureFeedbackGroup(kAfFollowerToLead, {kFollower, kLeader, build.batch_size});
  routing.ConfigureFeedbackGroup(kAfLeadToLead, {kLeader, kLeader, build.batch_size});
  // Only the way back to the lead has a timeout, 200 ms by default, so that a follower without
  // results cannot hold up the lead for longer.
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
  // Several of these signals get their producer only later: s.actuator_statistics comes from
  // AddActuatorNode and s.swfv_data from AddSoftwareFocusValue. The signals are deferred ports, so
  // consuming them before that is in order.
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
      {node->swfv_data(), s.swfv_data},
      {node->af_roi_tracking_data(), s.af_roi_tracking_data},
      {node->zir_roi_tracking_data(), s.zir_roi_tracking_data},
  });
  // s.pdaf_config takes the always valid variant of the hardware settings, while the phase
  // detection node is connected to hw_pdaf_settings(), which is a separate output.
  Produce({
      {s.actuator_position, node->lens_position()},
      {s.cdaf_config, node->cdaf_settings()},
      {s.pdaf_config, node->hw_pdaf_settings_always_valid()},
      {s.sparse_pd_config, node->sparse_pdaf_settings()},
      {s.dodud_pd_config, node->dodud_pdaf_select()},
      {s.vavuzad_pd_config, node->vavuzad_pdaf_select()},
      {s.swfv_config, node->swfv_config()},
      {s.focus_type, node->focus_type()},
      {s.aux_camera_signal, node->aux_camera_signal()},
      {s.elp_summary, node->elp_summary()},
      {s.af_shared_info, node->af_shared_info()},
      {s.af_roi_tracking_config, node->roi_tracking_config()},
      {s.af_saliency_config, node->saliency_config()},
      {s.af_telemetry, node->telemetry()},
  });
  build.metadata.AddFinal(node->final_metadata());
  return node;
}

StatusOr<ActuatorNode*> AddActuatorNode(CameraBuild& build, AutoFocusNode& af) {
  const ActuatorNodeSpec spec = {.batch_size = build.batch_size,
                                 .sensor_pipeline_delay = build.sensor->pipeline_delay,
                                 .enable_lens_movement_records = kEnableLensPerformanceAnalyzer.Get(),
                                 .use_realtime_priority = build.low_rate(),
                                 .report_lens_temperature = kCoilTemperature.Get(),
                                 .report_ltc_offset = kLtcOffset.Get()};
  ASSIGN_OR_RETURN(auto* const node,
                   build.Add(ActuatorNode::Make(build.Name("actuator"), build.device_context, spec, build.camera_id)));
  CameraSignals& s = build.signals;
  // The node does several jobs, such as moving the lens, gathering statistics and reporting
  // samples, and each has inputs of its own. That is why the request and the shutter notification
  // appear four times each.
  Consume({
      {node->actuator_request(), s.af_request},
      {node->request_for_power_updating(), s.af_request},
      {node->actuator_statistics_request(), s.af_request},
      {node->sample_report_request(), s.af_request},
      {node->actuator_lens_position_input(), s.actuator_position},
      {node->actuator_previous_shutter_notification(), s.shutter_notification},
      {node->shutter_notification_for_vsync_updating(), s.shutter_notification},
      {node->actuator_statistics_prev_shutter_notification(), s.shutter_notification},
      {node->sample_report_shutter_notification(), s.shutter_notification},
      {node->actuator_statistics_sensor_properties(), s.sensor_properties},
      {node->sample_report_sensor_properties(), s.sensor_properties},
      {node->actuator_statistics_roi_stats_set(), s.cdaf_roi},
  });
  // Bracket positions come straight from the autofocus node, which must exist by now. The ordinary
  // position takes the way through s.actuator_position, which AddAfNode produces.
  Connect(node->actuator_bracket_input(), af.lens_bracket_position());
  Connect(node->af_algorithm_metadata_af_data(), af.af_data());
  Produce({{s.actuator_statistics, node->actuator_statistics()},
           {s.actuator_target_position, node->actuator_target_position()}});
  // These results are final ones; the early ones about focus come from AddAfMetadataNode.
  build.metadata.AddFinal(node->metadata());
  return node;
}

uint32_t ChoosePdCapability(const CameraBuild& build, bool sparse, const PhaseDetectionController& controller) {
  const int32_t revision = GetFeatureRevision(build.device_context);
  // The top of the range counts, so a range of 15 to 60 is treated as 60.
  const float fps = build.fps_range.max;
  // The order of the tests matters. A rear camera of revision 11 gets 3 at 30 fps, 6 at 60 fps and
  // the controller's answer at 120 fps. Because this test comes before the one for sparse sensors,
  // such a sensor in a rear camera of revision 8 also gets 3 at 30 fps, and 1 only above that.
  if (IsRear(build.camera_id) && revision >= 8 && fps <= 30) return 3;
  if (sparse) return 1;
  if (IsRear(build.camera_id) && revision >= 11 && fps <= 60) return 6;
  // Reached by every camera that is not at the rear unless its sensor is sparse, and by rear ones
  // that are too old or too fast for the tests above.
  return controller.GetThessaCapability(build.camera_id.GetModuleSpec().position, fps);
}

uint32_t GetPdCapability(const CameraBuild& build, const PhaseDetectionPlan& plan,
                         const PhaseDetectionController& controller) {
  const uint32_t capability =
      ChoosePdCapability(build, plan.input_type == PhaseDetectionInputType::kSparse, controller);
  // The lower bound of 1 comes before the cast, since -1 as an unsigned number would be 4294967295
  // and exceed any real capability.
  const auto wanted = static_cast<uint32_t>(std::max(kPdCapability.Get(), 1));
  // The property can only raise the value. If the camera gives 3, a property of 2 leaves 3, and a
  // property of 6 yields 6 with the warning.
  if (wanted <= capability) return capability;
  LOG(WARNING) << "Start pd with Thessa experiment capability: " << wanted;
  return wanted;
}

// Null without phase detection.
StatusOr<PhaseDetectionNode*> AddPhaseDetection(CameraBuild& build, AutoFocusNode& af) {
  const PhaseDetectionPlan plan = PlanPhaseDetection(build);
  // Null with an OK status is a regular outcome; AddAfMetadataNode then leaves out the phase
  // detection inputs.
  if (plan.input_type == PhaseDetectionInputType::kInvalid) return nullptr;
  ASSIGN_OR_RETURN(const auto controller, build.device_context.GetController<PhaseDetectionController>());
  const bool with_faces = build.features.face_detection_consumer_connection;
  // Empty for a sparse plan: injection needs output.pd, and the plan turns to sparse only without
  // it. So the injected format can replace the raw format of two-view images alone.
  const std::optional<HalPixelFormat> injected_format = GetInjectedPdFormat(build);
  // If no images reach the node, its dump options are emptied, so that it does not plan to dump
  // what never arrives. A sparse plan always has images, as it demands a readable format.
  const bool has_images = plan.sends_views || plan.input_type == PhaseDetectionInputType::kSparse;
  const PhaseDetectionNodeSpec spec = {.camera_id = build.camera_id,
                                       .input_type = plan.input_type,
                                       .sensor_mode = build.sensor_mode(),
                                       .sensor = *build.sensor->static_properties,
                                       .raw_format = injected_format.value_or(plan.raw_format),
                                       .batch_size = build.batch_size,
                                       .sensor_pipeline_delay = build.sensor->pipeline_delay,
                                       .thessa_capability = GetPdCapability(build, plan, *controller),
                                       .dump_options = has_images ? build.config.cam_data_dump : DumpOptions(),
                                       .enable_software_pd = plan.in_software,
                                       .use_face_detection = with_faces,
                                       .use_aligned_detection_and_segmentation = with_faces,
                                       .use_hardware_raw_input = plan.in_software && kHardwarePdRaw.Get(),
                                       .enable_zarez_pipeline = kPdInSteps.Get(),
                                       .force_hfr_software_pd_on = kSoftwarePdAtHighSpeed.Get()};
  ASSIGN_OR_RETURN(auto* const node, build.Add(PhaseDetectionNode::Make(build.Name("pd"), build.device_context, spec)));
  CameraSignals& s = build.signals;
  // With injection on, the images come from the debug GUI's node instead of the sensor. This must
  // go with the injected raw_format in the spec above, since the two describe the same buffers.
  DeferredPort& views = injected_format ? s.injected_pd_raw : s.raw_dual_pd_dma;
  // All three engines are listed whatever the plan says; input_type and the flags of the spec tell
  // the node which of them run. The hardware engine's raw input and the software engine's
  // horizontal one share the same views, and the dump reads the images of the kind that was
  // planned.
  Consume({
      {node->phase_detection_dpm_mode(), s.dpm_mode},
      {node->hardware_pd_request(), s.request},
      {node->hardware_pd_ae_data(), s.ae_data},
      {node->hardware_pd_exposure_config(), s.exposure_config},
      {node->hardware_pd_shutter(), s.shutter_notification},
      {node->hardware_pd_stats(), s.pdaf_full_frame},
      {node->hardware_pd_raw_buf(), views},
      {node->software_pd_request(), s.request},
      {node->software_pd_ae_data(), s.ae_data},
      {node->software_pd_exposure_config(), s.exposure_config},
      {node->software_pd_shutter(), s.shutter_notification},
      {node->software_pd_stats(), s.pdaf_full_frame},
      {node->software_pd_af_request(), s.af_request},
      {node->software_pd_horizontal_raw_buf(), views},
      {node->software_pd_vertical_raw_buf(), s.raw_vertical_pd_dma},
      {node->software_pd_face_detect_data(), s.face_detect_data},
      {node->sparse_pd_request(), s.request},
      {node->sparse_pd_ae_data(), s.ae_data},
      {node->sparse_pd_ae_exposure_config(), s.exposure_config},
      {node->sparse_pd_shutter(), s.shutter_notification},
      {node->sparse_pd_raw_buffer(), s.raw_sparse_pd_dma},
      {node->pd_dump_raw_buffer(), plan.input_type == PhaseDetectionInputType::kSparse ? s.raw_sparse_pd_dma : views},
      {node->pd_dump_raw_shutter(), s.shutter_notification},
      {node->pd_dump_raw_ae_data(), s.ae_data},
  });
  // This is the first half of the loop: autofocus tells each engine where and how to measure. The
  // software engine also gets focus data and aligned faces from there.
  Connect(node->hardware_pd_config(), af.hw_pdaf_settings());
  Connect(node->software_pd_config(), af.sw_pdaf_settings());
  Connect(node->software_pd_af_data(), af.af_data());
  Connect(node->software_pd_af_aligned_detection_and_segmentation(), af.aligned_detection_and_segmentation());
  Connect(node->sparse_pd_config(), af.sparse_pdaf_settings());
  // The raw dump follows the software engine's settings, also when another engine is the one
  // planned.
  Connect(node->pd_dump_raw_swpd_config(), af.sw_pdaf_settings());

  // The loop closes here: each engine's statistics return to the autofocus node that made its
  // settings. The enable flags from MakeAfSpec tell that node which of the three to expect.
  Connect(af.hw_pdaf_stats(), node->hardware_pd_data());
  Connect(af.sw_pdaf_stats(), node->software_pd_data());
  Connect(af.sparse_pdaf_stats(), node->sparse_pd_data());
  // The node watches its own results: each readiness input is fed by the matching data output of
  // the same node.
  Connect(node->dpm_hardware_fullframe_pd_readiness(), node->hardware_pd_data());
  Connect(node->dpm_software_fullframe_pd_readiness(), node->software_pd_data());
  Connect(node->dpm_sparse_pd_readiness(), node->sparse_pd_data());
  // Has to be registered before AddDataDump collects the dumps.
  build.dumps.Add(DumpInput::kPd, node->phase_detection_node_pd_raw_dump_data());
  return node;
}

// `pd` may be null.
Status AddAfMetadataNode(CameraBuild& build, AutoFocusNode& af, ActuatorNode& actuator, PhaseDetectionNode* pd) {
  // The node's own ports are asked, not the plan, so these flags follow what the phase detection
  // node really offers.
  const AutoFocusMetadataNode::Spec spec = {.batch_size = build.batch_size,
                                            .sensor_pipeline_delay = build.sensor->pipeline_delay,
                                            .enable_lens_performance_analyzer = kEnableLensPerformanceAnalyzer.Get(),
                                            .enable_pd_debug_blob = kPdDebugBlob.Get(),
                                            .enable_hw_pdaf = pd != nullptr && pd->hardware_pd_data().enabled(),
                                            .enable_sw_pdaf = pd != nullptr && pd->software_pd_data().enabled()};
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
  // Only hardware and software results are reported. With a sparse plan `pd` is not null, yet its
  // sparse data have no input here.
  if (pd != nullptr) {
    Connect(node->hw_pdaf(), pd->hardware_pd_data());
    Connect(node->sw_pdaf(), pd->software_pd_data());
  }
  // s.af_data is this node's metadata, not the port of the same name on the autofocus node. It is
  // what AddEaf reads, and it also goes out with the early results below.
  Produce({{s.af_data, node->response_metadata()}});
  build.metadata.AddEarly(node->response_metadata());
  return OkStatus();
}

// Only the first-party application's videos at a normal rate get more than the small limit.
LimitMode ChooseAngleLimit(const CameraBuild& build) {
  const auto ois = build.device_context.GetController<OisController>(build.camera_id);
  // The order keeps the dereference behind the test for a controller. A stabiliser that needs no
  // limit ends here as well.
  if (!ois.ok() || !(*ois)->RequiresMovieAngleLimit()) return LimitMode::kOff;
  if (!IsFirstPartyVideoConfiguration(build.options.session_params(), build.graph_configuration.streams()) ||
      build.config.hfr_level != HfrLevel::kNone) {
    return LimitMode::kSmall;
  }
  // Stands before the property, so an extended scene mode keeps the medium limit even if exposure
  // may decide.
  if (IsFirstPartyVendorExtendedSceneMode(build.options.session_params())) return LimitMode::kMedium;
  // For an ordinary first-party video at normal rate the default property gives kFromExposure;
  // switched off, it gives kLarge.
  return kDynamicAngleLimit.Get() ? LimitMode::kFromExposure : LimitMode::kLarge;
}

}  // namespace

// An error in any step is returned at once, with the earlier nodes already in the graph, so the
// caller has to give up the build.
Status AddFocus(CameraBuild& build) {
  if (!build.features.lens_af_capable) return OkStatus();
  RETURN_IF_ERROR(DescribeLensToActuator(build));
  ASSIGN_OR_RETURN(AutoFocusNode* const af, AddAfNode(build));
  // At most one of the two ways of taking turns is set up, since RoutesTurns is false wherever
  // HasSequencer is true.
  if (RoutesTurns(build)) RouteTurns(build, *af);
  if (HasSequencer(build)) build.graph.AddNodeInstanceSequencer(af, AutoFocusNode::kAlgorithmGroup, {});
  // Both this node and the next take ports of the autofocus node, hence its place before them.
  ASSIGN_OR_RETURN(ActuatorNode* const actuator, AddActuatorNode(build, *af));
  ASSIGN_OR_RETURN(PhaseDetectionNode* const pd, AddPhaseDetection(build, *af));
  return AddAfMetadataNode(build, *af, *actuator, pd);
}

PhaseDetectionPlan PlanPhaseDetection(const CameraBuild& build) {
  const rezaz_api::SensorOutput& output = build.sensor_mode().output;
  const auto& raw = build.streams.raw;
  // Returned untouched, the plan means that there is no phase detection, which AddPhaseDetection
  // recognises by the type kInvalid.
  PhaseDetectionPlan plan;
  // The controller is fetched only to learn whether there is one; its absence leads to a camera
  // without phase detection, not to an error.
  if (!build.features.lens_af_capable || !build.config.pd_node_enabled || !output.HasPd() ||
      !build.sensor->static_properties->pd_pipeline_kind ||
      !build.device_context.GetController(ControllerId::kPhaseDetection).ok()) {
    return plan;
  }
  // One write DMA stores the picture and these images, all alike.
  if (!raw.raw_streams.empty()) plan.raw_format = raw.raw_streams.front().format;
  // The stream of phase images has the last word: with a first RAW stream in RAW16 and a phase
  // stream in RAW10, the plan says RAW10. Without either, the plan's initial format stays. The id
  // must name a stream of the configuration, as the result of FindStream is dereferenced.
  if (raw.pd_raw_stream_id) plan.raw_format = build.graph_configuration.FindStream(*raw.pd_raw_stream_id)->format;
  const bool is_packed = plan.raw_format == HalPixelFormat::RAW10;
  // In a secure session the images count as unreadable whatever their format, and so does any
  // format other than RAW10 and RAW16. This stops only what reads images, not the hardware's
  // statistics.
  const bool is_readable = !build.config.secure && (is_packed || plan.raw_format == HalPixelFormat::RAW16);
  if (output.pd) {
    const bool has_vertical_views = output.vertical_pd && !GetInjectedPdFormat(build);  // only the others are injected
    // With injection on, a sensor that also has vertical views is planned as kDual. The type is
    // set even if the images cannot be read: a secure session gets kDual or kQuad with in_software
    // false and relies on the hardware engine.
    plan.input_type = has_vertical_views ? PhaseDetectionInputType::kQuad : PhaseDetectionInputType::kDual;
    // A batch size of 4 rules out reading the views unless the high speed property is set.
    const bool can_read_views = is_readable && (build.batch_size == 1 || kSoftwarePdAtHighSpeed.Get());
    plan.in_software = can_read_views && kSoftwarePd.Get();
    // A dump of the raw phase images is reason enough to send the views with software phase
    // detection off, but it cannot lift the limits in can_read_views.
    plan.sends_views = plan.in_software || (can_read_views && build.config.cam_data_dump.pd_raw);
  } else if (output.sparse_pd && is_readable && is_packed && build.batch_size == 1 && kSparsePd.Get()) {
    // Sparse images must be packed, so RAW16 will not do, and the high speed property does not
    // help: any batch size above 1 leaves the camera without phase detection here.
    plan.input_type = PhaseDetectionInputType::kSparse;
  }
  return plan;
}

Status AddSoftwareFocusValue(CameraBuild& build) {
  if (!MeasuresSoftwareFocusValue(build)) return OkStatus();
  // The pyramid is marked as unavailable if the tnr stage is not there, although the signal is
  // listed below in either case.
  const SoftwareFocusValueNodeSpec spec = {.gaussian_pyramid_unavailable = !build.stages.tnr,
                                           .pipeline_delay = build.sensor->pipeline_delay,
                                           .batch_size = build.batch_size};
  ASSIGN_OR_RETURN(auto* const node,
                   build.Add(SoftwareFocusValueNode::Make(build.Name("software_focus_value"), build.device_context,
                                                          spec, build.camera_id)));
  CameraSignals& s = build.signals;
  Consume({
      {node->request(), s.request},
      {node->dpm_mode(), s.dpm_mode},
      {node->swfv_config(), s.swfv_config},
      {node->gaussian_pyramid_set(), s.gaussian_pyramid_set},
      {node->current_actuator_position(), s.actuator_target_position},
      {node->software_focus_value_shutter(), s.shutter_notification},
  });
  // The node's ready output returns to its own input for the last frame, which ties a frame to the
  // one before it.
  Connect(node->last_frame_swfv_ready(), node->swfv_ready());
  // This closes a loop with autofocus, which sends s.swfv_config and reads these values.
  Produce({{s.swfv_data, node->swfv_data()}});
  return OkStatus();
}

// Uses the same choice as the spec in AddOis, so whoever supplies s.ois_angle_limit can learn
// whether the node will follow it.
bool ExposureLimitsOisAngle(const CameraBuild& build) {
  return build.features.ois && ChooseAngleLimit(build) == LimitMode::kFromExposure;
}

Status AddOis(CameraBuild& build) {
  if (!build.features.ois) return OkStatus();
  // Starting the stream asynchronously is kept to sessions without a video stream, and a
  // simplified graph does without periodic samples.
  const OisNodeSpec spec = {.batch_size = build.batch_size,
                            .rolling_shutter_skew = build.sensor_mode().rolling_shutter_skew,
                            .enable_periodic_sampling = !build.config.simplified_graph,
                            .enable_lens_performance_analyzer = kEnableLensPerformanceAnalyzer.Get(),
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
  // The samples take three ways: to other nodes by this signal, back into this node through
  // synced_generic_ois_samples() above, and into the final results below.
  Produce({{s.ois_samples, node->generic_samples()}});
  build.metadata.AddFinal(node->metadata());
  build.metadata.AddFinal(node->generic_samples());
  return OkStatus();
}

// The presence of a controller for this very camera is the whole test; any error in getting it
// counts as a fixed aperture.
bool HasVariableAperture(const CameraBuild& build) {
  return build.device_context.GetController(ControllerId::kAmberlyn, build.camera_id).ok();
}

Status AddAperture(CameraBuild& build) {
  if (!HasVariableAperture(build)) return OkStatus();
  const AmberlynNodeSpec spec = {.batch_size = build.batch_size,
                                 .report_settlement_time = build.options.amberlyn_report_settlement_time};
  ASSIGN_OR_RETURN(auto* const node,
                   build.Add(AmberlynNode::Make(build.Name("amberlyn"), build.device_context, build.camera_id, spec)),
                   "Error making AmberlynNode");
  CameraSignals& s = build.signals;
  // Moving the aperture, its metadata and the vsync each have their own inputs, so the shutter
  // notification is named three times and the request twice.
  Consume({
      {node->request(), s.request},
      {node->exposure_config(), s.exposure_config},
      {node->dpm_mode(), s.dpm_mode},
      {node->sensor_properties(), s.sensor_properties},
      {node->previous_shutter_notification(), s.shutter_notification},
      {node->request_metadata(), s.request},
      {node->sensor_properties_metadata(), s.sensor_properties},
      {node->shutter_notification_metadata(), s.shutter_notification},
      {node->shutter_notification_vsync(), s.shutter_notification},
  });
  // The fence goes from the node back into the same node; the settling time reaches others by the
  // signal below.
  Connect(node->amberlyn_settling_fence_input(), node->amberlyn_settling_fence_output());
  Produce({{s.aperture_settling_duration, node->settling_duration()}});
  build.metadata.AddFinal(node->aperture_metadata());
  return OkStatus();
}

Status AddRanging(CameraBuild& build) {
  const CameraMetadata* const session = build.options.session_params();
  // The test for null must stay first. value_or evaluates its argument even if the property is
  // set, so IsSessionSwitchOn is called in either case. A property set to false keeps the node out
  // though the session's tag is on; if it is unset, the tag decides.
  if (session == nullptr || build.camera_id.GetModuleSpec().position != CameraPosition::kRear ||
      !kRangingDistances.Find().value_or(IsSessionSwitchOn(session, tags::kRangingDistanceEnabled)) ||
      !build.device_context.GetController(ControllerId::kTof).ok()) {
    return OkStatus();
  }
  // An absent zone mode becomes 0, whereas the two overrides stay empty if the session does not
  // give them, so the node can tell "not set" from a value of 0.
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
