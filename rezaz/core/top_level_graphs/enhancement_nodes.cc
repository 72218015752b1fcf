// The nodes that improve the finished pictures of one stream.
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/front_end/front_end_stats_controller.h"
#include "rezaz/core/blending/blending_node.h"
#include "rezaz/core/blur_refinement/blur_refinement_node.h"
#include "rezaz/core/eaf/eaf_node.h"
#include "rezaz/core/nibbe_processing/nibbe_processing_node.h"
#include "rezaz/core/top_level_graphs/camera_build.h"
#include "rezaz/core/video_esp/video_esp_node.h"
#include "rezaz/utils/normalized_rect.h"

namespace rezaz {
namespace {

// Adds the optional nodes that take in the pictures of one stream and hand on changed ones. Each
// Add function returns OkStatus at once if its feature is off; otherwise it makes its node,
// connects the signals and calls ChangePictures, which sets the node between the stream's present
// source and whoever reads the stream later. Since build.stream_outputs holds the latest source,
// several nodes on one stream form a chain in the order of the calls. The stream must have a
// source before the first of them.
constexpr int32_t kBlendingBuffers = 10;

// Needs eaf_stream_spec to be filled, which stages.eaf has to guarantee, as AddEaf tests nothing
// else. The has_ flags must agree with what the rest of the build produces, because AddEaf names
// all the signals whatever the flags say.
EafNodeSpec MakeEafSpec(const CameraBuild& build) {
  const FeatureStream& stream = *build.streams.feature.eaf_stream_spec;
  const auto& video = build.streams.yuv.video_stream_output_spec;
  const Size array = build.sensor_mode().active_array_size;
  const rezaz_api::BinningFactor& binning = build.sensor_mode().binning_factor;
  return {
      .camera_id = build.camera_id,
      .stream_id = stream.stream_id,
      .stream_size = stream.size,
      .is_video_stream = video && video->stream_id == stream.stream_id,
      .active_array_size = array,
      .sensor_mode_crop = NormalizedRect::ToPixelRect(build.sensor->sensor_crop, array),
      .binning_factor = {static_cast<uint32_t>(binning.x), static_cast<uint32_t>(binning.y)},
      .output_crop = build.output_crop,
      .has_af_input = build.features.lens_af_capable,
      .has_align_map_input = build.stages.tnr,
      .has_segmentation_input = build.options.segmentation_consumer_connection,
      .has_warp_mesh_input = build.stages.stabilises(),
      .has_face_detection_input = build.features.face_detection_consumer_connection,
  };
}

// Puts a node into the way of a stream's pictures.
void ChangePictures(CameraBuild& build, int32_t stream_id, const InputProxy& input, const OutputProxy& output) {
  const auto stream = build.stream_outputs.find(stream_id);
  // A missing stream means that the graph was built in the wrong order, so the process ends here
  // instead of dereferencing the end iterator.
  CHECK(stream != build.stream_outputs.end()) << "Nothing delivers stream " << stream_id;
  // Suppose the ISP delivers stream 3. After one call the first node reads the ISP and stream 3
  // comes from that node; after a second call the second node reads the first, and stream 3 comes
  // from the second. Swapping these two lines would feed a node with its own output.
  Connect(input, stream->second);
  stream->second = output;
}

}  // namespace

Status AddBlurRefinement(CameraBuild& build) {
  if (!build.stages.blur_refinement) return OkStatus();
  // The stage flag vouches for the spec: blur_refinement may be on only if
  // blur_refinement_stream_spec is filled.
  const BlurRefinementStreamSpec& stream = *build.streams.feature.blur_refinement_stream_spec;
  CameraSignals& s = build.signals;
  const Size array = build.sensor_mode().active_array_size;
  // has_foreground_mask is read from the signal at this moment, so whatever node produces the mask
  // must be added earlier, or this node is made without it.
  const BlurRefinementNodeSpec spec = {
      .camera_id = build.camera_id,
      .input_image_size = stream.size,
      .active_array_size = array,
      .sensor_mode_crop = NormalizedRect::ToPixelRect(build.sensor->sensor_crop, array),
      .post_crop_margin = build.output_crop.x(),
      .max_frame_rate_fps = build.fps_range.max,
      .has_foreground_mask = s.foreground_mask.HasOutput(),
      .use_10bit_pipeline = stream.is_10bit_hdr,
  };
  ASSIGN_OR_RETURN(auto* const node,
                   build.Add(BlurRefinementNode::Make(build.Name("blur_refinement"), spec, build.device_context)),
                   "Error making BlurRefinementNode");
  Consume({
      {node->request(), s.request},
      {node->eis_result(), s.stabilisation_result},
      {node->dpm_mode(), s.conditional_dpm_mode},
      {node->foreground_mask(), s.foreground_mask},
  });
  ChangePictures(build, stream.stream_id, node->image_input(), node->image_output());
  return OkStatus();
}

Status AddBlending(CameraBuild& build) {
  if (!build.options.blending_enabled) return OkStatus();
  const FeatureStream& stream = *build.streams.feature.blending_stream_spec;
  // From here on a missing controller fails the build, since blending was asked for; it is not a
  // reason to leave the node out quietly.
  ASSIGN_OR_RETURN(const auto controller, build.device_context.GetController<BlendingController>());
  ASSIGN_OR_RETURN(auto allocator, build.MakeRecycler("blending", kBlendingBuffers));
  // Face rectification has nothing to say about blending but the mask.
  const BlendingNodeSpec spec = {.stream_size = stream.size,
                                 .dual_stream_blending = controller->SupportsDualStreamBlending(),
                                 .uses_next_request = controller->NeedsNextRequest()};
  ASSIGN_OR_RETURN(auto* const node,
                   build.Add(BlendingNode::Make(build.Name("blending"), spec, build.device_context, build.camera_id,
                                                std::move(allocator))),
                   "Error making blending_node");
  CameraSignals& s = build.signals;
  // The node reads its own signal back: the output set here is the one that blending_signal()
  // consumes in the list below.
  s.blending_signal.SetOutput(node->blending_signal_output());
  Consume({
      {node->signal_request(), s.request},
      {node->process_next_request(), s.request},
      {node->process_request(), s.request},
      {node->dpm_mode(), s.dpm_mode},
      {node->conditional_dpm_mode(), s.conditional_dpm_mode},
      {node->blending_mask(), s.blending_mask},
      {node->blending_signal(), s.blending_signal},
  });
  ChangePictures(build, stream.stream_id, node->yuv_image(), node->yuv_image_output());
  return OkStatus();
}

Status AddNibbeProcessing(CameraBuild& build) {
  if (!build.options.nibbe_processing_enabled) return OkStatus();
  // The stream is that of blending, though the switch is another. So blending_stream_spec must be
  // filled even with blending off, and with both on, the order of the two Add calls decides which
  // node gets the pictures first.
  const FeatureStream& stream = *build.streams.feature.blending_stream_spec;
  ASSIGN_OR_RETURN(auto* const node,
                   build.Add(NibbeProcessingNode::Make(build.Name("nibbe_processing"), stream.size,
                                                       build.device_context, build.camera_id)),
                   "Error making nibbe_processing_node");
  CameraSignals& s = build.signals;
  Consume({
      {node->request(), s.request},
      {node->dpm_mode(), s.dpm_mode},
      {node->conditional_dpm_mode(), s.conditional_dpm_mode},
  });
  ChangePictures(build, stream.stream_id, node->input_image(), node->output_image());
  return OkStatus();
}

Status AddEaf(CameraBuild& build) {
  constexpr int32_t kMotionMaps = 10;
  if (!build.stages.eaf) return OkStatus();
  // The spec is made only after the test of the stage, because MakeEafSpec dereferences the stream
  // without a test.
  const EafNodeSpec spec = MakeEafSpec(build);
  ASSIGN_OR_RETURN(auto allocator, build.MakeRecycler("eaf", kMotionMaps),
                   "Failed to make RecyclingAllocator for EafNode");
  ASSIGN_OR_RETURN(auto* const node,
                   build.Add(EafNode::Make(build.Name("eaf"), spec, build.device_context, std::move(allocator))),
                   "Error making EafNode");
  // The size of the align map is tied to the ISP's final image size by a port and is not part of
  // the spec.
  node->align_map_image_size().Follow(build.isp->final_image_size());
  CameraSignals& s = build.signals;
  Consume({
      {node->request(), s.request},
      {node->shutter_notification(), s.shutter_notification},
      {node->raw_to_yuv_crop(), s.raw_to_yuv_crop},
      {node->af_data(), s.af_data},
      {node->focus_type(), s.focus_type},
      {node->warp_mesh(), s.video_warp_mesh},
      {node->face_detection(), s.face_detect_data},
      {node->segmentation_mask(), s.segmentation_mask},
      {node->align_map(), s.align_map},
  });
  // This is a second picture beside the stream's own: the ISP's analysis image for the mesh. The
  // pictures to be changed arrive through ChangePictures below.
  Connect(node->yuv_image(), build.isp->GetAnalysisImage(YuvOutputUse::kMesh));
  ChangePictures(build, spec.stream_id, node->image_input(), node->image_output());
  return OkStatus();
}

Status AddVideoEsp(CameraBuild& build) {
  const std::optional<FeatureStream>& stream = build.streams.feature.video_denoise_stream;
  // Here the stream itself is the switch, together with the property; testing it first is what
  // permits the dereferences below.
  if (!stream || !kEnableVideoSwDenoise.Get()) return OkStatus();
  LOG(INFO) << "Video ESP stream ID: " << stream->stream_id;
  ASSIGN_OR_RETURN(auto* const node,
                   build.Add(VideoEspNode::Make(build.Name("video_esp"), build.device_context,
                                                {stream->size, build.camera_id, build.node_camera()})),
                   "Error making VideoEspNode");
  CameraSignals& s = build.signals;
  // Unlike the other nodes here, this one also reads the final metadata.
  Consume({{node->request(), s.request}, {node->dpm_mode(), s.dpm_mode}, {node->metadata(), s.final_metadata}});
  ChangePictures(build, stream->stream_id, node->image_input(), node->image_output());
  return OkStatus();
}

}  // namespace rezaz
