/*
 * Adds the white-balance, exposure and request nodes of one camera to its graph and wires them
 * through the signals in the build context. Each node takes its inputs from those signals with
 * Consume and offers its outputs there with Produce, so a signal may be consumed before the node
 * that produces it is added. AddThreeASubgraph adds white balance and exposure first, because it
 * needs both to join them directly and, on a logical camera, to route their turns; the request
 * node that feeds them comes last. Where there is an exposure decider, it publishes in place of
 * the exposure node. The first node that cannot be added ends the build with its error.
 */
#include "rezaz/core/subgraphs/three_a_subgraph.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/core/ae/auto_exposure_decider_node.h"
#include "rezaz/core/ae/auto_exposure_node.h"
#include "rezaz/core/awb/auto_white_balance_node.h"
#include "rezaz/core/multicam/routing/multicam_subgraph_connections.h"
#include "rezaz/core/three_a/three_a_request_node.h"
#include "rezaz/fabric/graph/graph_configuration.h"
#include "rezaz/utils/experiment_flag.h"

namespace rezaz {
namespace {

constexpr Property<bool> kLdafInputAtAe{"vendor.camera.debug.enable_ldaf_input_at_ae", true,
                                        "exposure reads the ranging sensor"};
constexpr Property<bool> kAeLockOnSecondFrame{
    "vendor.camera.debug.ae_lock_stream_on_second_frame_enabled", true,
    "tells exposure that a camera has just joined; this program's algorithm makes no use of it"};
constexpr Property<int32_t> kMlAeSlack{"vendor.camera.debug.zova_ae_to_ae_slack_offset", 1,
                                       "batches by which the learned exposure may lag"};
constexpr Property<int32_t> kAwbFollowerTimeout{"vendor.camera.debug.awb_follower_to_lead_routing_timeout_ms", 100,
                                                "how long the lead's white balance waits for the follower's"};

// Maps the experiment flag to a core: 1 gives the medium core, 2 leaves the choice open, and an
// unset flag or another number gives the big core. So "2" yields kAuto, while "7" yields kBigCore
// without a message.
CpuAffinity GetAeAffinity() {
  int32_t choice = 0;
  if (const auto text = ExperimentFlag::GetRawValue("ae_affinity_flag"); text && !SimpleAtoi(*text, &choice)) {
    LOG(DEBUG) << "The value of Experiment Flag 'ae_affinity_flag' is not valid!";
    // Resets the number so that the result does not depend on what a failed parse left in it; text
    // that is no number thus ends at the big core.
    choice = 0;
  }
  if (choice == 1) return CpuAffinity::kMediumCore;
  return choice == 2 ? CpuAffinity::kAuto : CpuAffinity::kBigCore;
}

// Shared by the specs of all three nodes. The request node aligns the segmentation that the other
// two consume, so they have to agree on whether it is there.
bool UsesSegmentation(const ThreeASubgraphOptions& options) { return options.segmentation && !options.reduced_3a; }

Status AddRequestNode(SubgraphBuildContext& context, const ThreeASubgraphOptions& options) {
  // The spec says which optional inputs the node is to use, and the wiring below is the same
  // whatever it says. Reduced 3A turns off the crop and the segmentation but leaves face detection
  // as the options have it.
  const ThreeARequestNode::InputSpec spec = {
      .enable_crop_roi = options.eis_crop && !options.reduced_3a,
      .sensor_pipeline_delay = context.sensor->pipeline_delay,
      .batch_size = context.batch_size,
      .fixed_frame_rate = context.config.simplified_graph,
      .enable_face_detection_alignment = options.face_detection,
      .enable_segmentation_mask_alignment = UsesSegmentation(options),
      .realtime_priority = context.scheduling_flags.require_critical_nodes_realtime_priority,
      .stream_flag_check = options.has_rawish_video,
  };
  ASSIGN_OR_RETURN(auto* const node,
                   context.Add(ThreeARequestNode::Make(context.Name("three_a_request"), context.device_context, spec,
                                                       context.graph_configuration, context.camera_id)));
  const rezaz_api::SensorModeInfo& mode = context.sensor_mode();
  // The node takes its limit for 3A from the top of the mode's frame rate range as well: a mode of
  // 15 to 60 frames per second sets both rates to 60.
  node->sensor_mode().Set({.width = mode.active_array_size.width,
                           .height = mode.active_array_size.height,
                           .max_frame_rate = mode.frame_rate_range.max,
                           .max_3a_rate = mode.frame_rate_range.max});
  CameraSignals& s = context.signals;
  // The camera's request goes to two ports of this node, one of them for detection and
  // segmentation. The crop input is fed by the stabilisation result.
  Consume({
      {node->request(), s.request},
      {node->detection_and_segmentation_request_input(), s.request},
      {node->power_mode(), s.dpm_mode},
      {node->sensor_properties(), s.sensor_properties},
      {node->shutter_notification(), s.shutter_notification},
      {node->crop_roi_input(), s.stabilisation_result},
      {node->face_detection(), s.face_detect_data},
      {node->segmentation_mask(), s.segmentation_mask},
  });
  // Splits the camera's request up: the exposure and white-balance nodes read their requests from
  // here and not from the camera's own request signal. The throttle control goes to both of them,
  // the crop region to white balance.
  Produce({
      {s.ae_request, node->ae_request()},
      {s.af_request, node->af_request()},
      {s.awb_request, node->awb_request()},
      {s.asd_request, node->asd_request()},
      {s.flicker_processing_request, node->flicker_processing_request()},
      {s.throttle_control, node->throttle_control()},
      {s.crop_roi, node->crop_roi()},
      {s.crop_roi_af, node->crop_roi_af()},
      {s.crop_roi_tracked, node->crop_roi_tracked()},
      {s.eis_crop_roi_with_margin, node->eis_crop_roi_with_margin()},
      {s.aligned_detection_and_segmentation, node->aligned_detection_and_segmentation()},
  });
  return OkStatus();
}

AutoWhiteBalanceNode::InputSpec MakeAwbSpec(const SubgraphBuildContext& context, const ThreeASubgraphOptions& options) {
  // Reduced 3A cuts white balance off from motion statistics, exposure, shutter notifications,
  // scene detection, segmentation and actuator statistics. Torch, saliency and dehaze inputs
  // follow their own options even then.
  const bool full = !options.reduced_3a;
  AutoWhiteBalanceNode::InputSpec spec = {
      .sensor_pipeline_delay = context.sensor->pipeline_delay,
      .batch_size = context.batch_size,
      .cpu_affinity = CpuAffinity::kMediumCore,
      .realtime_priority = context.low_rate(),
      .enable_dpm_mode = true,
      .enable_motion_stats = full,
      .enable_ae_data = full,
      .enable_ae_exposure_config = full,
      .enable_shutter_notification = full,
      .enable_scene_detect_data = options.scene_detection && full,
      .enable_aligned_detection_and_segmentation = UsesSegmentation(options),
      .enable_torch_applied_result = options.flash,
      .enable_actuator_statistics = options.af_enabled && full,
      .enable_saliency_data = options.saliency,
      .enable_sls_dehaze_coefs = options.dehaze,
      .enable_dump_data = context.config.cam_data_dump.any() || context.config.reprocessing_cam_data_dump.any(),
      .enable_final_metadata = context.metadata.partial_results_enabled,
      .enable_white_balance_config_for_sensor_remosaic = context.sensor->remosaic_white_balance_gains_required,
      .awb_region_size = context.binned_sensor_size(),
  };
  // The same test decides in AddThreeASubgraph whether RouteTurns runs. Keep the two alike, since
  // RouteTurns uses the ports that this flag asks for.
  spec.enable_lead_follower_ports = context.multicam_routing != nullptr;
  return spec;
}

StatusOr<AutoWhiteBalanceNode*> AddAwbNode(SubgraphBuildContext& context, const ThreeASubgraphOptions& options) {
  ASSIGN_OR_RETURN(auto* const node,
                   context.Add(AutoWhiteBalanceNode::Make(context.Name("awb"), context.device_context,
                                                          MakeAwbSpec(context, options), context.camera_id)));
  node->sensor_mode().Set(context.sensor_mode());
  CameraSignals& s = context.signals;
  // Exposure data and configuration come from whichever node PublishExposure was called for, so
  // with a decider white balance sees the decider's output and not that of the exposure node.
  Consume({
      {node->request(), s.awb_request},
      {node->dpm_mode(), s.dpm_mode},
      {node->throttle_control(), s.throttle_control},
      {node->crop_roi(), s.crop_roi},
      {node->sensor_properties(), s.sensor_properties},
      {node->shutter_notification(), s.shutter_notification},
      {node->parsed_awb(), s.parsed_awb},
      {node->motion_stats(), s.motion_metering_stats},
      {node->ae_data(), s.ae_data},
      {node->ae_exposure_config(), s.exposure_config},
      {node->scene_detect_data(), s.scene_detect_data},
      {node->aligned_detection_and_segmentation(), s.aligned_detection_and_segmentation},
      {node->torch_applied_result(), s.torch_applied_result},
      {node->actuator_statistics(), s.actuator_statistics},
      {node->saliency_data(), s.saliency_data},
      {node->sls_dehaze_coefs(), s.sls_dehaze_results},
  });
  Produce({
      {s.white_balance_config, node->white_balance_config()},
      {s.remosaic_white_balance_config, node->white_balance_config_for_sensor_remosaic()},
      {s.awb_stats_config, node->stats_config()},
      {s.awb_data, node->awb_data()},
      {s.awb_parsing_params, node->awb_parsing_params()},
      {s.awb_telemetry, node->awb_telemetry()},
  });
  // The response goes out with the early metadata. The final metadata port is enabled in the spec
  // only when partial results are.
  context.metadata.AddEarly(node->response());
  context.metadata.AddFinal(node->final_metadata());
  context.dumps.Add(DumpInput::kAwb, node->dump_data());
  return node;
}

AutoExposureNode::InputSpec MakeAeSpec(const SubgraphBuildContext& context, const ThreeASubgraphOptions& options) {
  // Reduced 3A removes the white-balance, stabilisation, stage detection, shutter and segmentation
  // inputs. The shared white-balance information stays enabled, as AddThreeASubgraph connects it
  // in any case.
  const bool full = !options.reduced_3a;
  const SchedulingFlags& flags = context.scheduling_flags;
  // Realtime priority follows from the flag for critical nodes alone, or from the exposure flag if
  // the options permit it; with only the exposure flag set and ae_scheduling_option false, the
  // node stays at normal priority. Relaxed input timing depends on the critical flag only.
  // Saliency is governed by saliency_to_ae, because a saliency producer may be in the graph
  // without exposure using it. The decider flag tells whether the device has the controller, and
  // AddAeNode later builds the graph by it.
  return {
      .sensor_pipeline_delay = context.sensor->pipeline_delay,
      .batch_size = context.batch_size,
      .cpu_affinity = GetAeAffinity(),
      .realtime_priority = flags.require_critical_nodes_realtime_priority ||
                           (options.ae_scheduling_option && flags.require_ae_node_to_realtime_priority),
      .relaxed_input_timing = flags.require_critical_nodes_realtime_priority,
      .zova_ae_to_ae_slack_offset = kMlAeSlack.Get(),
      .enable_dpm_mode = true,
      .enable_shutter_notification = full,
      .enable_lsc_tuning = options.lsc_tuning,
      .enable_awb_inputs = full,
      .enable_eis_result = options.eis && full,
      .enable_stage_detection_result = options.scene_detection && full,
      .enable_flash_device_state = options.flash,
      .enable_aligned_detection_and_segmentation = UsesSegmentation(options),
      .enable_saliency_data = options.saliency_to_ae,
      .enable_didoroviz_result = options.didoroviz_to_ae,
      .enable_torch_applied_result = options.flash,
      .enable_scene_detect_data = options.scene_detect_to_ae,
      .enable_flicker_detection = options.flicker_detection,
      .enable_isp_be_yuv_image = options.isp_be_yuv_to_ae,
      .enable_af_roi_tracking_data = options.af_roi_tracking,
      .enable_zir_roi_tracking_data = options.zir_roi_tracking,
      .enable_ae_decider_node = context.device_context.GetController(ControllerId::kExposureDecision).ok(),
      .enable_zova_ae_result = options.zova_ae_result,
      .enable_af_shared_info = options.af_enabled,
      .enable_awb_shared_info = true,
      .enable_saliency_config = options.saliency_to_ae,
      .enable_final_metadata = context.metadata.partial_results_enabled,
      .enable_ois_angle_limit = options.ois_angle_limit,
      .enable_moon_detection_best_effort_metadata = options.moon_best_effort,
      .enable_telemetry = options.ae_telemetry,
      .cam_data_dump_switches = context.config.cam_data_dump,
      .enable_roi_tracking = options.ae_roi_tracking,
      .ae_lock_stream_on_second_frame_enabled = kAeLockOnSecondFrame.Get(),
      .enable_ldaf_input_at_ae = kLdafInputAtAe.Get(),
      .strobe_controlled_flash_enabled = context.config.strobe_controlled_flash_enabled,
      .ae_region_size = context.binned_sensor_size(),
      .eco_input_size = options.encoded_size,
  };
}

// `node` is the exposure node, or the decider that speaks for it.
template <typename ExposureSource>
void PublishExposure(SubgraphBuildContext& context, ExposureSource& node) {
  // Called exactly once for a camera, by AddAeNode or by AddDeciderNode, so that each of these
  // signals has a single producer. Both node types must offer every port named here.
  CameraSignals& s = context.signals;
  Produce({
      {s.exposure_config, node.exposure_config()},
      {s.ae_stats_config, node.stats_config()},
      {s.ae_data, node.ae_data()},
      {s.ae_saliency_config, node.saliency_config()},
      {s.ae_roi_tracking_config, node.roi_tracking_config()},
      {s.moon_detection_result, node.moon_detection_result()},
      {s.ois_angle_limit, node.ois_angle_limit()},
  });
  // The exposure data serves twice, as a signal for other nodes and as early metadata.
  context.metadata.AddEarly(node.ae_data());
  context.metadata.AddFinal(node.final_metadata());
  context.dumps.Add(DumpInput::kAe, node.cam_data_dump_output());
}

// Puts the decider between the exposure node and its consumers. Control runs from the decider to
// exposure through the trigger, and results run back from exposure to the decider, which then
// publishes them.
Status AddDeciderNode(SubgraphBuildContext& context, const AutoExposureNode::InputSpec& ae_spec, AutoExposureNode& ae) {
  // The optional outputs are copied from the exposure node's spec, so both nodes agree on which of
  // them exist.
  const AutoExposureDeciderNode::Spec spec = {
      .camera_id = context.camera_id,
      .batch_size = context.batch_size,
      .sensor_pipeline_delay = context.sensor->pipeline_delay,
      .enable_saliency_config = ae_spec.enable_saliency_config,
      .enable_roi_tracking = ae_spec.enable_roi_tracking,
      .enable_final_metadata = ae_spec.enable_final_metadata,
      .enable_ois_angle_limit = ae_spec.enable_ois_angle_limit,
      .cam_data_dump_switches = context.config.cam_data_dump,
  };
  ASSIGN_OR_RETURN(auto* const node, context.Add(AutoExposureDeciderNode::Make(context.Name("ae_decider"),
                                                                               context.device_context, spec)));
  CameraSignals& s = context.signals;
  // The decider takes the camera's whole request, not the part split off for exposure. Request,
  // power mode and sensor properties each feed two of its ports from the same signal.
  Consume({
      {node->request(), s.request},
      {node->scheduler_request(), s.request},
      {node->dpm_mode(), s.dpm_mode},
      {node->scheduler_dpm_mode(), s.dpm_mode},
      {node->shutter_notification(), s.shutter_notification},
      {node->sensor_per_frame_properties(), s.sensor_properties},
      {node->next_sensor_per_frame_properties(), s.sensor_properties},
  });
  // Connect takes the input first and the output second. Here both belong to the decider, so its
  // signal comes back to itself.
  Connect(node->signal_input(), node->signal_output());
  Connect(ae.decider_node_signal_trigger(), node->signal_trigger());
  // These links mirror the ports that PublishExposure reads from a node. An output added there
  // needs a link here as well, or the decider has nothing to pass on for it.
  Connect(node->exposure_config_input(), ae.exposure_config());
  Connect(node->stats_config_input(), ae.stats_config());
  Connect(node->ae_data_input(), ae.ae_data());
  Connect(node->final_metadata_input(), ae.final_metadata());
  Connect(node->saliency_config_input(), ae.saliency_config());
  Connect(node->roi_tracking_config_input(), ae.roi_tracking_config());
  Connect(node->moon_detection_result_input(), ae.moon_detection_result());
  Connect(node->ois_angle_limit_input(), ae.ois_angle_limit());
  Connect(node->cam_data_dump_input(), ae.cam_data_dump_output());
  PublishExposure(context, *node);
  return OkStatus();
}

// Connects the inputs regardless of the options, since the spec has already settled which of them
// the node uses. The links to the other algorithms and between cameras are made elsewhere, in
// AddThreeASubgraph and RouteTurns.
void WireAeInputs(AutoExposureNode& node, CameraSignals& s) {
  // White-balance data and configuration each go to two ports, one for the last frame and one for
  // the frame the statistics belong to; both ports read the same signal.
  Consume({
      {node.request(), s.ae_request},
      {node.dpm_mode(), s.dpm_mode},
      {node.throttle_control(), s.throttle_control},
      {node.sensor_properties(), s.sensor_properties},
      {node.shutter_notification(), s.shutter_notification},
      {node.parsed_ae(), s.parsed_ae},
      {node.awb_data_for_last_frame(), s.awb_data},
      {node.awb_data_for_stats_frame(), s.awb_data},
      {node.white_balance_config_for_last_frame(), s.white_balance_config},
      {node.white_balance_config_for_stats_frame(), s.white_balance_config},
      {node.af_shared_info(), s.af_shared_info},
      {node.lsc_tuning(), s.lsc_tuning},
      {node.eis_result(), s.stabilisation_result},
      {node.flash_device_state(), s.flash_device_state},
      {node.torch_applied_result(), s.torch_applied_result},
      {node.flicker_detection(), s.flicker_detection},
      {node.aligned_detection_and_segmentation(), s.aligned_detection_and_segmentation},
      {node.scene_detect_data(), s.scene_detect_data},
      {node.stage_detection_result(), s.stage_detection_result},
      {node.didoroviz_result(), s.didoroviz_result},
      {node.saliency_data(), s.saliency_data},
      {node.ae_roi_tracking_data(), s.ae_roi_tracking_data},
      {node.af_roi_tracking_data(), s.af_roi_tracking_data},
      {node.zir_roi_tracking_data(), s.zir_roi_tracking_data},
      {node.isp_be_yuv_image(), s.final_yuv_image},
      {node.zova_ae_result(), s.ml_ae_result},
  });
  // Loops two outputs of the node back into its own inputs, so what it puts out on the throttle
  // hint and the streaming status is there for it to read again.
  Connect(node.ae_throttle_hint(), node.ae_throttle_hint_output());
  Connect(node.multicam_streaming_status_history(), node.multicam_streaming_status_history_output());
}

StatusOr<AutoExposureNode*> AddAeNode(SubgraphBuildContext& context, const ThreeASubgraphOptions& options) {
  // A copy that outlives the creation of the node: the pipeline delay and the decider flag are
  // read from it again below, which keeps the wiring in step with what the node was told.
  AutoExposureNode::InputSpec spec = MakeAeSpec(context, options);
  spec.enable_lead_follower_ports = context.multicam_routing != nullptr;
  ASSIGN_OR_RETURN(auto* const node, context.Add(AutoExposureNode::Make(context.Name("ae"), context.device_context,
                                                                        spec, context.camera_id)));
  node->sensor_mode().Set(context.sensor_mode());
  // The static properties are dereferenced here, so the context's sensor must have them by now.
  node->sensor_static_properties().Set(*context.sensor->static_properties);
  CameraSignals& s = context.signals;
  WireAeInputs(*node, s);
  // Feedback and telemetry come straight from the exposure node even where a decider publishes the
  // rest.
  Produce({{s.parsed_ae_feedback, node->parsed_ae_feedback_output()}, {s.ae_telemetry, node->telemetry()}});
  // The metadata is entered together with the pipeline delay given to the node, and only if the
  // options ask for it, as with the flag in the spec.
  if (options.moon_best_effort) {
    context.metadata.best_effort.push_back({spec.sensor_pipeline_delay, node->moon_detection_best_effort_metadata()});
  }
  // Exactly one branch publishes the exposure signals. If adding the decider fails, the error is
  // returned and nothing is published for this camera.
  if (spec.enable_ae_decider_node) {
    RETURN_IF_ERROR(AddDeciderNode(context, spec, *node));
  } else {
    PublishExposure(context, *node);
  }
  return node;
}

// The algorithms of a logical camera's cameras take turns: the lead's runs first, and after the request before.
void RouteTurns(const SubgraphBuildContext& context, AutoWhiteBalanceNode& awb, AutoExposureNode& ae) {
  using enum MulticamInputPortGroupId;
  using enum MulticamRole;
  // The links that end at the lead carry something over from the request before, so they get the
  // batch size as a third setting, such as {kFollower, kLeader, 4} for batches of 4. Lead to
  // follower happens within one request and leaves that setting out.
  const int32_t batch = context.batch_size;
  // White balance has links in both directions and from lead to lead. Exposure has none from
  // follower to lead, so a lead's exposure depends only on leads.
  const struct {
    MulticamInputPortGroupId group;
    FeedbackSettings feedback;
    OutputProxy output;
    InputProxy input;
  } turns[] = {
      {kAwbLeadToFollower,
       {kLeader, kFollower},
       awb.awb_output_from_lead_to_follower(),
       awb.awb_input_from_lead_to_follower()},
      {kAwbFollowerToLead,
       {kFollower, kLeader, batch},
       awb.awb_output_from_follower_to_lead(),
       awb.awb_input_from_follower_to_lead()},
      {kAwbLeadToLead,
       {kLeader, kLeader, batch},
       awb.awb_output_from_lead_to_lead(),
       awb.awb_input_from_lead_to_lead()},
      {kAeLeadToFollower,
       {kLeader, kFollower},
       ae.ae_output_from_lead_to_follower(),
       ae.ae_input_from_lead_to_follower()},
      {kAeLeadToLead, {kLeader, kLeader, batch}, ae.ae_output_from_lead_to_lead(), ae.ae_input_from_lead_to_lead()},
  };
  // Dereferenced without a test; the caller has to make sure that there is a routing.
  MulticamSubgraphConnections& routing = *context.multicam_routing;
  for (const auto& turn : turns) {
    // Each group gets its settings before this camera's ports are routed in it. Route takes the
    // input ahead of the output, the reverse of the order in the table.
    routing.ConfigureFeedbackGroup(turn.group, turn.feedback);
    routing.Route(turn.group, context.camera_id, turn.input, turn.output);
  }
  // This is the only group in which the lead reads from a follower, and the only one given a
  // timeout; by default it is 100 milliseconds.
  routing.SetFollowerTimeout(kAwbFollowerToLead, Milliseconds(kAwbFollowerTimeout.Get()));
}

}  // namespace

// Expects the context to hold the sensor, its mode and the signals already. On an error the nodes
// added so far are not taken out again here.
Status AddThreeASubgraph(SubgraphBuildContext& context, const ThreeASubgraphOptions& options) {
  ASSIGN_OR_RETURN(AutoWhiteBalanceNode* const awb, AddAwbNode(context, options));
  ASSIGN_OR_RETURN(AutoExposureNode* const ae, AddAeNode(context, options));
  // Joins the two nodes directly instead of through the camera's signals, which is why both
  // pointers are needed at this point. It is done under reduced 3A too.
  Connect(ae->awb_shared_info(), awb->awb_shared_info());
  if (context.multicam_routing != nullptr) RouteTurns(context, *awb, *ae);
  // Can come last because the other nodes are wired to signals and not to this node; its status
  // becomes that of the whole build.
  return AddRequestNode(context, options);
}

}  // namespace rezaz
