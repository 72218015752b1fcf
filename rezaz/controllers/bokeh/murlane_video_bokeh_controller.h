#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "rezaz/controllers/bokeh/murlane_bokeh_context.h"
#include "rezaz/controllers/bokeh/video_bokeh_controller.h"

namespace rezaz {

// The pictures for one resolution of the video.
struct VideoBokehSizes {
  Size main_input;       // from the main rear camera
  Size ultrawide_input;  // from the ultra-wide one
  Size depth_map;
};

struct VideoBokehOptions {
  std::vector<std::pair<Size, VideoBokehSizes>> sizes;  // by resolution
  bool enable_input_yuv_pass_through = false;
};

// Works with the capture-pipeline library.
class MurlaneVideoBokehController : public VideoBokehController {
 public:
  // Fatal without any size.
  explicit MurlaneVideoBokehController(VideoBokehOptions options);

  std::string GetName() const override { return "MurlaneVideoBokehController"; }
  StatusOr<std::unique_ptr<BokehContext>> CreateContext(const CameraId& camera, const BokehCamera& data,
                                                        Size output_resolution) override;
  StatusOr<Size> GetInputSize(const CameraId& camera, Size output_resolution) const override;
  StatusOr<Size> GetDepthMapSize(Size output_resolution) const override;
  bool IsInputYuvPassThroughEnabled() const override { return passes_through_; }

 private:
  StatusOr<VideoBokehSizes> FindSizes(Size output_resolution) const;

  const VideoBokehOptions options_;
  const bool passes_through_;
  const bool is_bypassed_;
  SharedMurNodes<int, BokehCameras> nodes_;  // one, for all contexts
};

}  // namespace rezaz
