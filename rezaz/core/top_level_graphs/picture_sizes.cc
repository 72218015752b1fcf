#include <algorithm>
#include <cstdlib>

#include "rezaz/controllers/bokeh/portrait_blur_controller.h"
#include "rezaz/controllers/bokeh/video_bokeh_controller.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/subgraphs/camera_traits.h"
#include "rezaz/core/subgraphs/reprocessed_still.h"
#include "rezaz/core/top_level_graphs/camera_build.h"

namespace rezaz {
namespace {

// With at least `margin` pixels on every side, and the same aspect ratio.
Size Pad(Size size, int32_t margin) {
  const float scale = 1 + std::max(2.0f * margin / size.width, 2.0f * margin / size.height);
  return Size(scale * size.width, scale * size.height);
}

// The aspect ratio that wastes least of a 4:3 sensor on both pictures.
Size CommonAspect(Size reference, Size size) {
  if (reference.width == 0) return size;
  const int64_t reference_excess = 3 * int64_t{reference.width} - 4 * int64_t{reference.height};
  const int64_t excess = 3 * int64_t{size.width} - 4 * int64_t{size.height};
  if (reference_excess * excess < 0) return {4, 3};
  return std::abs(size.height * reference_excess) > std::abs(reference.height * excess) ? size : reference;
}

// What video bokeh wants of the camera; none without it.
StatusOr<std::optional<Size>> GetVideoBokehInputSize(const CameraBuild& build) {
  if (!build.options.video_bokeh_mode) return std::nullopt;
  ASSIGN_OR_RETURN(const auto controller, build.device_context.GetController<VideoBokehController>(),
                   " failed to get VideoBokehController from device_context.");
  ASSIGN_OR_RETURN(const Size size,
                   controller->GetInputSize(build.camera_id, build.streams.yuv.video_stream_output_spec->size));
  return size;
}

// The least that a portrait needs.
StatusOr<Size> GetPortraitBlurSize(const CameraBuild& build) {
  ASSIGN_OR_RETURN(const auto controller, build.device_context.GetController<PortraitBlurController>(),
                   " failed to get PortraitBlurController from device_context.");
  const auto& previews = build.streams.yuv.preview_stream_output_specs;
  return controller->GetSizeForAspectRatio(!previews.empty() && IsAbout4By3(previews.back().size));
}

}  // namespace

StatusOr<PictureSizes> DecidePictureSizes(const CameraBuild& build) {
  const ParsedStreamInfo& streams = build.streams;
  PictureSizes sizes = {.required_input = streams.max_stream_size};
  ASSIGN_OR_RETURN(const std::optional<Size> blurred_video, GetVideoBokehInputSize(build));
  // Gives what the picture must be for a stream, before the warp takes its part.
  const auto serve = [&](Size stream_size) {
    const float shown = 1 - 2 * GetStabilisationMargin(build, stream_size);
    const Size size = blurred_video.value_or(
        Size(static_cast<int32_t>(stream_size.width / shown), static_cast<int32_t>(stream_size.height / shown)));
    const Size padded = Pad(size, build.options.mesh_margin);
    sizes.isp_output = Enclosing(sizes.isp_output, padded);
    sizes.aspect_reference = CommonAspect(sizes.aspect_reference, padded);
    return size;
  };

  if (build.stages.bifurcate_streams) {
    const Size video = streams.yuv.video_stream_output_spec->size;
    sizes.stabilization_margin = GetStabilisationMargin(build, video);
    sizes.required_input = Enclosing(sizes.required_input, serve(video));
  }
  for (const ScalerOutputSpec& spec : streams.GetAllYuvOutputSpecs()) {
    if (IsReprocessedStill(build.graph_configuration, spec.stream_id, build.options.is_first_party())) continue;
    if (spec.size.area() != 0) serve(spec.size);
  }

  if (build.options.portrait_blur_node_enabled) {
    ASSIGN_OR_RETURN(const Size portrait, GetPortraitBlurSize(build));
    sizes.isp_output = Enclosing(sizes.isp_output, portrait);
  }
  if (blurred_video && HasLens(build.camera_id, LensType::kWide)) sizes.required_input = *blurred_video;

  sizes.raw_output = streams.raw.raw_stream_resolution.value_or(sizes.required_input);
  if (const auto& video = streams.yuv.vuzivaz64_video_stream_output_spec)
    sizes.isp_output = sizes.raw_output = video->size;
  return sizes;
}

}  // namespace rezaz
