#include "rezaz/utils/three_a/algo_parsers/roi_mapping.h"

#include <algorithm>
#include <cmath>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/utils/rect_utils.h"
#include "rezaz/utils/three_a/algo_parsers/roi_utils.h"

namespace rezaz {
namespace {

constexpr Size kStatsGrid = {64, 48};
constexpr int32_t kMinCellSize = 8;

// One direction of a statistics grid.
struct GridSpan {
  float start;
  int32_t cell_size;
  float extent;
};

GridSpan CenterGrid(float start, float extent, int32_t cells) {
  const int32_t cell_size = std::max(kMinCellSize, static_cast<int32_t>(extent / cells) & ~1);
  const float grid_extent = static_cast<float>(cell_size) * cells;
  return {std::trunc(std::max(0.0f, start + std::round((extent - grid_extent) * 0.5f))), cell_size, grid_extent};
}

GridSpan FitIntoImage(GridSpan span, int32_t image_size) {
  span.start = static_cast<int32_t>(std::min<float>(span.start, std::max(image_size - 1, 0))) & ~1;
  span.extent = std::min(span.extent, image_size - span.start);
  return span;
}

RectF RectFromCorners(PointF a, PointF b) { return OrderedRect(a.x, a.y, b.x, b.y); }

RectF ToRect(const GridSpan& x, const GridSpan& y) {
  return RectFromCorners({x.start, y.start}, {x.start + x.extent, y.start + y.extent});
}

PointF ToPointF(int32_t x, int32_t y) { return {static_cast<float>(x), static_cast<float>(y)}; }

}  // namespace

RectF GetBounds(Size size) { return RectFromCorners({}, ToPointF(size.width, size.height)); }

RectF ScaleRect(const RectF& rect, float factor) {
  const SizeF size = {rect.width() * factor, rect.height() * factor};
  const PointF corner = {rect.left() + (rect.width() - size.width) / 2, rect.top() + (rect.height() - size.height) / 2};
  return RectFromCorners(corner, {corner.x + size.width, corner.y + size.height});
}

bool ValidateRoiConfiguration(Size active_array_size, Point binning) {
  if (active_array_size.width < 1 || active_array_size.height < 1) {
    LOG(DEBUG) << "ValidateRoiConfiguration - neither active width or height cannot be smaller or equal to zero. "
               << active_array_size;
    return false;
  }
  if (binning.x < 1 || binning.y < 1) {
    LOG(DEBUG) << "ValidateRoiConfiguration - invalid binning factor " << binning;
    return false;
  }
  return true;
}

std::optional<RectF> GetScalerCropRegion(const CameraMetadata* metadata) {
  if (metadata == nullptr) return std::nullopt;
  const auto region = metadata->GetEntryData<int32_t>(ANDROID_SCALER_CROP_REGION);
  if (region.size() < 4) {
    LOG(DEBUG) << "Error getting ANDROID_SCALER_CROP_REGION metadata entry";
    return std::nullopt;
  }
  const PointF corner = ToPointF(region[0], region[1]);
  return RectFromCorners(corner, {corner.x + region[2], corner.y + region[3]});
}

std::optional<RectF> GetCropWindow(const std::optional<RectF>& override_window, const CameraMetadata* metadata,
                                   Size active_array_size) {
  const bool is_overridden = override_window && override_window->left() >= 0 && override_window->top() >= 0 &&
                             override_window->width() > 0 && override_window->height() > 0;
  const std::optional<RectF> window = is_overridden ? override_window : GetScalerCropRegion(metadata);
  return window ? ClipRect(*window, GetBounds(active_array_size)) : std::nullopt;
}

std::vector<MeteringRegion> ParseMeteringRegions(const CameraMetadata* metadata, uint32_t tag, bool first_only) {
  constexpr size_t kValuesPerRegion = 5;
  std::vector<MeteringRegion> regions;
  if (metadata == nullptr) return regions;
  const auto values = metadata->GetEntryData<int32_t>(tag);
  for (size_t i = 0; i + kValuesPerRegion <= values.size(); i += kValuesPerRegion) {
    regions.push_back(
        {RectFromCorners(ToPointF(values[i], values[i + 1]), ToPointF(values[i + 2], values[i + 3])), values[i + 4]});
    if (first_only) break;
  }
  return regions;
}

std::optional<float> GetRoiScaleValue(const CameraMetadata* metadata) {
  if (metadata == nullptr) return std::nullopt;
  const auto value = metadata->GetEntryData<float>(rezaz_vendor_tags::kRoiScale);
  return value.empty() ? std::nullopt : std::optional(value[0]);
}

RectF ScaleRoiByValue(std::optional<float> value, const std::optional<RectF>& roi, Point binning, Point origin,
                      const RectF& default_roi) {
  if (!value || !roi || !(*value > kMaxUnscaledRoiZoom)) return default_roi;
  return ScaleRectToSensorOutput(ScaleRect(*roi, kMaxUnscaledRoiZoom / *value), binning, origin);
}

std::optional<RectF> MapAndNormalizeToRegion(const RectF& region, const RectF& base) {
  const std::optional<RectF> inside = ClipRect(region, base);
  if (!inside || base.width() <= 0 || base.height() <= 0) {
    LOG(DEBUG) << "MapAndNormalizeToRegion: region is completely outside of the base region.";
    return std::nullopt;
  }
  return RectF((inside->left() - base.left()) / base.width(), (inside->top() - base.top()) / base.height(),
               (inside->right() - base.left()) / base.width(), (inside->bottom() - base.top()) / base.height());
}

std::optional<AeTouchRoi> ParseAeTouchRoi(const MeteringRegion& touch, const RectF& crop_window) {
  if (touch.weight == 0) return AeTouchRoi();
  const std::optional<RectF> roi = MapAndNormalizeToRegion(touch.rect, crop_window);
  if (!roi) {
    LOG(DEBUG) << "ParseAeTouchRoi - roi is completely outside of the crop window.";
    return std::nullopt;
  }
  return AeTouchRoi{.enabled = true, .roi = *roi, .weight = static_cast<float>(touch.weight)};
}

RectF MakeCenteredRect(Size full_size, Size size, Point factor) {
  const Size scaled = {size.width * factor.x, size.height * factor.y};
  const Point corner = {(full_size.width - scaled.width) / 2, (full_size.height - scaled.height) / 2};
  return RectFromCorners(ToPointF(corner.x, corner.y), ToPointF(corner.x + scaled.width, corner.y + scaled.height));
}

RectF MapActiveArrayToSensorOutput(const RectF& rect, const RectF& sensor_crop, Point binning) {
  const std::optional<RectF> inside = ClipRect(rect, sensor_crop);
  if (!inside) return {};
  return ScaleRectToSensorOutput(*inside, binning,
                                 {static_cast<int32_t>(sensor_crop.left()), static_cast<int32_t>(sensor_crop.top())});
}

RectF MapSensorOutputToActiveArray(const RectF& rect, const RectF& crop, Point binning, Point offset) {
  const auto map = [&](float x, float y) { return PointF{x * binning.x + offset.x, y * binning.y + offset.y}; };
  return ClipRect(RectFromCorners(map(rect.left(), rect.top()), map(rect.right(), rect.bottom())), crop)
      .value_or(RectF());
}

StatsGridRoi MakeStatsGridRoi(Size image_size) {
  const RectF bounds = GetBounds(image_size);
  const GridSpan x = CenterGrid(bounds.left(), bounds.width(), kStatsGrid.width);
  const GridSpan y = CenterGrid(bounds.top(), bounds.height(), kStatsGrid.height);
  return {ToRect(x, y), {x.cell_size, y.cell_size}};
}

RectF ComputeAeStatsRoi(const std::optional<RectF>& crop_window, Size output_size, Point binning, Point origin) {
  if (!crop_window) return GetBounds(output_size);
  const RectF window = ScaleRectToSensorOutput(*crop_window, binning, origin);
  return ToRect(FitIntoImage(CenterGrid(window.left(), window.width(), kStatsGrid.width), output_size.width),
                FitIntoImage(CenterGrid(window.top(), window.height(), kStatsGrid.height), output_size.height));
}

void LogRoiDebug(std::string_view label, const std::optional<RectF>& rect, RoiFrame frame) {
  constexpr std::string_view kFrameNames[] = {"[Undefined] ", "[Active Array] ", "[Sensor Output] "};
  if (!rect) {
    LOG(INFO) << "[ROI_DEBUG] " << label << " EMPTY";
    return;
  }
  LOG(INFO) << "[ROI_DEBUG] " << kFrameNames[static_cast<int>(frame)] << label << " (xywh - " << rect->left() << ", "
            << rect->top() << ", " << rect->width() << ", " << rect->height() << ")";
}

}  // namespace rezaz
