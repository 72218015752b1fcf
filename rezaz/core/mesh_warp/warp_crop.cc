#include "rezaz/core/mesh_warp/warp_crop.h"

#include <algorithm>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/utils/normalized_rect.h"

namespace rezaz {
namespace {

Size GetLeastCrop(Size image) { return {image.width >= 3840 && image.height >= 2160 ? 512 : 128, 64}; }

bool Reaches(const Rect& rect, Size least) { return rect.width() >= least.width && rect.height() >= least.height; }

int32_t EvenBelow(int32_t value) { return value & ~1; }

// Moves it inside, and shrinks only what cannot fit.
Rect FitInto(Size image, int32_t left, int32_t top, Size size) {
  const int32_t width = std::min(EvenBelow(size.width + 1), EvenBelow(image.width));
  const int32_t height = std::min(EvenBelow(size.height + 1), EvenBelow(image.height));
  left = EvenBelow(std::clamp(left, 0, image.width - width));
  top = EvenBelow(std::clamp(top, 0, image.height - height));
  return {left, top, left + width, top + height};
}

}  // namespace

StatusOr<WarpCrop> CalculateWarpCrop(const Image& image, const ScalerRequest& request, const CameraMetadata& settings,
                                     const PixelCropRect* requested_region, StageRoiOptions options) {
  const Size least = GetLeastCrop(image.GetSize());
  WarpCrop crop = {.rect = {}, .sideband = image.GetSideband()};
  options.align_to_even = true;
  ASSIGN_OR_RETURN(auto roi, CalculateStageRoi(image, request, settings, requested_region, options));
  if (Reaches(*roi.pixel_aligned_result_roi, least)) {
    crop.sideband.warp_crop_applied = true;
  } else if (options.post_warp_crop) {
    options.post_warp_crop.reset();
    ASSIGN_OR_RETURN(roi, CalculateStageRoi(image, request, settings, requested_region, options));
  }

  const Rect& wanted = *roi.pixel_aligned_result_roi;
  Size size = {wanted.width(), wanted.height()};
  if (size.width <= 0 || size.height <= 0) return InvalidArgumentErrorBuilder() << "The crop is empty: " << wanted;
  if (!Reaches(wanted, least)) {
    size = {std::max(least.width, least.height * wanted.width() / wanted.height()),
            std::max(least.height, least.width * wanted.height() / wanted.width())};
  }
  crop.rect = FitInto(image.GetSize(), wanted.left() + (wanted.width() - size.width) / 2,
                      wanted.top() + (wanted.height() - size.height) / 2, size);
  crop.result_roi = roi.result_roi;

  crop.sideband.crop_region =
      CropAgain(crop.sideband.crop_region.value_or(NormalizedCrop()), ToFractions(crop.rect, image.GetSize()));
  return crop;
}

}  // namespace rezaz
