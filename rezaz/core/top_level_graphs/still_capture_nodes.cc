// From the scaler's pictures of a still capture to its JPEG.
#include "rezaz/core/jpeg_compressor/jpeg_compressor_node.h"
#include "rezaz/core/top_level_graphs/camera_build.h"

namespace rezaz {

Status AddJpeg(CameraBuild& build) {
  const std::optional<int32_t>& stream_id = build.streams.blob.jpeg.jpeg_stream_id;
  if (!stream_id) return OkStatus();
  const JpegCompressorNodeOptions options = {
      .exif_flash_info = build.features.flash,
      .use_early_metadata = build.metadata.partial_results_enabled,
      .enable_cam_data_dump = build.config.cam_data_dump.any(),
  };
  ASSIGN_OR_RETURN(auto* const node, build.Add(JpegCompressorNode::Make(build.Name("jpeg"), build.device_context,
                                                                        build.graph_allocator, *stream_id, options)));
  CameraSignals& s = build.signals;
  Consume({
      {node->request(), s.request},
      {node->early_metadata(), s.early_metadata},
      {node->metadata(), s.final_metadata},
      {node->image(), s.jpeg_image},
      {node->thumbnail(), s.jpeg_thumbnail},
  });
  build.stream_outputs.emplace(*stream_id, node->jpeg());
  return OkStatus();
}

}  // namespace rezaz
