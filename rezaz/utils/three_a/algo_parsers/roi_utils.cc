#include "rezaz/utils/three_a/algo_parsers/roi_utils.h"

#include <algorithm>

#include "rezaz/utils/rect_utils.h"

namespace rezaz {

std::optional<RectF> IntersectRects(const RectF& rect, const RectF& reference) {
  const bool overlap = rect.left() < reference.right() && reference.left() < rect.right() &&
                       rect.top() < reference.bottom() && reference.top() < rect.bottom();
  if (!overlap) return std::nullopt;
  const RectF common =
      OrderedRect(std::max(rect.left(), reference.left()), std::max(rect.top(), reference.top()),
                  std::min(rect.right(), reference.right()), std::min(rect.bottom(), reference.bottom()));
  const float left = common.left() - reference.left();
  const float top = common.top() - reference.top();
  return RectF(left, top, left + common.width(), top + common.height());
}

RectF ScaleRectToSensorOutput(const RectF& rect, Point binning, Point origin) {
  const float scale_x = 1.0f / std::max(binning.x, 1);
  const float scale_y = 1.0f / std::max(binning.y, 1);
  const float left = (rect.left() - origin.x) * scale_x;
  const float top = (rect.top() - origin.y) * scale_y;
  return OrderedRect(left, top, left + rect.width() * scale_x, top + rect.height() * scale_y);
}

}  // namespace rezaz
