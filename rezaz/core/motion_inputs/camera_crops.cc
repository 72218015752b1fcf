/*
 * Turns normalized crops into pixel rectangles of one camera and cuts a request's region to the
 * latest raw-to-YUV crop. The updates only overwrite what they are given, so FindShown() works
 * with the last crop known.
 */
#include "rezaz/core/motion_inputs/camera_crops.h"

#include <algorithm>

#include "rezaz/controllers/multicam/geometry/metadata_regions.h"
#include "rezaz/utils/normalized_rect.h"
#include "rezaz/utils/rect_utils.h"

namespace rezaz {

void CameraCrops::UpdateImage(const Image* image) {
  if (image == nullptr || !image->GetSideband().crop_region) return;
  image_ = NormalizedRect::ToPixelRect(*image->GetSideband().crop_region, frame_size_);
}

void CameraCrops::UpdateRawToYuv(const NormalizedCrop* crop) {
  if (crop != nullptr) raw_to_yuv_ = NormalizedRect::ToPixelRect(*crop, frame_size_);
}

std::optional<Rect> CameraCrops::FindShown(const std::optional<Rect>& requested) const {
  if (!requested) return std::nullopt;
  const Rect clipped(std::max(requested->left(), raw_to_yuv_.left()), std::max(requested->top(), raw_to_yuv_.top()),
                     std::min(requested->right(), raw_to_yuv_.right()),
                     std::min(requested->bottom(), raw_to_yuv_.bottom()));
  // Rectangles that merely share an edge leave no width or height, and count as not overlapping.
  return clipped.left() < clipped.right() && clipped.top() < clipped.bottom() ? std::optional(clipped) : std::nullopt;
}

std::optional<Rect> GetRequestedCrop(const CameraMetadata& request) {
  const StatusOr<Rect> crop = GetCropRegion(request);
  if (!crop.ok()) return std::nullopt;
  // A negative width puts right before left: x 100 with width -20 becomes 80 to 100.
  return OrderedRect(crop->left(), crop->top(), crop->right(), crop->bottom());
}

}  // namespace rezaz
