// FindValidRoi: a region that fits as it is stays. Otherwise the aligned crops next to it are compared, and failing
// those it is shrunk.

#include <algorithm>
#include <cmath>
#include <optional>
#include <tuple>

#include "rezaz/api/math/size_utils.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/utils/rect_utils.h"
#include "rezaz/utils/scaler/scaler_utils.h"

namespace rezaz {
namespace {

constexpr double kStandardAspectRatios[] = {1.0, 4.0 / 3, 96.0 / 65, 1.5, 16.0 / 9, 2.0};
constexpr double kAspectRatioTolerance = 0.03;
// Down stands before up, so of two equally good crops the earlier and smaller attempt wins.
constexpr AlignDirection kSearchOrder[] = {AlignDirection::kExact, AlignDirection::kDown, AlignDirection::kUp};

float SnapToStandardRatio(float ratio) {
  double nearest = kStandardAspectRatios[0];
  for (const double standard : kStandardAspectRatios) {
    if (std::abs(standard - ratio) <= std::abs(nearest - ratio)) nearest = standard;
  }
  return std::abs(nearest - ratio) < kAspectRatioTolerance ? static_cast<float>(nearest) : ratio;
}

// In a centred interval the start moves against the extent: a lower start makes it longer.
AlignDirection Opposite(AlignDirection direction) {
  if (direction == AlignDirection::kExact) return direction;
  return direction == AlignDirection::kUp ? AlignDirection::kDown : AlignDirection::kUp;
}

// Covers start up to, but not including, start + extent.
struct Interval {
  int32_t start;
  int32_t extent;
};

// The search along the width or the height.
struct Axis {
  // The interval itself, if it needs no change.
  std::optional<Interval> Keep(float start, float extent) const {
    const Interval same = {SaturatingCast<int32_t>(start), SaturatingCast<int32_t>(extent)};
    // Comparing with the converted values rejects fractions and numbers beyond the integer range.
    const bool whole = start == same.start && extent == same.extent;
    const bool aligned = same.start % alignment.crop_start == 0 && same.extent % alignment.size == 0;
    // The sum is formed in 64 bits because a saturated start or extent could overflow it. The
    // interval must also lie around the given centre.
    const bool allowed = extent >= min_extent && extent <= max_extent && start >= bounds_start &&
                         int64_t{same.start} + same.extent <= bounds_end && same.start + same.extent / 2 == center;
    return whole && aligned && allowed ? std::optional(same) : std::nullopt;
  }

  // An aligned interval whose extent is `wanted`, or the next smaller or larger one.
  std::optional<Interval> Place(float wanted, AlignDirection direction) const {
    const std::optional<int32_t> aligned = AlignToWithStep(alignment.size, direction, 1, wanted);
    if (!aligned || *aligned < 0) return std::nullopt;
    // The limits are rounded inward, the minimum up and the maximum down, so that a clamped extent
    // is aligned as well. With steps of 4, a maximum of 2250 permits 2248.
    const int64_t lowest = AlignUp(SaturatingCast<int32_t>(min_extent), alignment.size);
    const int64_t highest = AlignDown(SaturatingCast<int32_t>(max_extent), alignment.size);
    const int64_t extent = *aligned < lowest ? lowest : std::min<int64_t>(*aligned, highest);

    // An interval around the centre is preferred; one shifted to fit the bounds serves when there
    // is none. An extent of 0 or less means that no aligned size fits.
    const Interval interval = AroundCenter(extent, direction).value_or(MovedIntoBounds(extent));
    return interval.extent > 0 ? std::optional(interval) : std::nullopt;
  }

  std::optional<Interval> AroundCenter(int64_t extent, AlignDirection direction) const {
    std::optional<int32_t> start = SaturatingCast<int32_t>(center - extent * 0.5);
    if (*start < 0) return std::nullopt;
    if (*start % alignment.crop_start != 0) {
      // A start off the grid is moved so that the extent changes in the wanted direction.
      start = AlignToWithStep(alignment.crop_start, Opposite(direction), (alignment.size + 1) / 2, *start);
      if (!start || *start < 0) return std::nullopt;
    }
    // Derived again from the start, so that both halves are equal: centre 2000 and start 1496 give
    // 1008. The result can differ from the extent asked for, which is why the limits are checked
    // after this.
    extent = 2 * (int64_t{center} - *start);
    if (extent < min_extent || extent > max_extent) return std::nullopt;
    if (*start < bounds_start || *start + extent > bounds_end) return std::nullopt;
    return Interval{*start, static_cast<int32_t>(extent)};
  }

  // Gives up the centre to stay in bounds. In 0 to 4000, an extent of 1000 around 3900 would end
  // at 4400, so it starts at 3000; around 300 it would start at -200, so it starts at 0.
  Interval MovedIntoBounds(int64_t extent) const {
    const int64_t first = AlignUp(bounds_start, alignment.crop_start);
    // Cut to what fits behind the first aligned start. This can leave nothing, which Place
    // discards.
    extent = std::min(extent, AlignDown(bounds_end - first, alignment.size));
    const int64_t centered = center - extent / 2;
    const int64_t inside = center + extent / 2 < bounds_end ? centered : bounds_end - extent;
    // Rounding down cannot push the end out of bounds, nor the start below `first`, which is
    // aligned itself.
    const int64_t start = centered <= first ? first : AlignDown(inside, alignment.crop_start);
    return {static_cast<int32_t>(start), static_cast<int32_t>(extent)};
  }

  // The longest aligned interval from `start` on that is no longer than `extent`.
  std::optional<Interval> Shrink(float start, float extent) const {
    // Rounding the start up and the extent down keeps to the region: with steps of 2 and 4, start
    // 3 and extent 1001 become 4 and 1000.
    const int64_t first = AlignUp(std::max(0, SaturatingRound<int32_t>(start)), alignment.crop_start);
    const int64_t longest =
        std::min<int64_t>(bounds_end - first, SaturatingCast<int32_t>(std::min(max_extent, extent)));
    const int64_t aligned = AlignDown(longest, alignment.size);
    if (first < bounds_start || aligned < min_extent || aligned <= 0) return std::nullopt;
    return Interval{static_cast<int32_t>(first), static_cast<int32_t>(aligned)};
  }

  // The caller's centre, which need not be the middle of the region.
  int32_t center;
  float min_extent;
  float max_extent;
  int32_t bounds_start;
  int32_t bounds_end;
  PixelAlignment alignment;
};

Rect ToRect(Interval x, Interval y) { return {x.start, y.start, x.start + x.extent, y.start + y.extent}; }

bool Contains(const Rect& outer, const Rect& inner) {
  return inner.left() >= outer.left() && inner.right() <= outer.right() && inner.top() >= outer.top() &&
         inner.bottom() <= outer.bottom();
}

// A valid crop of exactly the output's shape. The search below would cut it to the standard aspect ratio that is near.
std::optional<Rect> KeepValidRoi(const RectF& roi, Size output_size, const Axis& x, const Axis& y) {
  const auto columns = x.Keep(roi.left(), roi.width());
  const auto rows = y.Keep(roi.top(), roi.height());
  if (!columns || !rows) return std::nullopt;
  // Cross products compare the shapes exactly, without division: 2000 * 1200 equals 1500 * 1600.
  if (int64_t{columns->extent} * output_size.height != int64_t{rows->extent} * output_size.width) return std::nullopt;
  return ToRect(*columns, *rows);
}

std::optional<Rect> FindNearestAlignedRoi(const RectF& roi, double target_ratio, const Axis& x, const Axis& y,
                                          const std::optional<Rect>& containing) {
  const float ratio = SnapToStandardRatio(static_cast<float>(target_ratio));
  // The side on which the region is tight decides, and the other follows from it.
  const bool by_height = ratio - roi.width() / roi.height() <= -kAspectRatioTolerance;
  // The largest area of the wanted shape within the region. For 4:3, a region of 2000x1000 is too
  // wide, so its height decides and about 1333x1000 is wanted; for 16:9, one of 2000x1500 keeps
  // its width and gets 1125 rows.
  const SizeF wanted = by_height ? SizeF(roi.height() * ratio, roi.height()) : SizeF(roi.width(), roi.width() / ratio);

  // Smaller is better. Centred crops of about the shape come first, then those with both sides nearest to what is
  // wanted: by the shape alone a slow zoom would leap from one crop of exactly that shape to the next.
  const auto rank = [&](const Rect& crop) {
    // Tuples compare from the left and false sorts before true, hence the negations. A size error
    // counts only between crops that agree on centre and shape.
    const bool centered = crop.left() + crop.width() / 2 == x.center && crop.top() + crop.height() / 2 == y.center;
    const bool has_shape = std::abs(static_cast<float>(crop.width()) / crop.height() - ratio) < kAspectRatioTolerance;
    const float across = std::abs(crop.width() / wanted.width - 1), down = std::abs(crop.height() / wanted.height - 1);
    return std::tuple(!centered, !has_shape, std::max(across, down));
  };

  std::optional<Rect> best;
  for (const AlignDirection primary_direction : kSearchOrder) {
    const auto primary = by_height ? y.Place(roi.height(), primary_direction) : x.Place(roi.width(), primary_direction);
    if (!primary) continue;
    for (const AlignDirection direction : kSearchOrder) {
      // Follows from the side as placed, not from the region, so the shape survives a limit: if a
      // minimum raises a width of 400 to 1600, a 4:3 crop asks for 1200 rows.
      const auto secondary =
          by_height ? x.Place(primary->extent * ratio, direction) : y.Place(primary->extent / ratio, direction);
      if (!secondary) continue;
      const Rect crop = by_height ? ToRect(*secondary, *primary) : ToRect(*primary, *secondary);
      if (containing && !Contains(*containing, crop)) continue;
      // Strictly less, so a tie keeps the crop found first.
      if (!best || rank(crop) < rank(*best)) best = crop;
    }
  }
  return best;
}

// Cuts the side that is too long for the output's own ratio, without snapping to a standard one,
// and then shrinks both sides to the grid. 2000x1000 for 4:3 becomes 1333x1000 before alignment.
std::optional<Rect> FindLargestSmallerRoi(const RectF& roi, double target_ratio, const Axis& x, const Axis& y) {
  SizeF size = {roi.width(), roi.height()};
  const double excess = size.width / size.height - target_ratio;
  if (excess < -kAspectRatioTolerance) size.height = static_cast<float>(size.width / target_ratio);
  if (excess > kAspectRatioTolerance) size.width = static_cast<float>(std::trunc(target_ratio * size.height));
  // Half of what was cut goes to each side, so the smaller crop starts from the middle of the
  // region, not from the given centre.
  const auto columns = x.Shrink(roi.left() + (roi.width() - size.width) / 2, size.width);
  const auto rows = y.Shrink(roi.top() + (roi.height() - size.height) / 2, size.height);
  return columns && rows ? std::optional(ToRect(*columns, *rows)) : std::nullopt;
}

}  // namespace

// Tries three ways in order and returns the first crop found: the region unchanged, the best
// aligned neighbour, a shrunken one. Bad limits or sizes give InvalidArgument, while NotFound
// means that the input was valid but no crop fits.
StatusOr<Rect> FindValidRoi(const RectF& roi, Point center, Size output_size, const PixelAlignment& alignment,
                            const CropLimits& limits, std::optional<Rect> containing) {
  const auto& [min, max, bounds] = limits;
  // Checked first because the clamping in Place presumes a minimum that does not exceed the
  // maximum.
  const bool feasible = min.width <= max.width && min.height <= max.height && min.width <= bounds.width() &&
                        min.height <= bounds.height();
  if (!feasible) return InvalidArgumentError("The crop limits are infeasible.");
  // Written as a negation so that NaN, for which each comparison is false, is refused too. It also
  // keeps the divisions by height below from meeting zero.
  if (!(roi.width() > 0 && roi.height() > 0) || output_size.width <= 0 || output_size.height <= 0) {
    return InvalidArgumentErrorBuilder() << "The ROI " << roi << " or the output size " << output_size << " is empty.";
  }

  const Axis x = {center.x, min.width, max.width, bounds.left(), bounds.right(), alignment};
  const Axis y = {center.y, min.height, max.height, bounds.top(), bounds.bottom(), alignment};
  const double ratio = static_cast<double>(output_size.width) / output_size.height;
  if (const auto crop = KeepValidRoi(roi, output_size, x, y); crop && (!containing || Contains(*containing, *crop))) {
    return *crop;
  }
  if (const auto crop = FindNearestAlignedRoi(roi, ratio, x, y, containing)) return *crop;
  if (const auto crop = FindLargestSmallerRoi(roi, ratio, x, y)) return *crop;
  return NotFoundError("Cannot find a valid ROI for the input ROI.");
}

StatusOr<Rect> FindValidRoi(const Rect& roi, Point center, Size output_size, const PixelAlignment& alignment,
                            const CropLimits& limits, std::optional<Rect> containing) {
  // Whole pixels take the same path as fractions, so both overloads follow the same rules.
  return FindValidRoi(ToOrderedRectF(roi), center, output_size, alignment, limits, containing);
}

}  // namespace rezaz
