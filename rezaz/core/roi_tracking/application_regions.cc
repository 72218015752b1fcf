#include "rezaz/core/roi_tracking/application_regions.h"

#include <utility>

#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/utils/normalized_rect.h"
#include "rezaz/utils/rect_utils.h"
#include "rezaz/utils/three_a/algo_parsers/roi_utils.h"
#include "rezaz/utils/warp_mesh/roi_coord_conversion.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;
using Initiator = rezaz_api::RoiTrackingInitiator;
using Request = rezaz_api::RoiTrackingRequest;

constexpr float kLeastMeshZoom = 15;  // from here on the mesh moves a region by much of its size
constexpr float kEisCropRatio = 0.075f;

struct TrackingSource {
  Initiator initiator;
  uint32_t request_tag;
  uint32_t region_tag;
};
constexpr TrackingSource kSources[] = {
    {Initiator::kZirAf, tags::kAfRoiTrackingRequest, ANDROID_CONTROL_AF_REGIONS},
    {Initiator::kZirAe, tags::kAeRoiTrackingRequest, ANDROID_CONTROL_AE_REGIONS},
    {Initiator::kZirAwb, tags::kAwbRoiTrackingRequest, ANDROID_CONTROL_AWB_REGIONS},
};

std::optional<int32_t> GetFirstInt32(const CameraMetadata& metadata, uint32_t tag) {
  const auto entry = metadata.GetEntry(tag);
  const auto* const values = std::get_if<CameraMetadata::Entry<int32_t>>(&entry);
  return values != nullptr && !values->empty() ? std::optional((*values)[0]) : std::nullopt;
}

// None for a frame whose crop the stabiliser has not told.
std::optional<RectF> GetStabilisedRegion(const PictureGeometry& geometry, Initiator initiator) {
  if (!geometry.stabilisation) return std::nullopt;
  const EisCropRoi& crop = *geometry.stabilisation;
  const bool by_focus = initiator == Initiator::kZirAf || initiator == Initiator::kZirAfAe;
  const RectF region = crop.track_region.value_or(by_focus ? crop.crop_window : crop.margin);
  return region.width() > 0 && region.height() > 0 ? std::optional(region) : std::nullopt;
}

// None when the region is not in the picture.
std::optional<RectF> MapThroughMesh(const RectF& roi, const PictureGeometry& geometry) {
  const RectF crop = ToOrderedRectF(*geometry.scaler_crop);
  const std::optional<RectF> seen = ClipRect(roi, crop);
  if (!seen) return std::nullopt;
  const Rect sensor_crop = NormalizedRect::ToPixelRect(geometry.raw_to_yuv_crop, geometry.array_size);
  const PointF centre = {((seen->left() + seen->right()) / 2 - crop.left()) / crop.width(),
                         ((seen->top() + seen->bottom()) / 2 - crop.top()) / crop.height()};
  const Rect mapped = ConvertStabilizedRoiToInputFrame({sensor_crop.width(), sensor_crop.height()}, sensor_crop,
                                                       {geometry.scaler_crop->width(), geometry.scaler_crop->height()},
                                                       geometry.array_size, centre, {roi.width(), roi.height()},
                                                       geometry.mesh, /*use_delta_mesh=*/true, kEisCropRatio,
                                                       /*digital_zoom_only=*/true, geometry.quiet);
  return OrderedRect<float>(mapped.left() + sensor_crop.left(), mapped.top() + sensor_crop.top(),
                            mapped.right() + sensor_crop.left(), mapped.bottom() + sensor_crop.top());
}

}  // namespace

std::optional<TrackingRoi> ReadTouchRegion(const CameraMetadata& request, uint32_t tag) {
  constexpr size_t kValues = 5;  // the corners and the weight
  const auto entry = request.GetEntry(tag);
  const auto* const values = std::get_if<CameraMetadata::Entry<int32_t>>(&entry);
  if (values == nullptr || values->size() < kValues || (*values)[4] == 0) return std::nullopt;
  const CameraMetadata::Entry<int32_t>& region = *values;
  return TrackingRoi{.roi = OrderedRect<float>(region[0], region[1], region[2], region[3])};
}

std::optional<RoiTrackingConfig> ReadTrackingRequest(const CameraMetadata& request) {
  for (const TrackingSource& source : kSources) {
    const std::optional<int32_t> value = GetFirstInt32(request, source.request_tag);
    if (!value) continue;
    RoiTrackingConfig config = {.tracking_request = Request{static_cast<uint32_t>(*value)},
                                .tracking_initiator = source.initiator};
    if (source.initiator == Initiator::kZirAf && GetFirstInt32(request, tags::kAeRoiTrackingRequest)) {
      config.tracking_initiator = Initiator::kZirAfAe;
    }
    if (config.tracking_request != Request::kStart) return config;
    const std::optional<TrackingRoi> region = ReadTouchRegion(request, source.region_tag);
    if (!region) return std::nullopt;
    config.tracking_roi = {*region};
    return config;
  }
  return std::nullopt;
}

TrackingRoi MapToTrackedPicture(const TrackingRoi& roi, const PictureGeometry& geometry, Initiator initiator) {
  const std::optional<RectF> stabilised = GetStabilisedRegion(geometry, initiator);
  if (!roi.roi || !geometry.scaler_crop || !stabilised) return roi;
  const bool by_mesh = geometry.mesh != nullptr && !geometry.maps_by_crop_only && geometry.zoom_ratio >= kLeastMeshZoom;
  if (by_mesh) return {roi.id, MapThroughMesh(*roi.roi, geometry).value_or(*roi.roi)};
  return MapTrackingRoiBetweenRegions(roi, geometry.scaler_crop, stabilised, geometry.array_size,
                                      geometry.corrected_array_size);
}

TrackingRoi MapToApplication(const TrackingRoi& roi, const PictureGeometry& geometry, Initiator initiator,
                             Size view_size) {
  if (!roi.roi) return roi;
  TrackingRoi mapped = roi;
  if (geometry.mesh != nullptr) {
    mapped = ConvertUnstabilizedRoi(geometry.mesh, geometry.raw_to_yuv_crop, geometry.corrected_array_size, mapped,
                                    geometry.quiet);
  }
  if (geometry.maps_by_crop_only && geometry.stabilisation) {
    mapped = MapRoiThroughEisCrop(mapped, geometry.scaler_crop, GetStabilisedRegion(geometry, initiator),
                                  geometry.array_size, geometry.corrected_array_size);
  }
  if (geometry.scaler_crop) mapped = MapRoiIntoScalerCrop(*geometry.scaler_crop, view_size, mapped);
  return mapped;
}

}  // namespace rezaz
