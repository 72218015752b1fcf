// The nodes that find and follow the subjects of a picture: faces and tracked regions.
#include <algorithm>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/properties/three_a_properties.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/front_end/front_end_stats_controller.h"
#include "rezaz/core/aizoom_roi_config/aizoom_roi_config_node.h"
#include "rezaz/core/asd/auto_scene_detection_node.h"
#include "rezaz/core/face_detection/face_detection_node.h"
#include "rezaz/core/roi_tracking/roi_tracking_node.h"
#include "rezaz/core/saliency/saliency_node.h"
#include "rezaz/core/segmentation/segmentation_node.h"
#include "rezaz/core/subgraphs/camera_traits.h"
#include "rezaz/core/top_level_graphs/camera_build.h"
#include "rezaz/utils/node_bypass_settings.h"

namespace rezaz {
namespace {

// MakeTrackingSpec clamps the value to the range from kIspDelay to kMaxTrackingPictures, so 3
// becomes 5 and 500 becomes 100. The zoom tracker ignores it and takes one picture.
constexpr Property<int32_t> kTrackingPictures{"vendor.camera.debug.roi_tracking_number_of_frame_inputs", 10,
                                              "pictures among which a touched subject is looked for"};
constexpr Property<bool> kZoomTracking{"vendor.camera.debug.enable_aizoom_roi_tracking", true,
                                       "the tele camera's zoom follows a subject"};

constexpr Property<bool> kAeSaliency{"vendor.camera.debug.enable_ae_saliency_data", true,
                                     "exposure knows what draws the eye"};
constexpr Property<bool> kAeDidoroviz{"vendor.camera.debug.enable_ae_didoroviz", true,
                                      "exposure knows what scene detection says of the subjects"};
// Turning this on is not enough by itself: AddSceneDetection also asks for a chip revision of at
// least 5.
constexpr Property<bool> kSceneRgb{"vendor.camera.debug.enable_asd_rgb_image_input", false,
                                   "scene detection gets a second small picture"};
constexpr Property<bool> kEarlySaliency{"vendor.camera.debug.enable_af_ae_to_saliency_tracking_latency_optimization",
                                        true, "what draws the eye is looked for in an earlier picture"};

// Also the least number of pictures that a tracker other than the zoom one is given.
constexpr int32_t kIspDelay = 5;               // frames, from a picture to its warp
constexpr int32_t kMaxTrackingPictures = 100;  // all of which the graph holds

using rezaz_api::RoiTrackingInitiator;

// In the order in which they may take the tracker.
struct Tracker {
  const char* suffix;
  RoiTrackingInitiator initiator;
  // A pointer to member names the signal without needing a CameraBuild, which lets the table below
  // be constexpr. AddTracker applies it to the signals of the build at hand.
  DeferredPort CameraSignals::* config;  // null: the request's metadata
  DeferredPort CameraSignals::* data;
};
// The order of the rows is behaviour, not style: AddRoiTracking walks them from top to bottom and
// hands each tracker the processed flag of the one made before it. Moving a row changes who comes
// first.
constexpr Tracker kTrackers[] = {
    {"zir_roi_tracking", RoiTrackingInitiator::kZirAf, nullptr, &CameraSignals::zir_roi_tracking_data},
    {"autofocus_roi_tracking", RoiTrackingInitiator::kAf, &CameraSignals::af_roi_tracking_config,
     &CameraSignals::af_roi_tracking_data},
    {"autoexposure_roi_tracking", RoiTrackingInitiator::kAe, &CameraSignals::ae_roi_tracking_config,
     &CameraSignals::ae_roi_tracking_data},
    {"aizoom_roi_tracking", RoiTrackingInitiator::kAiZoom, &CameraSignals::aizoom_roi_tracking_config,
     &CameraSignals::aizoom_roi_tracking_data},
};

// Tells whether a row of kTrackers applies to this camera. A lens that cannot focus has no
// autofocus tracker, and the zoom tracker needs its own feature; the other two are made whenever
// regions are tracked at all.
bool HasTracker(const CameraBuild& build, RoiTrackingInitiator initiator) {
  if (initiator == RoiTrackingInitiator::kAf) return build.features.lens_af_capable;
  if (initiator == RoiTrackingInitiator::kAiZoom) return build.features.aizoom_roi_tracking;
  return true;
}

// How many batches the saliency data of a frame lags behind it, and the trackers behind the data.
struct SaliencyDelays {
  // AddSaliency negates this to get the offset of its input picture, while the trackers take the
  // other field as their saliency delay. Both come from one call so that the two sides agree.
  int32_t picture = 0;
  int32_t tracking = 0;
};

// Splits the lag between the saliency node and the trackers. With a pipeline delay of 4, the
// result is {4, 0} if exposure gets saliency data and {0, 4} if it does not; the early setting
// gives {3, 1} whatever the pipeline delay is.
SaliencyDelays GetSaliencyDelays(const CameraBuild& build) {
  constexpr SaliencyDelays kEarly = {3, 1};
  const int32_t pipeline_delay = build.sensor->pipeline_delay;
  // This test comes first, so where it holds the early split wins even if exposure gets saliency
  // data. Positive offsets or a tele lens rule it out.
  if (!build.features.positive_offsets && !HasLens(build.camera_id, LensType::kTele) && kEarlySaliency.Get()) {
    return kEarly;
  }
  // Exposure decides on frames that the sensor has yet to take.
  return GivesSaliencyToExposure(build) ? SaliencyDelays{pipeline_delay, 0} : SaliencyDelays{0, pipeline_delay};
}

RoiTrackingOperationMode GetTrackingMode(const CameraBuild& build) {
  using enum RoiTrackingOperationMode;
  // The clamp comes before the cast so that a stray property value still yields a mode in range:
  // -1 becomes 0, and anything too large becomes kSelfTestDualInstances. A mode added after that
  // one would be out of reach until the bound is changed.
  const auto mode = static_cast<RoiTrackingOperationMode>(
      std::clamp(kRoiTrackingOperationMode.Get(), 0, static_cast<int32_t>(kSelfTestDualInstances)));
  // The saliency self-test has nothing to work on where the saliency node is not made, so it falls
  // back to normal operation.
  return mode == kSelfTestSaliency && !build.features.saliency ? kNormalOperation : mode;
}

// Gathers what one tracker needs to know, from the build and from who starts it. The trackers of
// one camera differ in their initiator, number of pictures, operation mode and delays; the rest is
// the same for all of them.
RoiTrackingNodeSpec MakeTrackingSpec(const CameraBuild& build, RoiTrackingInitiator initiator) {
  const bool for_zoom = initiator == RoiTrackingInitiator::kAiZoom;
  const bool stabilised = build.stages.stabilises();
  const bool has_back_end = build.streams.HasYuvOrJpegOutput();
  // Exposure waits for the trackers, and decides on frames that the sensor has yet to take.
  const int32_t pipeline_delay = build.sensor->pipeline_delay;
  // Focus and exposure trackers get their config and pictures delayed by the pipeline; the other
  // two work with no such delay.
  const bool for_3a = initiator == RoiTrackingInitiator::kAf || initiator == RoiTrackingInitiator::kAe;
  // Picks the focus tracker if the lens can focus and the exposure tracker otherwise, in step with
  // HasTracker, which leaves out the focus tracker for a fixed lens. The processed flag is delayed
  // for the picked one alone.
  const bool follows_application =
      initiator == (build.features.lens_af_capable ? RoiTrackingInitiator::kAf : RoiTrackingInitiator::kAe);
  // The camera's characteristics must list at least one lens, as the focal length is that of the
  // first. A missing vendor entry for touch tracking counts as false. The crop from RAW to YUV is
  // used only if the pictures are stabilised and there is a YUV or JPEG output.
  return {
      .camera_id = build.camera_id,
      .logical_camera_id = build.logical_camera_id,
      .initiator = initiator,
      .batch_size = build.batch_size,
      .number_of_frame_inputs = for_zoom ? 1 : std::clamp(kTrackingPictures.Get(), kIspDelay, kMaxTrackingPictures),
      .operation_mode = for_zoom ? RoiTrackingOperationMode::kNormalOperation : GetTrackingMode(build),
      .config_delay = for_3a ? pipeline_delay : 0,
      .picture_delay = for_3a ? pipeline_delay : 0,
      .processed_flag_delay = follows_application ? pipeline_delay : 0,
      .use_scaler_crop = build.stages.scaler_requests,
      .focal_length = static_cast<float>(build.characteristics().lens_infos.front().focal_length),
      .sensor_width = build.sensor->static_properties->physical_size_mm[0],
      .takes_requests = build.options.app_info == AppType::kFirstPartyCamera &&
                        build.characteristics().vendor.hal_touch_roi_tracking.value_or(false),
      .use_eis_crop_roi = stabilised && kEnable3aCropRoi.Get(),
      .apply_eis_crop_conversion = build.stages.eis,
      .use_preview_warp_mesh = stabilised && build.stages.mesh_warp,
      .use_raw_to_yuv_crop = stabilised && has_back_end,
      .isp_pipeline_delay = kIspDelay,
      .saliency_delay = GetSaliencyDelays(build).tracking,
  };
}

// Makes one tracker and connects what all of them share. The config and data signals come from the
// table row, so a new tracker needs a row and its signals but no new code here.
StatusOr<RoiTrackingNode*> AddTracker(CameraBuild& build, const Tracker& tracker) {
  const RoiTrackingNodeSpec spec = MakeTrackingSpec(build, tracker.initiator);
  ASSIGN_OR_RETURN(auto* const node,
                   build.Add(RoiTrackingNode::Make(build.Name(tracker.suffix), build.device_context, spec)));
  node->sensor_mode().Set(build.sensor_mode());
  // The size before the warp matters only to a tracker that uses the warp mesh, so the port is
  // left alone for the others.
  if (spec.use_preview_warp_mesh) node->pre_warp_image_size().Follow(build.isp->final_image_size());
  CameraSignals& s = build.signals;
  Consume({
      {node->roi_tracking_request(), s.request},
      {node->dpm_mode(), s.dpm_mode},
      {node->scaler_crop(), s.scaler_crop},
  });
  // AddSaliency reads this same analysis picture and gives it its size from the saliency node, so
  // a change of size there changes what the trackers see.
  Connect(node->yuv_image(), build.isp->GetAnalysisImage(YuvOutputUse::kSceneAnalysis));
  // The check is needed because a null member pointer must not be applied. The row without a
  // config signal is the one that takes its config from the request.
  if (tracker.config != nullptr) (s.*tracker.config).AddInput(node->roi_tracking_config());
  (s.*tracker.data).SetOutput(node->roi_tracking_data());
  return node;
}

void WireApplicationTracker(CameraBuild& build, RoiTrackingNode& node) {
  CameraSignals& s = build.signals;
  Consume({
      {node.saliency_data(), s.saliency_data},
      {node.sensor_frame_properties(), s.sensor_properties},
      {node.shutter_notification(), s.shutter_notification},
      {node.eis_crop_roi(), s.stabilisation_result},
      {node.current_frame_eis_crop_roi(), s.stabilisation_result},
      {node.roi_tracking_warp_mesh(), s.preview_warp_mesh},
      {node.preview_warp_mesh(), s.preview_warp_mesh},
      {node.raw_to_yuv_crop(), s.raw_to_yuv_crop},
      {node.current_frame_raw_to_yuv_crop(), s.raw_to_yuv_crop},
      {node.metadata_result_request(), s.request},
      {node.touch_roi_tracking_data(), s.zir_roi_tracking_data},
  });
  build.metadata.AddFinal(node.metadata_result_response_metadata());
}

// Closes a loop: the node reads the zoom tracker's data, together with faces and salient regions,
// and puts out the config that the zoom tracker takes as its input. The loop runs through the two
// aizoom signals, so neither node has to know the other.
Status AddZoomConfig(CameraBuild& build) {
  // The two flags follow the features that decide whether face and saliency data are there to be
  // used. The ports below are listed whatever the flags say.
  const AiZoomRoiConfigNodeSpec spec = {.use_face_detect_data = build.features.face_detection_consumer_connection,
                                        .use_saliency_data = build.features.saliency,
                                        .batch_size = build.batch_size};
  ASSIGN_OR_RETURN(auto* const node, build.Add(AiZoomRoiConfigNode::Make(build.Name("aizoom_roi_config"),
                                                                         build.device_context, spec, build.camera_id)));
  node->active_array_size().Set(build.sensor_mode().active_array_size);
  CameraSignals& s = build.signals;
  Consume({
      {node->request(), s.request},
      {node->dpm_mode(), s.dpm_mode},
      {node->face_detect_data(), s.face_detect_data},
      {node->saliency_data(), s.saliency_data},
      {node->aizoom_roi_tracking_data(), s.aizoom_roi_tracking_data},
      {node->zir_roi_tracking_data(), s.zir_roi_tracking_data},
  });
  s.aizoom_roi_tracking_config.SetOutput(node->roi_tracking_config());
  return OkStatus();
}

// Copies the streams out of the configuration's map and drops their ids, since the face detection
// spec takes a plain list.
std::vector<StreamInfo> GetStreams(const CameraBuild& build) {
  std::vector<StreamInfo> streams;
  for (const auto& [id, stream] : build.graph_configuration.streams()) streams.push_back(stream);
  return streams;
}

}  // namespace

Status AddFaceDetection(CameraBuild& build) {
  const GenericSubgraphOptions& options = build.options;
  // When it is off, the face data signal gets no output from here. Nodes that read faces therefore
  // have flags of their own, set from the face_detection_consumer_connection feature.
  if (!options.face_detection_enabled) return OkStatus();
  const auto& previews = build.streams.yuv.preview_stream_output_specs;
  // The binding names the two physical sides of the sensor in millimetres, width first. They are
  // not pixel sizes; those are set on the node's ports further down.
  const auto& [sensor_width, sensor_height] = build.sensor->static_properties->physical_size_mm;
  // The aspect ratio is that of the last preview stream, or none if there is no preview, since
  // back() must not be called on an empty list. Fake results replace real ones in rear wide
  // portrait mode or if the bypass setting asks for them.
  FaceDetectionNodeSpec spec = {
      .camera_id = build.camera_id,
      .focal_length = build.characteristics().lens_infos.front().focal_length,
      .sensor_size = {sensor_width, sensor_height},
      .frame_rate = build.fps_range,
      .batch_size = build.batch_size,
      .aspect_ratio = previews.empty() ? std::nullopt : std::optional(previews.back().size),
      .streams = GetStreams(build),
      .engine_cache_size = kFaceDetectionEngineCacheSize.Get(),
      .produce_fake_results = options.rear_wide_portrait_mode || GetNodeBypassSettings().bypass_face_ssd_processor,
      .enable_dump_output = build.config.cam_data_dump.any(),
      .use_ae_frame_data = true,
  };
  ASSIGN_OR_RETURN(
      auto* const node,
      build.Add(FaceDetectionNode::Make(build.Name("face_detection"), build.device_context, std::move(spec))),
      "Error making face_detection_node");
  // The node is told two sizes, that of the binned sensor for its output and that of the active
  // array of the chosen sensor mode. They can differ, so one must not stand in for the other.
  node->output_size().Set(build.binned_sensor_size());
  node->active_array_size().Set(build.sensor_mode().active_array_size);
  CameraSignals& s = build.signals;
  Consume({
      {node->request(), s.request},
      {node->shutter(), s.shutter_notification},
      {node->ae_frame_data(), s.ae_data},
      {node->dpm_mode(), s.dpm_mode},
  });
  // Scene detection reads the same picture, and AddSceneDetection is where its size is assigned.
  Connect(node->image(), build.isp->GetAnalysisImage(YuvOutputUse::kFaceDetection));
  s.face_detect_data.SetOutput(node->face_detect_data());
  // The same output serves twice: the signal carries it to other nodes of the graph, and the final
  // metadata takes it into the results.
  build.metadata.AddFinal(node->face_detect_data());
  build.dumps.Add(DumpInput::kFaceDetection, node->dump_data());
  return OkStatus();
}

Status AddSegmentation(CameraBuild& build) {
  const GenericSubgraphOptions& options = build.options;
  if (!options.segmentation_enabled) return OkStatus();
  constexpr int32_t kMasks = 10;
  // The node gets a pool of ten masks to put its results in. It is made first because the node
  // takes ownership of it through the move below.
  ASSIGN_OR_RETURN(auto allocator, build.MakeRecycler("segmentation", kMasks, {.clear_proxy_option = true}),
                   "Failed to create RecyclingAllocator for SegmentationNode");
  // The window skip equals the batch size, so it grows with the number of frames handled together.
  // With a video stream the choice of CPU is left open; without one the node is put on a big core.
  const SegmentationNodeOptions node_options = {
      .use_face_detection = build.features.face_detection_consumer_connection,
      .limits = {.bypass_follower = IsFirstPartyApp(options.app_info),
                 .skip_first_frame_on_quick_launch = IsFirstPartyApp(options.app_info)},
      .print_masks = build.config.segmentation_logging_enabled,
      .window_skip = build.batch_size,
      .cpu_affinity = build.streams.yuv.video_stream_output_spec ? CpuAffinity::kAuto : CpuAffinity::kBigCore,
  };
  ASSIGN_OR_RETURN(auto* const node,
                   build.Add(SegmentationNode::Make(build.Name("segmentation"), build.device_context,
                                                    std::move(allocator), node_options, build.camera_id)),
                   "error making SegmentationNode");
  node->active_array_size().Set(build.sensor_mode().active_array_size);
  CameraSignals& s = build.signals;
  Consume({
      {node->request(), s.request},
      {node->face_detection_for_segmentation(), s.face_detect_data},
      {node->dpm_mode(), s.dpm_mode},
  });
  // Unlike faces and scenes, segmentation works on the mesh picture.
  Connect(node->yuv_image(), build.isp->GetAnalysisImage(YuvOutputUse::kMesh));
  s.segmentation_mask.SetOutput(node->segmentation_mask());
  return OkStatus();
}

Status AddSceneDetection(CameraBuild& build) {
  if (!build.config.scene_detection_enabled) return OkStatus();
  constexpr int32_t kLeastRgbRevision = 5;
  constexpr int32_t kLeastBackEndRevision = 13;
  const int32_t revision = GetFeatureRevision(build.device_context);
  // Most inputs are always on; two depend on the chip. At revision 12 the back end's picture is
  // not used, and from 13 on it is, provided the build has that stage. The RGB picture needs
  // revision 5 and its property, which is off by default.
  const AutoSceneDetectionNodeSpec spec = {
      .use_dpm_mode = true,
      .use_sensor_properties = true,
      .use_shutter_notification = true,
      .use_stats = true,
      .use_ae_data = true,
      .use_face_detection = build.features.face_detection_consumer_connection,
      .use_yuv_image = true,
      .use_be_yuv_image = revision >= kLeastBackEndRevision && build.stages.uncompressed_yuv_for_didoroviz,
      .use_rgb_image = revision >= kLeastRgbRevision && kSceneRgb.Get(),
      .produce_didoroviz_result = GivesDidorovizToExposure(build),
      .write_scene_scores_metadata = IsFirstPartyApp(build.options.app_info),
      .bypass = GetNodeBypassSettings().bypass_asd,
      .input_delay = build.sensor->pipeline_delay,
  };
  ASSIGN_OR_RETURN(
      auto* const node,
      build.Add(AutoSceneDetectionNode::Make(build.Name("asd"), build.device_context, spec, build.camera_id)),
      "Error making AutoSceneDetectionNode");
  node->sensor_mode().Set(build.sensor_mode());
  // The size runs from the node to the ISP: scene detection says how large the face detection
  // picture is to be. The face detector gets the picture of that size too, so a change here
  // reaches both.
  build.isp->AssignAnalysisImageSize(YuvOutputUse::kFaceDetection, node->scaled_yuv_image_size());
  // The size and the connection go together under one condition, so that this node asks the ISP
  // for the features picture only when it will read it.
  if (spec.use_rgb_image) {
    build.isp->AssignAnalysisImageSize(YuvOutputUse::kFeatures, node->scaled_rgb_image_size());
    Connect(node->rgb_image(), build.isp->GetAnalysisImage(YuvOutputUse::kFeatures));
  }
  CameraSignals& s = build.signals;
  // The request comes from a signal of its own, asd_request, and not from the common request that
  // the face and segmentation nodes read.
  Consume({
      {node->request(), s.asd_request},
      {node->throttle_control(), s.throttle_control},
      {node->dpm_mode(), s.dpm_mode},
      {node->sensor_properties(), s.sensor_properties},
      {node->shutter_notification(), s.shutter_notification},
      {node->stats(), s.exposure_stats},
      {node->ae_data(), s.ae_data},
      {node->face_detection(), s.face_detect_data},
      {node->be_yuv_image(), s.final_yuv_image},
      {node->crop_roi(), s.crop_roi},
  });
  Connect(node->yuv_image(), build.isp->GetAnalysisImage(YuvOutputUse::kFaceDetection));
  Produce({
      {s.scene_detect_data, node->scene_detect_data()},
      {s.stage_detection_result, node->stage_detection_result()},
      {s.didoroviz_result, node->didoroviz_result()},
  });
  build.metadata.AddFinal(node->metadata());
  return OkStatus();
}

// Scene detection has to run, with faces connected, before it can say anything of the subjects.
// AddSceneDetection asks this same question to decide whether the node produces the result.
bool GivesDidorovizToExposure(const CameraBuild& build) {
  if (!build.config.scene_detection_enabled || !build.features.face_detection_consumer_connection ||
      build.options.rear_wide_portrait_mode) {
    return false;
  }
  const int32_t revision = GetFeatureRevision(build.device_context);
  // Beside RAW streams a first-party app needs revision 11 and any other app 8. At revision 9 with
  // RAW streams the answer is thus no for the former and yes for the latter; without RAW streams
  // both get it from revision 5 on.
  const bool works_beside_raw = revision >= (build.options.is_first_party() ? 11 : 8);
  return revision >= 5 && (works_beside_raw || build.streams.raw.raw_streams.empty()) && kAeDidoroviz.Get();
}

bool FindsSalientRegions(const CameraBuild& build) {
  // Every condition must hold: no high frame rate in either form, a saliency source other than 0,
  // no custom scene mode, no rear wide portrait mode, and a rear camera. The controller is looked
  // up last, so it is not asked for once another condition has failed.
  const SubgraphConfig& config = build.config;
  return !config.hfr_raw_streaming && config.hfr_level == HfrLevel::kNone && config.saliency_data_source != 0 &&
         !build.options.scene_mode_is_custom && !build.options.rear_wide_portrait_mode && IsRear(build.camera_id) &&
         build.device_context.GetController(ControllerId::kSaliency).ok();
}

bool GivesSaliencyToExposure(const CameraBuild& build) {
  // The last chips whose exposure knows nothing of it, beside RAW streams and otherwise.
  const int32_t last_without = build.streams.raw.raw_streams.empty() ? 4 : 10;
  // The comparison is strict, so the first revisions that qualify are 5 without RAW streams and 11
  // with them. At revision 8, adding a RAW stream turns the answer from yes to no, and
  // GetSaliencyDelays then may move the whole lag to the trackers.
  return build.features.saliency && GetFeatureRevision(build.device_context) > last_without && kAeSaliency.Get();
}

// The tele lens asked for here also rules out the early split in GetSaliencyDelays, so a camera
// that zooms on salient regions has a lag of one pipeline delay in all.
bool ZoomsOnSalientRegions(const CameraBuild& build) {
  return build.features.saliency && build.stages.rectiface && HasLens(build.camera_id, LensType::kTele);
}

Status AddSaliency(CameraBuild& build) {
  if (!build.features.saliency) return OkStatus();
  constexpr int32_t kResults = 30;
  // Thirty results are pooled here, against ten masks for segmentation. The node takes the pool
  // over, so nothing here may use it after the move.
  ASSIGN_OR_RETURN(auto allocator, build.MakeRecycler("saliency", kResults, {.clear_proxy_option = true}),
                   "Failed to make RecyclingAllocator for SaliencyNode");
  // The offset is the delay with its sign turned: a delay of 3 gives -3, which points to a picture
  // three batches back. The exposure flag comes from the same function that GetSaliencyDelays
  // asks, which keeps config and timing in step.
  const SaliencyNodeSpec spec = {
      .batch_size = build.batch_size,
      .use_scaler_crop = build.stages.scaler_requests,
      .use_auto_focus_request = true,
      .use_ae_saliency_config = GivesSaliencyToExposure(build),
      .use_aizoom_saliency_config = ZoomsOnSalientRegions(build),
      .input_offset = -GetSaliencyDelays(build).picture,
  };
  ASSIGN_OR_RETURN(auto* const node, build.Add(SaliencyNode::Make(build.Name("saliency"), build.device_context,
                                                                  std::move(allocator), spec, build.camera_id)));
  node->sensor_mode().Set(build.sensor_mode());
  // This node decides the size of the scene analysis picture, which the region trackers also read.
  build.isp->AssignAnalysisImageSize(YuvOutputUse::kSceneAnalysis, node->scaled_yuv_image_size());
  CameraSignals& s = build.signals;
  // Focus, exposure and zoom each have a config signal of their own, so each can ask for salient
  // regions in its own way.
  Consume({
      {node->dpm_mode(), s.dpm_mode},
      {node->sensor_properties(), s.sensor_properties},
      {node->motion_stats(), s.motion_metering_stats},
      {node->af_saliency_config(), s.af_saliency_config},
      {node->ae_saliency_config(), s.ae_saliency_config},
      {node->aizoom_saliency_config(), s.aizoom_saliency_config},
      {node->scaler_crop(), s.scaler_crop},
      {node->shutter_notification(), s.shutter_notification},
      {node->auto_focus_request(), s.af_request},
  });
  Connect(node->yuv_image(), build.isp->GetAnalysisImage(YuvOutputUse::kSceneAnalysis));
  s.saliency_data.SetOutput(node->saliency_data());
  // The results take a separate metadata output, not the data that goes to the other nodes, so a
  // change to one does not by itself reach the other.
  build.metadata.AddFinal(node->saliency_metadata());
  return OkStatus();
}

// A rear camera passes on any chip, a front camera from revision 11 on. The tracking controller
// must be present in both cases.
bool TracksRegions(const CameraBuild& build) {
  constexpr int32_t kFrontRevision = 11;  // of the first chip that tracks on front cameras
  return build.config.roi_tracking_node_enabled &&
         build.device_context.GetController(ControllerId::kRoiTracking).ok() &&
         (IsRear(build.camera_id) || GetFeatureRevision(build.device_context) >= kFrontRevision);
}

// Starts from TracksRegions, so zoom tracking cannot be on where tracking itself is off. It adds
// the rectiface stage, a tele lens, the zoom controller and a property that is on by default.
bool TracksRegionsForZoom(const CameraBuild& build) {
  return TracksRegions(build) && build.stages.rectiface && HasLens(build.camera_id, LensType::kTele) &&
         build.device_context.GetController(ControllerId::kAiZoom).ok() && kZoomTracking.Get();
}

Status AddRoiTracking(CameraBuild& build) {
  if (!build.features.roi_tracking) return OkStatus();
  // Holds the last tracker made, not the last row looked at, so a row that is skipped leaves no
  // gap in the chain. For a fixed lens without zoom tracking, the exposure tracker is linked
  // straight to the first one.
  RoiTrackingNode* previous = nullptr;
  for (const Tracker& tracker : kTrackers) {
    if (!HasTracker(build, tracker.initiator)) continue;
    ASSIGN_OR_RETURN(RoiTrackingNode* const node, AddTracker(build, tracker));
    if (previous == nullptr) WireApplicationTracker(build, *node);
    // The flag goes one way, from an earlier tracker to the next, so a later one can learn what
    // those before it did. The first tracker has no one before it.
    if (previous != nullptr) Connect(node->tracker_processed_flag_in(), previous->tracker_processed_flag_out());
    previous = node;
  }
  // HasTracker looks at this same feature, so the zoom tracker and the node that configures it are
  // made together or not at all.
  return build.features.aizoom_roi_tracking ? AddZoomConfig(build) : OkStatus();
}

}  // namespace rezaz
