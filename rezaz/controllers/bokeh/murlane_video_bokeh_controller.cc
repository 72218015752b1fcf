#include "rezaz/controllers/bokeh/murlane_video_bokeh_controller.h"

#include <algorithm>

#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/multicam/camera_fov.h"
#include "rezaz/utils/node_bypass_settings.h"

namespace rezaz {
namespace {

constexpr Property<bool> kPassThrough{"vendor.camera.debug.video_bokeh.enable_input_yuv_pass_through", false,
                                      "video bokeh sends its pictures on as they are; unset: as the device says"};

}  // namespace

MurlaneVideoBokehController::MurlaneVideoBokehController(VideoBokehOptions options)
    : options_(std::move(options)),
      passes_through_(kPassThrough.Find().value_or(options_.enable_input_yuv_pass_through)),
      is_bypassed_(NodeBypassSettings::FromProperties().bypass_video_bokeh) {
  CHECK(!options_.sizes.empty());
  if (!is_bypassed_) InitializeBokehLibrary();
}

StatusOr<std::unique_ptr<BokehContext>> MurlaneVideoBokehController::CreateContext(const CameraId& camera,
                                                                                   const BokehCamera& data,
                                                                                   Size output_resolution) {
  RETURN_IF_ERROR(GetInputSize(camera, output_resolution).status());
  auto node = nodes_.GetOrMake(0, [&](SharedBokehNode& made) {
    if (!is_bypassed_) MakeBokehNode(made);
  });
  {
    const MutexLock lock(node->mutex);
    node->state.try_emplace(NumberOf(camera), data);
  }
  return std::make_unique<MurlaneBokehContext>(std::move(node), data);
}

StatusOr<Size> MurlaneVideoBokehController::GetInputSize(const CameraId& camera, Size output_resolution) const {
  ASSIGN_OR_RETURN(const VideoBokehSizes sizes, FindSizes(output_resolution));
  const ModuleSpec& module = camera.GetModuleSpec();
  if (module.position == CameraPosition::kRear && module.lens_type == LensType::kNormal) return sizes.main_input;
  if (module.position == CameraPosition::kRear && module.lens_type == LensType::kWide) return sizes.ultrawide_input;
  return InvalidArgumentError("Only support wide and uw");
}

StatusOr<Size> MurlaneVideoBokehController::GetDepthMapSize(Size output_resolution) const {
  ASSIGN_OR_RETURN(const VideoBokehSizes sizes, FindSizes(output_resolution));
  return sizes.depth_map;
}

StatusOr<VideoBokehSizes> MurlaneVideoBokehController::FindSizes(Size output_resolution) const {
  const auto found = std::ranges::find(options_.sizes, output_resolution, &std::pair<Size, VideoBokehSizes>::first);
  if (found != options_.sizes.end()) return found->second;
  return NotFoundErrorBuilder() << "Video Bokeh sizes not configured for resolution: {width: "
                                << output_resolution.width << ", height: " << output_resolution.height << "}";
}

}  // namespace rezaz
