/*
 * Converts crop regions, metering regions and faces between the coordinates of the zoomed view and
 * those of the whole pixel array. `MapRequest` limits the ratio and then divides distances from
 * the centre by it; `MapResult` multiplies them by it, for the logical camera and for each known
 * physical one. Metadata without a usable ratio, or with a ratio of 1, keeps its coordinates. The
 * `hwl_` hook, if there is one, runs last in both directions, whether or not anything was mapped.
 */
#include "platform/camera_framework/zoom_ratio_mapper.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <utility>
#include <vector>

#include "platform/android/metadata/camera_metadata_tags.h"

namespace android::vorivu_camera_hal {
namespace {

// x' = scale * x + offset along one axis, kept inside the array, or as far around it as `margin` says.
struct AxisMap {
  double scale;
  double offset;
  int32_t extent;
  double margin = 0;

  int32_t operator()(double x) const {
    // Clamped before rounding, so that a far-off coordinate ends at the edge instead of
    // overflowing the int32_t.
    return std::lround(std::clamp<double>(scale * x + offset, -margin, extent + margin));
  }
};

struct PlaneMap {
  AxisMap x;
  AxisMap y;
};

// Zooming keeps the centre in its place.
AxisMap ScaleAboutCentre(double scale, int32_t extent) {
  // The offset makes extent / 2 map to itself. Scale 2 over 4000 gives offset -2000, so 1000
  // becomes 0 and 3000 becomes 4000.
  return {.scale = scale, .offset = (1 - scale) * extent / 2, .extent = extent};
}

// Below ratio 1 a logical camera shows more than the array that its coordinates count in.
AxisMap Unzoom(double zoom, int32_t extent) {
  constexpr double kWidestView = 100;  // in arrays; keeps every coordinate an int32
  AxisMap map = ScaleAboutCentre(1 / zoom, extent);
  // Above ratio 1 the offset is positive and the margin 0. Ratio 0.5 over 4000 gives scale 2 and
  // offset -2000, hence a margin of 2000: the whole array maps to -2000 through 6000, which would
  // otherwise be cut back to the array.
  map.margin = std::clamp(-map.offset, 0.0, kWidestView * extent);
  return map;
}

// How a tag's values hold coordinates: records that begin with points.
struct CoordinateTag {
  uint32_t tag;
  // Counted in int32 values, whereas `points` counts the x, y pairs at the front. Whatever follows
  // them is kept as it is, such as the weight after the two corners of a metering region.
  size_t record_size;
  size_t points;
  bool zero_means_unset = false;
};

constexpr CoordinateTag kMeteringRegions[] = {
    {ANDROID_CONTROL_AE_REGIONS, 5, 2, true},
    {ANDROID_CONTROL_AF_REGIONS, 5, 2, true},
    {ANDROID_CONTROL_AWB_REGIONS, 5, 2, true},
};

// A rectangle is two corners. Landmarks are a flat list of points, so each pair is a record of its
// own.
constexpr CoordinateTag kFaces[] = {
    {ANDROID_STATISTICS_FACE_RECTANGLES, 4, 2},
    {ANDROID_STATISTICS_FACE_LANDMARKS, 2, 1},
};

void MapCoordinates(const CoordinateTag& kind, const PlaneMap& map, HalCameraMetadata& metadata) {
  const auto stored = metadata.Get<int32_t>(kind.tag);
  if (stored.empty()) return;
  std::vector<int32_t> values(stored.begin(), stored.end());
  // An incomplete record at the end is written back unmapped.
  for (size_t start = 0; start + kind.record_size <= values.size(); start += kind.record_size) {
    const std::span record(&values[start], kind.record_size);
    // Mapping would make a real region of an unset one: for a request at ratio 2 over 4000x3000,
    // its zero corners would move to 1000, 750.
    if (kind.zero_means_unset && std::ranges::all_of(record, [](int32_t v) { return v == 0; })) {
      continue;
    }
    for (size_t point = 0; point < kind.points; ++point) {
      record[2 * point] = map.x(record[2 * point]);
      record[2 * point + 1] = map.y(record[2 * point + 1]);
    }
  }
  metadata.Set<int32_t>(kind.tag, values);
}

// The crop region is left, top, width, height.
void MapCropRegion(const PlaneMap& map, HalCameraMetadata& metadata) {
  const auto crop = metadata.Get<int32_t>(ANDROID_SCALER_CROP_REGION);
  if (crop.size() != 4) return;
  const int32_t left = map.x(crop[0]);
  const int32_t top = map.y(crop[1]);
  // Edges are mapped rather than the width, so that clamping cuts the region instead of shifting
  // it. For a result at ratio 2 over 4000, left 500 and width 1000 give edges 0 and 1000, hence
  // width 1000 and not 2000. The sum is taken in double because it may exceed an int32_t.
  const int32_t right = map.x(static_cast<double>(crop[0]) + crop[2]);
  const int32_t bottom = map.y(static_cast<double>(crop[1]) + crop[3]);
  const int32_t mapped[] = {left, top, right - left, bottom - top};
  metadata.Set<int32_t>(ANDROID_SCALER_CROP_REGION, mapped);
}

void MapCropAndRegions(const PlaneMap& map, HalCameraMetadata& metadata) {
  MapCropRegion(map, metadata);
  for (const CoordinateTag& kind : kMeteringRegions) MapCoordinates(kind, map, metadata);
}

// Nothing when there is nothing to map.
std::optional<double> ZoomRatioOf(const HalCameraMetadata* metadata) {
  if (metadata == nullptr) return std::nullopt;
  const auto zoom = metadata->Get<float>(ANDROID_CONTROL_ZOOM_RATIO);
  // Ratio 1 would change nothing, and the other excluded values give no usable scale, as `Unzoom`
  // divides by the ratio.
  if (zoom.empty() || !std::isfinite(zoom[0]) || zoom[0] <= 0 || zoom[0] == 1) return std::nullopt;
  return zoom[0];
}

}  // namespace

ZoomRatioMapper::Arrays::Arrays(const HalCameraMetadata& characteristics) {
  const auto read = [&](uint32_t tag) -> std::optional<ArraySize> {
    const auto area = characteristics.Get<int32_t>(tag);  // left, top, width, height
    // Without a proper size the array stays unset, and mapping that depends on it is skipped.
    if (area.size() != 4 || area[2] <= 0 || area[3] <= 0) return std::nullopt;
    return ArraySize{area[2], area[3]};
  };
  active = read(ANDROID_SENSOR_INFO_ACTIVE_ARRAY_SIZE);
  max_resolution = read(ANDROID_SENSOR_INFO_ACTIVE_ARRAY_SIZE_MAXIMUM_RESOLUTION);
}

std::optional<ZoomRatioMapper::ArraySize> ZoomRatioMapper::Arrays::Of(const HalCameraMetadata& metadata) const {
  const auto mode = metadata.Get<uint8_t>(ANDROID_SENSOR_PIXEL_MODE);
  const bool is_max_resolution = !mode.empty() && mode[0] == ANDROID_SENSOR_PIXEL_MODE_MAXIMUM_RESOLUTION;
  // A camera that names no maximum-resolution array falls back to the active one. That may be
  // unset too, so callers must check.
  return is_max_resolution && max_resolution ? max_resolution : active;
}

ZoomRatioMapper::ZoomRatioMapper(const HalCameraMetadata& characteristics, std::unique_ptr<ZoomRatioMapperHwl> hwl)
    : arrays_(characteristics), hwl_(std::move(hwl)) {
  const auto range = characteristics.Get<float>(ANDROID_CONTROL_ZOOM_RATIO_RANGE);
  // `std::clamp` needs ordered bounds. A reversed range, or one with a NaN, is not taken over, and
  // `LimitZoom` then does nothing.
  if (range.size() == 2 && range[0] <= range[1]) zoom_range_ = {range[0], range[1]};
}

void ZoomRatioMapper::AddPhysicalCamera(uint32_t id, const HalCameraMetadata& characteristics) {
  // A second call for the same camera keeps the first arrays.
  physical_arrays_.try_emplace(id, characteristics);
}

void ZoomRatioMapper::LimitZoom(HalCameraMetadata& settings) const {
  const auto zoom = settings.Get<float>(ANDROID_CONTROL_ZOOM_RATIO);
  if (zoom.empty() || !zoom_range_) return;
  const float limited = std::clamp(zoom[0], zoom_range_->first, zoom_range_->second);
  if (limited != zoom[0]) settings.Set(ANDROID_CONTROL_ZOOM_RATIO, limited);
}

void ZoomRatioMapper::MapRequest(CaptureRequest* request) const {
  HalCameraMetadata* settings = request->settings.get();
  // Comes before the ratio is read, so that the coordinates are mapped with the ratio that the
  // settings end up with.
  if (settings != nullptr) LimitZoom(*settings);
  const auto zoom = ZoomRatioOf(settings);
  if (const auto array = zoom ? arrays_.Of(*settings) : std::nullopt) {
    // A missing crop region stands for the whole array and has to be written out for the zoom to
    // show in it: at ratio 2 over 4000x3000 it becomes 1000, 750, 2000, 1500.
    if (!settings->Contains(ANDROID_SCALER_CROP_REGION)) {
      const int32_t whole[] = {0, 0, array->width, array->height};
      settings->Set<int32_t>(ANDROID_SCALER_CROP_REGION, whole);
    }
    MapCropAndRegions({Unzoom(*zoom, array->width), Unzoom(*zoom, array->height)}, *settings);
  }
  if (hwl_ != nullptr) hwl_->MapRequestCoordinates(request);
}

void ZoomRatioMapper::MapResult(CaptureResult* result) const {
  MapResultMetadata(arrays_, result->result_metadata.get());
  // Physical metadata is scaled by the ratio it carries itself, within that camera's own arrays. A
  // camera that was not added is passed over.
  for (const auto& [camera, metadata] : result->physical_metadata) {
    const auto own = physical_arrays_.find(camera);
    if (own != physical_arrays_.end()) MapResultMetadata(own->second, metadata.get());
  }
  if (hwl_ != nullptr) hwl_->MapResultCoordinates(result);
}

void ZoomRatioMapper::MapResultMetadata(const Arrays& arrays, HalCameraMetadata* metadata) {
  const auto zoom = ZoomRatioOf(metadata);
  const auto array = zoom ? arrays.Of(*metadata) : std::nullopt;
  // Also the way out for null metadata, for which `ZoomRatioOf` yields nothing.
  if (!array) return;
  const PlaneMap map = {ScaleAboutCentre(*zoom, array->width), ScaleAboutCentre(*zoom, array->height)};
  MapCropAndRegions(map, *metadata);
  // Faces are mapped for results only; `MapRequest` leaves these tags alone.
  for (const CoordinateTag& kind : kFaces) MapCoordinates(kind, map, *metadata);
}

}  // namespace android::vorivu_camera_hal
