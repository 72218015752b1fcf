// The nodes that blur the background of a picture before it is warped and scaled.
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/core/bokeh/portrait_blur_node.h"
#include "rezaz/core/bokeh/video_bokeh_node.h"
#include "rezaz/core/multicam/routing/multicam_subgraph_connections.h"
#include "rezaz/core/top_level_graphs/camera_build.h"
#include "rezaz/fabric/node/node_instance_sequencer.h"
#include "rezaz/utils/node_bypass_settings.h"
#include "rezaz/utils/normalized_rect.h"

namespace rezaz {
namespace {

constexpr Property<bool> kPortraitSequencer{"vendor.camera.debug.portrait_blur.enable_node_instance_sequencer", true,
                                            "the cameras finish one portrait before any begins the next"};

constexpr int32_t kImages = 10;
constexpr Duration kFollowerTimeout = Milliseconds(66);

// What both kinds of node must know of the camera.
template <typename Spec>
Spec DescribeCamera(const CameraBuild& build) {
  const Size array = build.sensor_mode().active_array_size;
  return {
      .camera_id = build.camera_id,
      .camera = {.active_array_size = array,
                 .focal_length_mm = static_cast<float>(build.characteristics().lens_infos.front().focal_length),
                 .sensor_width_mm = build.sensor->static_properties->physical_size_mm[0],
                 .lens_facing = build.characteristics().lens.facing,
                 .color_filter_arrangement = static_cast<uint32_t>(build.sensor->color_filter_arrangement)},
      .sensor_mode_crop = NormalizedRect::ToPixelRect(build.sensor->sensor_crop, array),
      .has_dual_pd_input = PlanPhaseDetection(build).in_software,
      .has_af_input = build.features.lens_af_capable,
      .has_face_detection_input = build.features.face_detection_consumer_connection,
  };
}

void RouteVideoBokeh(CameraBuild& build, VideoBokehNode& node) {
  constexpr auto kGroup = MulticamInputPortGroupId::kVideoBokeh;
  MulticamSubgraphConnections& routing = *build.multicam_routing;
  const CameraId& camera = build.camera_id;
  routing.SetFollowerTimeout(kGroup, kFollowerTimeout);
  routing.Route(kGroup, camera, node.multicam_yuv_image(), build.signals.final_yuv_image);
  routing.Route(kGroup, camera, node.multicam_data_input(), node.multicam_data_output());
  routing.Route(kGroup, camera, node.multicam_actuator_readout_packet(), node.query_actuator_readout_packet());
  if (build.features.lens_af_capable) {
    routing.Route(kGroup, camera, node.multicam_af_data(), build.signals.af_data);
  } else {
    routing.MarkPortDisabled(kGroup, camera, node.multicam_af_data());
  }
}

}  // namespace

Status AddVideoBokeh(CameraBuild& build) {
  if (!build.options.video_bokeh_mode) return OkStatus();
  if (build.multicam_routing == nullptr) return InvalidArgumentError("Video bokeh needs a logical camera");
  auto spec = DescribeCamera<VideoBokehNodeSpec>(build);
  spec.output_size = build.streams.yuv.video_stream_output_spec->size;
  spec.video_stream_id = build.streams.yuv.video_stream_output_spec->stream_id;
  spec.is_bypassed = GetNodeBypassSettings().bypass_video_bokeh;
  spec.has_ois_input = build.features.ois;
  ASSIGN_OR_RETURN(auto allocator, build.MakeRecycler("video_bokeh", kImages),
                   "Failed to make RecyclingAllocator for VideoBokehNode");
  ASSIGN_OR_RETURN(
      auto* const node,
      build.Add(VideoBokehNode::Make(build.Name("video_bokeh"), build.device_context, spec, std::move(allocator))),
      "Error making VideoBokehNode");
  CameraSignals& s = build.signals;
  Consume({
      {node->query_request(), s.request},
      {node->query_sensor_properties(), s.sensor_properties},
      {node->query_shutter_notification(), s.shutter_notification},
      {node->request(), s.request},
      {node->dpm_mode(), s.conditional_dpm_mode},
      {node->sensor_properties(), s.sensor_properties},
      {node->shutter_notification(), s.shutter_notification},
      {node->pd_raw_buf(), s.raw_dual_pd_dma},
      {node->face_detection(), s.face_detect_data},
  });
  Connect(node->ois_sample_packet(), node->query_ois_sample_packet());
  RouteVideoBokeh(build, *node);
  s.blurred_yuv_image.SetOutput(node->yuv_image());
  return OkStatus();
}

Status AddPortraitBlur(CameraBuild& build) {
  if (!build.options.portrait_blur_node_enabled) return OkStatus();
  auto spec = DescribeCamera<PortraitBlurNodeSpec>(build);
  spec.is_bypassed = GetNodeBypassSettings().bypass_portrait_blur;
  ASSIGN_OR_RETURN(auto allocator, build.MakeRecycler("portrait_blur", kImages),
                   "Failed to make RecyclingAllocator for PortraitBlurNode");
  ASSIGN_OR_RETURN(
      auto* const node,
      build.Add(PortraitBlurNode::Make(build.Name("portrait_blur"), build.device_context, spec, std::move(allocator))),
      "Error making PortraitBlurNode");
  if (build.graph.AreNodeInstanceSequencersEnabled() && kPortraitSequencer.Get()) {
    build.graph.AddNodeInstanceSequencer(node, PortraitBlurNode::kProcessGroup, {OrderingLogicOrder::kUnordered});
  }
  LOG(INFO) << "Portrait blur node is enabled for cam" << CameraIdToString(build.camera_id);
  CameraSignals& s = build.signals;
  Consume({
      {node->request(), s.request},
      {node->dpm_mode(), s.dpm_mode},
      {node->shutter_notification(), s.shutter_notification},
      {node->pd_raw_buf(), s.raw_dual_pd_dma},
      {node->face_detection(), s.face_detect_data},
      {node->yuv_image_input(), s.final_yuv_image},
      {node->af_data(), s.af_data},
  });
  s.blurred_yuv_image.SetOutput(node->yuv_image());
  return OkStatus();
}

}  // namespace rezaz
