// The nodes that make the meshes by which pictures are warped.
#include <algorithm>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/controllers/blur_refinement/blur_refinement_controller.h"
#include "rezaz/controllers/front_end/front_end_stats_controller.h"
#include "rezaz/controllers/multicam/camera_fov.h"
#include "rezaz/core/eis/eis_node.h"
#include "rezaz/core/eis/eis_static_info.h"
#include "rezaz/core/facestab/facestab_node.h"
#include "rezaz/core/multicam/routing/multicam_subgraph_connections.h"
#include "rezaz/core/rectiface/rectiface_crops.h"
#include "rezaz/core/rectiface/rectiface_node.h"
#include "rezaz/core/subgraphs/camera_traits.h"
#include "rezaz/core/top_level_graphs/camera_build.h"
#include "rezaz/utils/normalized_rect.h"

namespace rezaz {
namespace {

constexpr Property<bool> kMotionData{"vendor.camera.debug.enable_rectiface_node_motion_data", true,
                                     "rectification gets the motion vectors of the temporal denoise"};

constexpr Property<bool> kForegroundRefinement{"vendor.camera.blur_refine.fg_enable", true,
                                               "blur refinement knows where people are"};
constexpr Property<bool> kEisMulticamSync{"vendor.camera.debug.force_eis_multicam_sync_on", true,
                                          "stabilisation brings the cameras of a logical camera together"};
constexpr Property<bool> kIlkInLargeVideos{"vendor.camera.debug.use_ilk_for_eis", false,
                                           "stabilisation gets the ILK aligner's motion in videos above 1080p, too"};

// AddEis takes this many buffers for its motion maps, and AddRectiface counts them in when it gets
// an alignment map.
constexpr int32_t kMotionMaps = 10;
constexpr int32_t kBlendingMasks = 10;
constexpr int32_t kForegroundMasks = 25;
constexpr Duration kFollowerTimeout = Milliseconds(66);

// None for a session that wants its whole view.
RectifaceCropMargin GetMargin(const CameraBuild& build, Size stream_size) {
  // AddRectiface also comes here with telephony, since the node is still made then; it just crops
  // nothing for itself.
  if (!build.stages.rectiface || build.options.video_telephony) return {};
  // Classes above 2 are treated as 2 before the cast to the enum. The literal is spelled
  // uint8_t{2} because std::min needs two arguments of one type.
  const auto size_class = std::min(build.characteristics().device.rectiface_size_class, uint8_t{2});
  return GetRectifaceCropMargin(stream_size, RectifaceSizeClass{size_class}, build.device_context,
                                build.options.app_info == AppType::kFirstPartyCamera, build.fps_range);
}

// What both kinds of node must know of the camera.
template <typename Spec>
Spec DescribeCamera(const CameraBuild& build) {
  const Size array = build.sensor_mode().active_array_size;
  const rezaz_api::BinningFactor& binning = build.sensor_mode().binning_factor;
  // Designated initialisers must follow the order of declaration, so both Spec types have to
  // declare these fields in this order. An empty list of session cameras still counts as one
  // camera. The routing flag tests the same pointer as the Add functions do when they choose how
  // to wire the node, which keeps node and wiring in agreement.
  return {
      .camera_id = build.camera_id,
      .logical_camera_id = build.node_camera(),
      .active_array_size = array,
      .sensor_mode_crop = NormalizedRect::ToPixelRect(build.sensor->sensor_crop, array),
      .binning_factor = {static_cast<uint32_t>(binning.x), static_cast<uint32_t>(binning.y)},
      .focal_length_mm = build.characteristics().lens_infos.front().focal_length,
      .sensor_width_mm = build.sensor->static_properties->physical_size_mm[0],
      .ois_unit = build.characteristics().device.ois_unit,
      .lens_position_scale = build.lens_position_scale,
      .num_cameras = std::max(1, static_cast<int32_t>(build.options.session_camera_ids.size())),
      .has_ois_input = build.features.ois,
      .has_af_input = build.features.lens_af_capable,
      .has_segmentation_input = build.options.segmentation_consumer_connection,
      .multicam_routing_enabled = build.multicam_routing != nullptr,
  };
}

// Starts from the common description and adds what only rectification knows. The flags for inputs
// must match what the graph can deliver: an alignment map, for instance, needs the temporal
// denoise stage as well as the property.
RectifaceNodeSpec MakeRectifaceSpec(const CameraBuild& build) {
  auto spec = DescribeCamera<RectifaceNodeSpec>(build);
  spec.graph_configuration = build.graph_configuration;
  spec.is_secure = build.config.secure;
  spec.is_first_party = build.options.app_info == AppType::kFirstPartyCamera;
  spec.is_rectiface_only = build.options.video_telephony;
  spec.has_face_detection_input = build.features.face_detection_consumer_connection;
  spec.has_alignment_map_input = build.stages.tnr && kMotionData.Get();
  spec.has_saliency_input = build.features.saliency;
  spec.aizoom_saliency_config_enabled = ZoomsOnSalientRegions(build);
  spec.zir_roi_tracking_data_enabled = build.features.roi_tracking;
  spec.aizoom_roi_tracking_data_enabled = build.features.aizoom_roi_tracking;
  // With blending enabled a blending stream must exist, as its specification is read without a
  // test. Otherwise the mask size stays unset, and AddRectiface reserves no buffers for masks.
  if (build.options.blending_enabled) {
    const Size picture = build.streams.feature.blending_stream_spec->size;
    // Dividing by 8 first keeps the result even: a width of 1084 gives 135 and then 270, where a
    // plain quarter would be 271. 1920 gives 480 either way.
    spec.blending_mask_size = {picture.width / 8 * 2, picture.height / 8 * 2};  // a quarter, in whole chroma samples
    spec.has_multicam_blending_signal_input = true;
  }
  return spec;
}

// Yields 0 both without session parameters and when they lack the tag. The margins and the node's
// specification both take the mode from here, so they cannot differ.
uint32_t GetEisMode(const CameraBuild& build) {
  const CameraMetadata* const session = build.options.session_params();
  return session != nullptr ? session->GetFirst<int32_t>(rezaz_vendor_tags::kEisMode).value_or(0) : 0;
}

// Serves GetStabilisationMargin, which uses the margin before the crop, and AddEis, which uses the
// margin after it and the lookahead.
EisStaticInfo GetEisInfo(const CameraBuild& build, Size stream_size) {
  return GetEisStaticInfo(stream_size, build.device_context, GetEisMode(build), build.options.scene_mode,
                          build.fps_range);
}

// Whether blur refinement of the video treats people differently.
bool RefinesForeground(const CameraBuild& build) {
  // The video's specification is dereferenced further down, so the blur refinement stage may be on
  // only if there is a video stream.
  if (!build.stages.blur_refinement || !IsFirstPartyApp(build.options.app_info) || !kForegroundRefinement.Get()) {
    return false;
  }
  // A controller that cannot be had means no foreground mask, not a failed build. The stabiliser
  // must support the mask and the refinement must support this size, dynamic range and frame rate.
  const auto stabiliser = build.device_context.GetController<EisController>();
  if (!stabiliser.ok() || !(*stabiliser)->IsForegroundMaskSupported()) return false;
  const auto controller = build.device_context.GetController<BlurRefinementController>();
  return controller.ok() && (*controller)
                                ->IsSupported(build.streams.yuv.video_stream_output_spec->size,
                                              build.streams.dynamic_range_profiles, build.fps_range);
}

// Large videos are not held back for the ILK aligner, which works after the image pipe.
bool StabilisesWithAlignMap(const CameraBuild& build) {
  // Settles two cases at once: without temporal denoise there is no map and the answer is false;
  // with denoise but no ILK aligner it is true for any size.
  if (!build.stages.tnr || !build.isp->GetProperties().has_ilk_aligner) return build.stages.tnr;
  const auto& video = build.streams.yuv.video_stream_output_spec;
  // Reached only with the ILK aligner. A session without video or with one of 1920x1080 gets the
  // map; 3840x2160 gets it only if the property is set, which it is not by default.
  return !video || FitsInto(video->size, k1080p) || kIlkInLargeVideos.Get();
}

// The alignment statistics depend on the denoise stage alone, so a large video may get them
// without the map. Result metadata is put out for the first-party camera app only.
EisNodeSpec MakeEisSpec(const CameraBuild& build, const EisStaticInfo& info) {
  const bool is_first_party = build.options.app_info == AppType::kFirstPartyCamera;
  auto spec = DescribeCamera<EisNodeSpec>(build);
  spec.eis_mode = GetEisMode(build);
  spec.crop_margin = info.post_crop_margin;
  spec.frame_rate = build.fps_range;
  // Video needs its own identity here only when its stream is processed apart from the preview.
  // The stage takes a video stream for granted.
  if (build.stages.bifurcate_streams) {
    spec.video_stream_id = build.streams.yuv.video_stream_output_spec->stream_id;
    spec.video_size = build.streams.yuv.video_stream_output_spec->size;
  }
  spec.result_metadata_enabled = is_first_party;
  spec.af_result_metadata_enabled = is_first_party;
  spec.data_dump_enabled = build.config.cam_data_dump.any();
  spec.enable_foreground_mask = RefinesForeground(build);
  spec.has_align_map_input = StabilisesWithAlignMap(build);
  spec.has_align_stats_input = build.stages.tnr;
  spec.multicam_sync_enabled =
      build.options.video_bokeh_mode ? kForceUltraWideBokehEisOn.Get() : kEisMulticamSync.Get();
  return spec;
}

// The inputs that both kinds of node have, under the same names.
template <typename Node>
void RouteMotion(CameraBuild& build, Node& node, MulticamInputPortGroupId group) {
  // Dereferenced without a test: callers come here only when build.multicam_routing is not null.
  MulticamSubgraphConnections& routing = *build.multicam_routing;
  const CameraId& camera = build.camera_id;
  routing.Route(group, camera, node.multicam_data_input(), node.multicam_data_output());
  // A camera without a focusing lens has no such data to offer, and the router is told so
  // explicitly instead of being left with a port that nobody mentioned.
  if (build.features.lens_af_capable) {
    routing.Route(group, camera, node.af_data(), build.signals.af_data);
  } else {
    routing.MarkPortDisabled(group, camera, node.af_data());
  }
  // The node's own output is the source of its input here, but by way of the router. Without
  // routing the same two pairs are connected directly.
  routing.Route(group, camera, node.actuator_readout_packet_input(), node.actuator_readout_packet_output());
  routing.Route(group, camera, node.ois_sample_packet_input(), node.ois_sample_packet_output());
}

// What face stabilisation cuts off on each side, and how much larger its input is for that.
RectifaceCropMargin GetFacestabCropMargin(const CameraBuild& build, Size stream_size) {
  constexpr Size kLargestWithMargin = {1920, 1080};
  constexpr float kHighFrameRate = 60;
  constexpr int32_t kHighFrameRateRevision = 11;  // the first that stabilises at such rates
  // Without the controller the margin falls back to a tenth on each side, for input and output
  // alike, and the failure is only logged.
  const auto controller = build.device_context.GetController<FacestabController>();
  if (!controller.ok()) {
    LOG(ERROR) << "FacestabNode failed to get FacestabController";
    return {0.1f, 0.1f};
  }
  const uint32_t camera = NumberOf(build.camera_id);
  // The lens is described to the controller before the cropping ratio is asked for, and this
  // happens on every call, since both GetStabilisationMargin and AddFacestab come through here.
  const SizeF sensor_size = build.characteristics().sensor.info.physical_size;
  (*controller)
      ->SetFov(camera, build.characteristics().lens_infos.front().focal_length, sensor_size.width, sensor_size.height);
  const float ratio = (*controller)->GetCroppingRatio(camera);
  // Both dimensions must fit as they stand: 1440x1440 is too high, and so is 1080x1920.
  const bool is_small =
      stream_size.width <= kLargestWithMargin.width && stream_size.height <= kLargestWithMargin.height;
  const bool is_slow = build.fps_range.max < kHighFrameRate;
  // The input margin comes first, the output margin second. With a ratio of 0.1, a 1080p stream at
  // 30 frames per second gets 0.1 and 0.1; 3840x2160 gets 0 and 0.1, so the crop is then taken out
  // of a picture that was not enlarged. At exactly 60 frames per second a small stream keeps its
  // input margin from revision 11 on.
  return {is_small && (is_slow || GetFeatureRevision(build.device_context) >= kHighFrameRateRevision) ? ratio : 0,
          ratio};
}

// Expects build.multicam_routing to be set and the size of the mesh picture to be assigned
// already, as AddEis does before it calls this.
void RouteEis(CameraBuild& build, EisNode& node) {
  using enum MulticamInputPortGroupId;
  MulticamSubgraphConnections& routing = *build.multicam_routing;
  const CameraId& camera = build.camera_id;
  routing.Route(kEis, camera, node.scaled_yuv_image(), build.isp->GetAnalysisImage(YuvOutputUse::kMesh));
  routing.Route(kEis, camera, node.raw_to_yuv_crop(), build.signals.raw_to_yuv_crop);
  RouteMotion(build, node, kEis);
  // Leader to leader: the node reads here what it put out itself for an earlier request. The group
  // is configured with the batch size before its ports are routed.
  routing.ConfigureFeedbackGroup(kEisLeadToLead, {MulticamRole::kLeader, MulticamRole::kLeader, build.batch_size});
  routing.Route(kEisLeadToLead, camera, node.input_from_lead_to_lead(), node.output_from_lead_to_lead());
}

// The lead's node works with the frames of both cameras, and waits for the request before.
void RouteRectiface(CameraBuild& build, RectifaceNode& node) {
  using enum MulticamInputPortGroupId;
  MulticamSubgraphConnections& routing = *build.multicam_routing;
  const CameraId& camera = build.camera_id;
  CameraSignals& s = build.signals;
  // Only rectification sets a limit to the wait for the follower's frames; RouteEis leaves the
  // router's own behaviour in place.
  routing.SetFollowerTimeout(kRectiface, kFollowerTimeout);
  routing.Route(kRectiface, camera, node.yuv_image(), build.isp->GetAnalysisImage(YuvOutputUse::kMesh));
  routing.Route(kRectiface, camera, node.raw_to_yuv_crop_input(), s.raw_to_yuv_crop);
  RouteMotion(build, node, kRectiface);
  routing.ConfigureFeedbackGroup(kRectifaceLeadToLead,
                                 {MulticamRole::kLeader, MulticamRole::kLeader, build.batch_size});
  routing.Route(kRectifaceLeadToLead, camera, node.rectiface_input_from_lead_to_lead(),
                node.rectiface_output_from_lead_to_lead());
  routing.Route(kRectiface, camera, node.multicam_blending_signal_input(), s.blending_signal);
}

// The counterpart of RouteRectiface for a camera without routing. The ports for the data of
// several cameras, for lead to lead and for the blending signal stay unconnected.
void ConnectOwnCamera(CameraBuild& build, RectifaceNode& node) {
  CameraSignals& s = build.signals;
  Connect(node.yuv_image(), build.isp->GetAnalysisImage(YuvOutputUse::kMesh));
  Consume({{node.raw_to_yuv_crop_input(), s.raw_to_yuv_crop}, {node.af_data(), s.af_data}});
  Connect(node.actuator_readout_packet_input(), node.actuator_readout_packet_output());
  Connect(node.ois_sample_packet_input(), node.ois_sample_packet_output());
}

}  // namespace

// Tells how much larger the input must be for a stream of this size. Face stabilisation goes
// before EIS, and EIS before rectification; with none of them GetMargin returns an empty margin.
// The choice must name the stage whose Add function sets the output crop, or enlargement and crop
// would not belong together.
float GetStabilisationMargin(const CameraBuild& build, Size stream_size) {
  if (build.stages.facestab) return GetFacestabCropMargin(build, stream_size).input;
  return build.stages.eis ? GetEisInfo(build, stream_size).pre_crop_margin : GetMargin(build, stream_size).input;
}

// No value means no limit, be it that rectification is off or that no range is known for this
// camera.
std::optional<rezaz_api::Range<float>> GetCropRatioLimit(const CameraBuild& build) {
  if (!build.stages.rectiface) return std::nullopt;
  const auto range = GetRectifaceCropRange(build.camera_id, build.device_context, build.options.is_first_party());
  return range ? std::optional(rezaz_api::Range<float>{range->first, range->second}) : std::nullopt;
}

// Does nothing and succeeds when the stage is off, so a caller need not ask first. Sensor and
// image pipe must already be in the build.
Status AddEis(CameraBuild& build) {
  if (!build.stages.eis) return OkStatus();
  const auto& video = build.streams.yuv.video_stream_output_spec;
  // When video goes its own way the margin follows the video's size, otherwise the largest output
  // of all. The video is dereferenced only in the first case.
  const EisStaticInfo info =
      GetEisInfo(build, build.stages.bifurcate_streams ? video->size : build.streams.max_output_stream_size);
  ASSIGN_OR_RETURN(auto allocator, build.MakeRecycler("eis", kMotionMaps),
                   "Failed to make RecyclingAllocator for EisNode");
  ASSIGN_OR_RETURN(auto mask_allocator, build.MakeRecycler("foreground_mask", kForegroundMasks),
                   "Failed to create RecyclingAllocator (foreground mask) for EisNode");
  ASSIGN_OR_RETURN(auto* const node,
                   build.Add(EisNode::Make(build.Name("eis"), build.device_context, MakeEisSpec(build, info),
                                           std::move(allocator), std::move(mask_allocator))),
                   "Error making EisNode");
  // The node decides how large a picture it wants to analyse, so it has to exist before the image
  // pipe learns the size. This comes before the picture itself is connected below.
  build.isp->AssignAnalysisImageSize(YuvOutputUse::kMesh, node->frame_size());

  CameraSignals& s = build.signals;
  // Querying the motion samples, the preview and the video each have a request port of their own,
  // which is why the same signal appears up to three times.
  Consume({
      {node->sample_query_request(), s.request},
      {node->dpm_mode_for_sample_query(), s.dpm_mode},
      {node->sensor_properties_for_sample_query(), s.sensor_properties},
      {node->shutter_notification_for_sample_query(), s.shutter_notification},
      {node->preview_request(), s.request},
      {node->dpm_mode_for_preview(), s.dpm_mode},
      {node->sensor_properties_for_preview(), s.sensor_properties},
      {node->shutter_notification_for_preview(), s.shutter_notification},
      {node->elp_summary(), s.elp_summary},
      {node->align_map(), s.align_map},
      {node->segmentation_mask(), s.segmentation_mask},
      {node->video_request(), s.request},
      {node->align_stats(), s.align_stats},
  });
  // These join the node to itself: what one step puts out, such as the samples it queried, comes
  // back as an input. Leaving out a pair would cut a step off from the results of another.
  Connect(node->last_sample_timestamp_ns_input(), node->last_sample_timestamp_ns_output());
  Connect(node->gyro_query_result_input(), node->gyro_query_result_output());
  Connect(node->accel_query_result_input(), node->accel_query_result_output());
  Connect(node->gyro_query_result_lookahead_input(), node->gyro_query_result_lookahead_output());
  Connect(node->eis_result_input(), node->eis_result());
  Connect(node->foreground_mask_semifinished_input(), node->foreground_mask_semifinished_output());
  // Either branch has to cover the picture, the crop, the focus data and the packets of actuator
  // and OIS. An input added to one of them usually belongs in the other, too.
  if (build.multicam_routing != nullptr) {
    RouteEis(build, *node);
  } else {
    Connect(node->scaled_yuv_image(), build.isp->GetAnalysisImage(YuvOutputUse::kMesh));
    Consume({{node->raw_to_yuv_crop(), s.raw_to_yuv_crop}, {node->af_data(), s.af_data}});
    Connect(node->actuator_readout_packet_input(), node->actuator_readout_packet_output());
    Connect(node->ois_sample_packet_input(), node->ois_sample_packet_output());
  }
  Produce({
      {s.preview_warp_mesh, node->preview_warp_mesh()},
      {s.video_warp_mesh, node->video_warp_mesh()},
      {s.video_gmv, node->video_gmv()},
      {s.stabilisation_result, node->eis_result()},
  });
  // The mask is optional, and the signal gets an output only if the node really offers one.
  if (const OutputProxy mask = node->foreground_mask_final_output(); mask.enabled()) s.foreground_mask.SetOutput(mask);
  build.metadata.AddFinal(node->eis_result());
  build.dumps.Add(DumpInput::kEisPreview, node->preview_dump_data());
  build.dumps.Add(DumpInput::kEisVideo, node->video_dump_data());
  const float margin = info.post_crop_margin;
  // The margin is cut off on all four sides: 0.1 gives a crop at (0.1, 0.1) of 0.8 by 0.8, so
  // 1536x864 remain of 1920x1080. A margin of 0 keeps the whole view.
  build.output_crop = NormalizedCrop(margin, margin, 1 - 2 * margin, 1 - 2 * margin);
  // The lookahead delays only a video that is processed apart from the preview; otherwise the
  // delay in the build is left as it was.
  if (build.stages.bifurcate_streams) build.stabilisation_delay = info.num_lookahead_frames;
  return OkStatus();
}

// Requires a video stream, since its id is read without a test. Unlike the other two, this
// function has no branch for multicam routing: everything is connected within the one camera.
Status AddFacestab(CameraBuild& build) {
  if (!build.stages.facestab) return OkStatus();
  constexpr int32_t kStabilisationDelay = 26;  // frames
  const Size array = build.sensor_mode().active_array_size;
  const rezaz_api::BinningFactor& binning = build.sensor_mode().binning_factor;
  const FacestabNodeSpec spec = {
      .camera_id = build.camera_id,
      .active_array_size = array,
      .sensor_mode_crop = NormalizedRect::ToPixelRect(build.sensor->sensor_crop, array),
      .binning_factor = {static_cast<uint32_t>(binning.x), static_cast<uint32_t>(binning.y)},
      .focal_length_mm = build.characteristics().lens_infos.front().focal_length,
      .sensor_width_mm = build.sensor->static_properties->physical_size_mm[0],
      .video_stream_ids = {build.streams.yuv.video_stream_output_spec->stream_id},
      .has_face_detection_input = build.features.face_detection_consumer_connection,
  };
  ASSIGN_OR_RETURN(auto* const node, build.Add(FacestabNode::Make(build.Name("facestab"), spec, build.device_context)),
                   "Error making FacestabNode");
  build.isp->AssignAnalysisImageSize(YuvOutputUse::kMesh, node->frame_size());
  CameraSignals& s = build.signals;
  Consume({
      {node->sample_query_request(), s.request},
      {node->sensor_properties_for_sample_query(), s.sensor_properties},
      {node->shutter_notification_for_sample_query(), s.shutter_notification},
      {node->preview_request(), s.request},
      {node->sensor_properties_for_preview(), s.sensor_properties},
      {node->shutter_notification_for_preview(), s.shutter_notification},
      {node->face_detection(), s.face_detect_data},
      {node->raw_to_yuv_crop(), s.raw_to_yuv_crop},
      {node->video_request(), s.request},
  });
  Connect(node->last_gyro_sample_timestamp_input(), node->last_gyro_sample_timestamp_output());
  Connect(node->gyro_query_result_input(), node->gyro_query_result_output());
  Connect(node->gyro_query_result_lookahead_input(), node->gyro_query_result_lookahead_output());
  Connect(node->request_timestamp(), node->request_timestamp_output());
  // One analysis picture serves both steps, preview and video, so its size is assigned only once.
  Connect(node->yuv_image_preview_input(), build.isp->GetAnalysisImage(YuvOutputUse::kMesh));
  Connect(node->yuv_image_video_input(), build.isp->GetAnalysisImage(YuvOutputUse::kMesh));
  Produce({
      {s.preview_warp_mesh, node->preview_warp_mesh()},
      {s.video_warp_mesh, node->video_warp_mesh()},
      {s.stabilisation_result, node->eis_result()},
  });
  // The output margin applies even where the input margin is 0, as for streams above 1080p. It is
  // computed again here because the first result was not kept in the build.
  const float margin = GetFacestabCropMargin(build, build.streams.max_output_stream_size).output;
  build.output_crop = NormalizedCrop(margin, margin, 1 - 2 * margin, 1 - 2 * margin);
  // Set in every case, whereas AddEis sets a delay only for a separate video.
  build.stabilisation_delay = kStabilisationDelay;
  return OkStatus();
}

// Sets no stabilisation delay, so the value in the build stays as it was.
Status AddRectiface(CameraBuild& build) {
  if (!build.stages.rectiface) return OkStatus();
  const RectifaceNodeSpec spec = MakeRectifaceSpec(build);
  std::shared_ptr<Allocator> allocator;
  // An alignment map and a blending mask together need 20 buffers, either alone 10. With neither
  // the allocator stays null, and the node is made without one.
  const int32_t buffers =
      (spec.has_alignment_map_input ? kMotionMaps : 0) + (spec.blending_mask_size ? kBlendingMasks : 0);
  if (buffers != 0) {
    ASSIGN_OR_RETURN(allocator, build.MakeRecycler("rectiface_allocator", buffers),
                     "Failed to make RecyclingAllocator for RectifaceNode");
  }
  ASSIGN_OR_RETURN(auto* const node,
                   build.Add(RectifaceNode::Make(build.Name("rectiface"), build.device_context, spec, allocator)),
                   "Error making RectifaceNode");
  build.isp->AssignAnalysisImageSize(YuvOutputUse::kMesh, node->frame_size());
  // Tied to the image pipe's final size with Follow instead of being copied into the specification
  // above.
  node->pre_warp_image_size().Follow(build.isp->final_image_size());

  CameraSignals& s = build.signals;
  // Two steps, the query of the motion samples and the processing, each take the request and the
  // sensor's data through ports of their own.
  Consume({
      {node->query_request(), s.request},
      {node->dpm_mode_query(), s.dpm_mode},
      {node->sensor_properties_query(), s.sensor_properties},
      {node->shutter_notification_query(), s.shutter_notification},
      {node->process_request(), s.request},
      {node->dpm_mode_process(), s.dpm_mode},
      {node->sensor_properties_process(), s.sensor_properties},
      {node->shutter_notification_process(), s.shutter_notification},
      {node->face_detection(), s.face_detect_data},
      {node->segmentation_mask(), s.segmentation_mask},
      {node->saliency_data(), s.saliency_data},
      {node->alignment_map(), s.align_map},
      {node->zir_roi_tracking_data(), s.zir_roi_tracking_data},
      {node->aizoom_roi_tracking_data(), s.aizoom_roi_tracking_data},
  });
  Connect(node->gyro_query_feedback_input(), node->gyro_query_feedback_output());
  Connect(node->last_gyro_sample_timestamp_input(), node->last_gyro_sample_timestamp_output());
  build.multicam_routing != nullptr ? RouteRectiface(build, *node) : ConnectOwnCamera(build, *node);
  // The node makes one mesh, which serves preview and video alike, so users of either signal need
  // not know which stage is at work.
  Produce({
      {s.preview_warp_mesh, node->warp_mesh()},
      {s.video_warp_mesh, node->warp_mesh()},
      {s.stabilisation_result, node->eis_result()},
      {s.blending_mask, node->blending_mask()},
      {s.aizoom_saliency_config, node->aizoom_saliency_config()},
  });
  build.metadata.AddFinal(node->warp_mesh_metadata());
  // This must be the same stream size that the input margin was computed for, or the crop would
  // not match the enlargement.
  const float margin = GetMargin(build, build.streams.max_output_stream_size).output;
  build.output_crop = NormalizedCrop(margin, margin, 1 - 2 * margin, 1 - 2 * margin);
  return OkStatus();
}

}  // namespace rezaz
