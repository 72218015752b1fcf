/*
 * Plain rectangle arithmetic: IntersectRects clips with ClipRect and then rebases the result,
 * while ScaleRectToSensorOutput shifts and scales without clipping.
 */
#include "rezaz/utils/three_a/algo_parsers/roi_utils.h"

#include <algorithm>

#include "rezaz/utils/rect_utils.h"

namespace rezaz {

std::optional<RectF> ClipRect(const RectF& rect, const RectF& bounds) {
  const bool overlap = rect.left() < bounds.right() && bounds.left() < rect.right() && rect.top() < bounds.bottom() &&
                       bounds.top() < rect.bottom();
  if (!overlap) return std::nullopt;
  return OrderedRect(std::max(rect.left(), bounds.left()), std::max(rect.top(), bounds.top()),
                     std::min(rect.right(), bounds.right()), std::min(rect.bottom(), bounds.bottom()));
}

std::optional<RectF> IntersectRects(const RectF& rect, const RectF& reference) {
  const std::optional<RectF> common = ClipRect(rect, reference);
  if (!common) return std::nullopt;
  const float left = common->left() - reference.left();
  const float top = common->top() - reference.top();
  return RectF(left, top, left + common->width(), top + common->height());
}

RectF ScaleRectToSensorOutput(const RectF& rect, Point binning, Point origin) {
  const float scale_x = 1.0f / std::max(binning.x, 1);
  const float scale_y = 1.0f / std::max(binning.y, 1);
  // The origin is in unbinned pixels, so it is subtracted before scaling: with binning 2 and
  // origin 100, a top of 200 becomes 50.
  const float left = (rect.left() - origin.x) * scale_x;
  const float top = (rect.top() - origin.y) * scale_y;
  // A rectangle given from 300 to 100 has a width of -200, so the right edge lands left of the
  // left one until OrderedRect swaps them.
  return OrderedRect(left, top, left + rect.width() * scale_x, top + rect.height() * scale_y);
}

}  // namespace rezaz
