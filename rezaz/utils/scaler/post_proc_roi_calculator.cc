/*
 * Turns the crop of a scaler request, given in fractions, into pixel regions of the image that a
 * stage receives. Calculate carries two crops along: what was requested and what may be read. The
 * request is first placed in the image, then cropped by the warp, and both are narrowed for a
 * quarter turn before the conversion to pixels. The stream operators print inputs and results for
 * logs.
 */
#include "rezaz/utils/scaler/post_proc_roi_calculator.h"

#include <string>

#include "rezaz/api/math/size_utils.h"
#include "rezaz/core/data_types/scaler_request.h"
#include "rezaz/utils/normalized_rect.h"
#include "rezaz/utils/rect_utils.h"

namespace rezaz {
namespace {

// Scaling the width by the square of height / width turns a region of the image's shape into an
// upright one, which has the image's shape again once turned. For 4000x3000 the share is 0.5625:
// 2250 columns, from 875 to 3125, by 3000 rows.
NormalizedCrop NarrowForQuarterTurn(const NormalizedCrop& crop, Size image_size) {
  const float aspect = static_cast<float>(image_size.height) / static_cast<float>(image_size.width);
  const float share = aspect * aspect;
  return ClampToFrame({crop.x() + crop.width() * ((1 - share) / 2), crop.y(), crop.width() * share, crop.height()});
}

// Rounds the start down and the size, not the far edge, up: columns 3 to 8 become 2 to 8, since
// the width of 5 grows to 6.
Rect AlignToEven(const Rect& rect) {
  const auto left = static_cast<int32_t>(AlignDown(rect.left(), 2));
  const auto top = static_cast<int32_t>(AlignDown(rect.top(), 2));
  return {left, top, static_cast<int32_t>(left + AlignUp(rect.width(), 2)),
          static_cast<int32_t>(top + AlignUp(rect.height(), 2))};
}

std::string TextOf(const std::optional<NormalizedCrop>& crop) { return crop ? crop->DebugStr() : "absent"; }

}  // namespace

PostProcRoiCalculator::PostProcRoi PostProcRoiCalculator::Calculate(const Input& input) {
  const Input::InputImageInfo& image = input.input_image_info;
  NormalizedCrop requested = input.scaler_request.crop;
  // Stays the whole image unless a warp crop or a quarter turn narrows it.
  NormalizedCrop readable;
  // A request can reach beyond what the image shows, hence the clamp.
  if (image.input_crop) requested = ClampToFrame(requested.RelativeTo(*image.input_crop));
  if (input.post_warp_crop) {
    // The warp crop counts in fractions of the request: the middle half of a middle half starts at
    // 0.25 + 0.5 * 0.25 = 0.375.
    requested = ClampToFrame(CropAgain(requested, *input.post_warp_crop));
    readable = ClampToFrame(*input.post_warp_crop);
  }
  // A half turn keeps the shape, so 180 needs no narrowing.
  if (input.crop_for_rotation && (input.scaler_request.rotation == 90 || input.scaler_request.rotation == 270)) {
    requested = NarrowForQuarterTurn(requested, image.size);
    readable = NarrowForQuarterTurn(readable, image.size);
  }

  PostProcRoi roi = {.requested_roi = NormalizedRect::ToPixelRect(requested, image.size),
                     .max_roi = NormalizedRect::ToPixelRect(readable, image.size)};
  if (image.align_to_even.value_or(false)) roi.pixel_aligned_result_roi = AlignToEven(roi.requested_roi);
  if (const auto& source = input.result_roi_source) {
    // Outside mode 0 the same fractions are scaled to crop_space_size instead of the image's size.
    roi.result_roi = source->stabilization_mode == 0 ? source->scaler_crop_region
                                                     : NormalizedRect::ToPixelRect(requested, source->crop_space_size);
  }
  return roi;
}

std::ostream& operator<<(std::ostream& os, const PostProcRoiCalculator::Input& input) {
  return os << "PostProcRoiCalculator::Input { scaler_request.crop: " << input.scaler_request.crop
            << ", PostProcRoiCalculator::Input::InputImageInfo { size: " << input.input_image_info.size
            << ", input_crop: " << TextOf(input.input_image_info.input_crop)
            << " }, post_warp_crop: " << TextOf(input.post_warp_crop)
            << ", crop_for_rotation: " << input.crop_for_rotation << " }";
}

std::ostream& operator<<(std::ostream& os, const PostProcRoiCalculator::PostProcRoi& roi) {
  os << "PostProcRoiCalculator::PostProcRoi { requested_roi: " << roi.requested_roi;
  if (roi.result_roi) os << ", result_roi: " << *roi.result_roi;
  return os << ", max_roi: " << roi.max_roi << " }";
}

}  // namespace rezaz
