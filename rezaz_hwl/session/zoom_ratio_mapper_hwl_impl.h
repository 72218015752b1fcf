// Maps the vendor tags of a result that hold coordinates into the zoomed view; the framework maps the standard ones.
#pragma once

#include <optional>

#include "platform/camera_framework/zoom_ratio_mapper.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz_hwl/zch.h"

namespace rezaz {

class ZoomRatioMapperHwlImpl : public zch::ZoomRatioMapperHwl {
 public:
  // Without characteristics, or without an active array in them, results stay as they are.
  explicit ZoomRatioMapperHwlImpl(const CameraMetadata* characteristics);

  // Scales about the centre of the active array by the result's zoom ratio, and clamps to the array.
  void MapResultCoordinates(zch::CaptureResult* result) const override;

 private:
  void MapMetadata(zch::HalCameraMetadata& metadata) const;

  std::optional<Size> active_array_size_;
  std::optional<Size> max_resolution_active_array_size_;
};

}  // namespace rezaz
