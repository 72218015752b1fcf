// From the scaler's pictures of a still capture to its JPEG.
#include "rezaz/core/hlg_to_sdr/hlg_to_sdr_node.h"
#include "rezaz/core/jpeg_compressor/jpeg_compressor_node.h"
#include "rezaz/core/snapshot_esp/snapshot_esp_node.h"
#include "rezaz/core/top_level_graphs/camera_build.h"

namespace rezaz {
namespace {

// With enhancement the thumbnail is made anew, from the enhanced picture.
Status AddUltraHdrSources(CameraBuild& build, JpegCompressorNode& compressor) {
  const auto& jpeg = build.streams.blob.jpeg;
  const std::shared_ptr<Allocator>& allocator = build.options.session_allocator;
  CameraSignals& s = build.signals;
  // An Ultra HDR stream must come with a jpeg_size, since it is dereferenced here and again for
  // the enhancer.
  ASSIGN_OR_RETURN(auto* const splitter, build.Add(HlgToSdrNode::Make(build.Name("hlg_to_sdr"), build.device_context,
                                                                      allocator, *jpeg.jpeg_size)));
  // The scaler's picture goes to the splitter instead of the compressor, which gets its SDR
  // picture, gain map and gain map metadata from the nodes made here.
  s.jpeg_image.AddInput(splitter->hlg_image());
  Connect(compressor.gainmap(), splitter->gainmap());
  Connect(compressor.gainmap_metadata(), splitter->gainmap_metadata());
  // Without the enhancer the SDR picture goes straight to the compressor, and the thumbnail comes
  // from the signal, as it does for a plain JPEG.
  if (!build.config.video_software_denoise_allowed) {
    Connect(compressor.image(), splitter->sdr_image());
    s.jpeg_thumbnail.AddInput(compressor.thumbnail());
    return OkStatus();
  }
  const SnapshotEspNodeConfig config = {
      .has_jpeg_outputs = true, .jpeg_stream_id = *jpeg.jpeg_stream_id, .jpeg_size = *jpeg.jpeg_size};
  ASSIGN_OR_RETURN(auto* const enhancer,
                   build.Add(SnapshotEspNode::Make(build.Name("snapshot_esp"), allocator, build.device_context, config,
                                                   build.camera_id)));
  Consume({{enhancer->request(), s.request}, {enhancer->metadata(), s.final_metadata}});
  // The enhancer sits on the SDR path alone, between splitter and compressor, while the gain map
  // goes round it. The thumbnail signal gets no input on this path.
  Connect(enhancer->image(), splitter->sdr_image());
  Connect(compressor.image(), enhancer->jpeg_image());
  Connect(compressor.thumbnail(), enhancer->thumbnail());
  return OkStatus();
}

}  // namespace

Status AddJpeg(CameraBuild& build) {
  const std::optional<int32_t>& stream_id = build.streams.blob.jpeg.jpeg_stream_id;
  // A capture without a JPEG stream is no error. The dereferences of the id below and in
  // AddUltraHdrSources rely on this check.
  if (!stream_id) return OkStatus();
  const JpegCompressorNodeOptions options = {
      .exif_flash_info = build.features.flash,
      .use_early_metadata = build.metadata.partial_results_enabled,
      .enable_gainmap = build.streams.blob.jpeg.is_ultrahdr,
      .enable_cam_data_dump = build.config.cam_data_dump.any(),
  };
  ASSIGN_OR_RETURN(auto* const node, build.Add(JpegCompressorNode::Make(build.Name("jpeg"), build.device_context,
                                                                        build.graph_allocator, *stream_id, options)));
  CameraSignals& s = build.signals;
  Consume({
      {node->request(), s.request},
      {node->dump_request(), s.request},
      {node->early_metadata(), s.early_metadata},
      {node->metadata(), s.final_metadata},
  });
  build.stream_outputs.emplace(*stream_id, node->jpeg());
  build.dumps.Add(DumpInput::kJpeg, node->cam_data_dump());
  // AddUltraHdrSources connects the image and thumbnail ports itself, so returning here keeps them
  // from getting a second source below.
  if (options.enable_gainmap) return AddUltraHdrSources(build, *node);
  Consume({{node->image(), s.jpeg_image}, {node->thumbnail(), s.jpeg_thumbnail}});
  return OkStatus();
}

}  // namespace rezaz
