// Which part of a warped picture is written, for a warp that crops to what its request shows. No graph makes such a
// warp yet (MeshWarpNodeSpec::roi_crop_enabled).
#pragma once

#include <optional>

#include "rezaz/core/post_processing/stage_roi.h"

namespace rezaz {

struct WarpCrop {
  Rect rect;                            // even, and within the image
  Image::Sideband sideband;             // of the output
  std::optional<Rect> result_roi = {};  // active-array pixels
};

// A region that is too small for the engine loses its post-warp crop first, and is then enlarged about its centre.
StatusOr<WarpCrop> CalculateWarpCrop(const Image& image, const ScalerRequest& request, const CameraMetadata& settings,
                                     const PixelCropRect* requested_region, StageRoiOptions options);

}  // namespace rezaz
