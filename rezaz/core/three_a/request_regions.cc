#include "rezaz/core/three_a/request_regions.h"

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/log/log.h"
#include "rezaz/utils/rect_utils.h"
#include "rezaz/utils/three_a/algo_parsers/roi_mapping.h"
#include "rezaz/utils/three_a/algo_parsers/roi_utils.h"

namespace rezaz {
namespace {

// What `region` is of a rectangle of `size` at the origin, the result is of `target`.
RectF Place(const RectF& region, SizeF size, const RectF& target) {
  const auto x = [&](float value) { return target.left() + value / size.width * target.width(); };
  const auto y = [&](float value) { return target.top() + value / size.height * target.height(); };
  return OrderedRect(x(region.left()), y(region.top()), x(region.right()), y(region.bottom()));
}

}  // namespace

std::optional<RectF> ReadCropRegion(const CameraMetadata& settings) {
  const auto crop = settings.GetEntryData<int32_t>(ANDROID_SCALER_CROP_REGION);
  if (crop.size() == 4)
    return OrderedRect<float>(crop[0], crop[1], int64_t{crop[0]} + crop[2], int64_t{crop[1]} + crop[3]);
  if (crop.empty()) {
    LOG_EVERY_N_SEC(INFO, 5) << "ThreeARequestNode: Error getting SCALER_CROP_REGION metadata entry: there is none";
  } else {
    LOG_EVERY_N_SEC(WARNING, 5)
        << "ThreeARequestNode: SCALER_CROP_REGION metadata entry has wrong size. Expected: 4. Actual: " << crop.size();
  }
  return std::nullopt;
}

RectF ConvertRegionToSensorMode(const RectF& region, const RegionMapping& mapping) {
  if (!mapping.crop_region.has_value() || !mapping.eis_window.has_value()) {
    return Place(region, ToSizeF(mapping.active_array_size), GetBounds(mapping.sensor_mode_size));
  }
  const RectF& crop = *mapping.crop_region;
  const RectF& window = *mapping.eis_window;
  const std::optional<RectF> visible = IntersectRects(region, crop);
  if (!visible.has_value() || crop.width() == 0 || crop.height() == 0) {
    return {window.left(), window.top(), window.left(), window.top()};
  }
  return Place(*visible, {crop.width(), crop.height()}, window);
}

std::vector<MeteringRegion> GetMeteringRegions(Tag<int32_t> tag, const CameraMetadata& settings,
                                               const RegionMapping& mapping) {
  constexpr size_t kValuesPerRegion = 5;
  const auto values = settings.GetEntryData(tag);
  if (values.empty()) {
    LOG_EVERY_N_SEC(VERBOSE, 5) << "ThreeARequestNode: Error getting  metadata entry [" << MetadataTagToStringSafe(tag)
                                << "]: there is none";
  }
  std::vector<MeteringRegion> regions;
  for (size_t i = 0; i + kValuesPerRegion <= values.size(); i += kValuesPerRegion) {
    const RectF region = OrderedRect<float>(values[i], values[i + 1], values[i + 2], values[i + 3]);
    regions.push_back({ConvertRegionToSensorMode(region, mapping), values[i + 4]});
  }
  return regions;
}

}  // namespace rezaz
