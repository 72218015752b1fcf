// Translates between the application's coordinates, in which the zoomed view fills the sensor's
// array, and the camera library's, which crops by android.scaler.cropRegion alone.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <utility>

#include "platform/camera_framework/hal_types.h"

namespace android::vorivu_camera_hal {

// The camera library's share of the mapping; it runs after the framework's.
class ZoomRatioMapperHwl {
 public:
  virtual ~ZoomRatioMapperHwl() = default;

  virtual void MapRequestCoordinates(CaptureRequest* /*request*/) const {}
  virtual void MapResultCoordinates(CaptureResult* result) const = 0;

  // Kept free by the framework, which never calls them.
  virtual void Reserved2() {}
  virtual bool Reserved3() const { return false; }
};

// Maps the crop region and the 3A regions by android.control.zoomRatio, which is only limited to what
// the camera offers; in results also face rectangles and landmarks. Thread-safe if `hwl` is.
class ZoomRatioMapper {
 public:
  // `hwl` may be null.
  ZoomRatioMapper(const HalCameraMetadata& characteristics, std::unique_ptr<ZoomRatioMapperHwl> hwl);

  // Before the first result: one of a logical camera's, whose own results are mapped too.
  void AddPhysicalCamera(uint32_t id, const HalCameraMetadata& characteristics);

  // Zoomed settings without a crop region get that of the whole view.
  void MapRequest(CaptureRequest* request) const;
  void MapResult(CaptureResult* result) const;

 private:
  struct ArraySize {
    int32_t width;
    int32_t height;
  };

  struct Arrays {
    explicit Arrays(const HalCameraMetadata& characteristics);
    // That to which the metadata's coordinates refer.
    std::optional<ArraySize> Of(const HalCameraMetadata& metadata) const;

    std::optional<ArraySize> active;
    std::optional<ArraySize> max_resolution;
  };

  void LimitZoom(HalCameraMetadata& settings) const;
  static void MapResultMetadata(const Arrays& arrays, HalCameraMetadata* metadata);

  const Arrays arrays_;
  std::optional<std::pair<float, float>> zoom_range_;  // unset: any
  std::map<uint32_t, Arrays> physical_arrays_;
  std::unique_ptr<ZoomRatioMapperHwl> hwl_;
};

}  // namespace android::vorivu_camera_hal
