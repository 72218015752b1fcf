// The video stream that takes the back end's picture with all its bits, past warp and scalers.
#include "rezaz/core/format_converter/format_converter_node.h"
#include "rezaz/core/top_level_graphs/camera_build.h"

namespace rezaz {

Status AddFormatConverter(CameraBuild& build) {
  constexpr int32_t kImages = 10;
  if (!build.options.format_converter_enabled) return OkStatus();
  CameraSignals& s = build.signals;
  if (!s.vuzivaz64_yuv.HasOutput())
    return InvalidArgumentError("The image processor has no picture for a Vuzivaz64 stream");
  const ScalerOutputSpec& stream = *build.streams.yuv.vuzivaz64_video_stream_output_spec;
  const FormatConverterSpec spec = {.enable_output_stream_compression =
                                        IsCompressedFormat(stream.format.GetHalPixelFormat())};
  LOG(INFO) << "Making format converter node";
  LOG(INFO) << "format_converter_spec: enable_input_stream_compression = " << spec.enable_input_stream_compression
            << ", enable_output_stream_compression = " << spec.enable_output_stream_compression;
  ASSIGN_OR_RETURN(const auto allocator, build.MakeRecycler("format_converter", kImages),
                   "Failed to create RecyclingAllocator for FormatConverterNode");
  ASSIGN_OR_RETURN(auto* const node,
                   build.Add(FormatConverterNode::Make(build.Name("format_converter"), spec, build.device_context,
                                                       build.camera_id, build.batch_size, allocator)),
                   "Error making FormatConverterNode");
  node->source_image_size().Set(stream.size);
  node->yuv_output_image().port()->SetFrameworkStreamId(stream.stream_id);
  Consume({{node->request(), s.request}, {node->dpm_mode(), s.dpm_mode}, {node->yuv_image(), s.vuzivaz64_yuv}});
  build.stream_outputs.emplace(stream.stream_id, node->yuv_output_image());
  return OkStatus();
}

}  // namespace rezaz
