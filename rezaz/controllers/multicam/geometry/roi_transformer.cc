/*
 * Maps coordinates as two independent axes, each a linear function: subtract the source origin,
 * scale, add the destination offset and a whole-pixel shift, then clamp if asked. The constructor
 * turns the transformation type into the numbers of both axes, and the transform methods only
 * apply them. Clamped and Shifted return changed copies, so one transformer can serve several
 * variants.
 */
#include "rezaz/controllers/multicam/geometry/roi_transformer.h"

#include <algorithm>
#include <cmath>

#include "rezaz/api/log/log.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/controllers/multicam/camera_fov.h"
#include "rezaz/utils/rect_utils.h"

namespace rezaz {

RoiTransformer::RoiTransformer(RoiTransformationType type, const CameraModel& source, const CameraModel& destination)
    : rounds_(type != RoiTransformationType::kFov) {
  Rect from = source.active_array_size, to = destination.active_array_size;
  if (type == RoiTransformationType::kAdjustedRegion) {
    // A camera without an adjusted region uses its whole array, with its origin or offset left at
    // 0.
    if (source.adjusted_active_region) {
      from = source.adjusted_active_region->crop_rect();
      x_.origin = from.left(), y_.origin = from.top();
    }
    if (destination.adjusted_active_region) {
      to = destination.adjusted_active_region->crop_rect();
      x_.offset = to.left(), y_.offset = to.top();
    }
  }
  x_.low = to.left(), x_.high = to.right();
  y_.low = to.top(), y_.high = to.bottom();
  if (type != RoiTransformationType::kFov) {
    x_.scale = static_cast<float>(to.width()) / from.width();
    y_.scale = static_cast<float>(to.height()) / from.height();
    return;
  }
  const auto mapping = source.camera_fov_mapping_to_others.find(destination.camera_id);
  CHECK(mapping != source.camera_fov_mapping_to_others.end())
      << "No fov mapping parameters from camera " << NumberOf(source.camera_id) << " to camera "
      << NumberOf(destination.camera_id);
  x_.scale = mapping->second.scale.x, x_.offset = mapping->second.offset.x;
  y_.scale = mapping->second.scale.y, y_.offset = mapping->second.offset.y;
}

RoiTransformer RoiTransformer::Clamped() const {
  RoiTransformer clamped = *this;
  clamped.clamps_ = true;
  return clamped;
}

RoiTransformer RoiTransformer::Shifted(Point offset) const {
  RoiTransformer shifted = *this;
  // Rounded here, so a shift moves pixels by a whole number. It replaces an earlier shift instead
  // of adding to it.
  shifted.x_.shift = std::round(x_.scale * offset.x);
  shifted.y_.shift = std::round(y_.scale * offset.y);
  return shifted;
}

float RoiTransformer::Map(const Axis& axis, float value) const {
  const float mapped = axis.scale * (value - axis.origin) + axis.offset + axis.shift;
  return clamps_ ? std::clamp<float>(mapped, axis.low, axis.high) : mapped;
}

int32_t RoiTransformer::MapToPixel(const Axis& axis, int32_t value, int32_t high) const {
  const float exact = axis.scale * (value - axis.origin) + axis.offset;
  // The shift comes after the rounding, so it moves results evenly on both sides of 0: -0.5
  // truncates to 0 and a shift of 2 gives 2, where truncating 1.5 would give 1.
  const auto pixel = SaturatingCast<int32_t>((rounds_ ? std::round(exact) : std::trunc(exact)) + axis.shift);
  return clamps_ ? std::clamp(pixel, axis.low, high) : pixel;
}

Rect RoiTransformer::TransformRect(const Rect& rect) const {
  return OrderedRect(MapToPixel(x_, rect.left(), x_.high), MapToPixel(y_, rect.top(), y_.high),
                     MapToPixel(x_, rect.right(), x_.high), MapToPixel(y_, rect.bottom(), y_.high));
}

RectF RoiTransformer::TransformRectF(const RectF& rect) const {
  return OrderedRect(Map(x_, rect.left()), Map(y_, rect.top()), Map(x_, rect.right()), Map(y_, rect.bottom()));
}

Point RoiTransformer::TransformPoint(Point point) const {
  // The high edge is exclusive for a pixel: an array 2000 wide ends at 1999, though a rectangle
  // may end at 2000.
  return {MapToPixel(x_, point.x, x_.high - 1), MapToPixel(y_, point.y, y_.high - 1)};
}

PointF RoiTransformer::TransformPointF(PointF point) const { return {Map(x_, point.x), Map(y_, point.y)}; }

bool IsAspectCloserTo4x3(Size size) {
  const float aspect = static_cast<float>(size.width) / size.height;
  // The switch lies midway, near 1.556, and a tie counts as 4:3. A 3:2 size is 0.167 from 4:3 and
  // 0.278 from 16:9.
  return std::abs(4.0f / 3 - aspect) <= std::abs(16.0f / 9 - aspect);
}

}  // namespace rezaz
