/*
 * Fits images to what scalers accept: it rounds to power-of-two alignments, merges the specs of a
 * chain, picks output sizes and derives limits, centres and plain crops. The functions share no
 * state and pass plain values. SelectScalerOutputSize and ComputeCropLimits both cut an input to
 * the output's shape with FitToAspectRatio before they apply scale ratios. A bad alignment is
 * fatal in GetRoiCenter and the two step helpers, but only an error status in MergeScalerSpecs.
 */
#include "rezaz/utils/scaler/scaler_utils.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "rezaz/api/math/size_utils.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/utils/rect_utils.h"

namespace rezaz {
namespace {

using FloatRange = rezaz_api::Range<float>;

constexpr int64_t kMaxInt32 = std::numeric_limits<int32_t>::max();
constexpr float kCenterSnapPixels = 10;

void CheckAlignArguments(const char* function, float value, int32_t step, int32_t alignment) {
  CHECK_GE(value, 0) << function << " expects value to be non-negative, but got `value` = " << value;
  CHECK(IsPowerOf2(step)) << function << " expects step to be power of 2, but got `step` = " << step;
  CHECK(IsPowerOf2(alignment)) << function
                               << " expects alignment to be power of 2, but got `alignment` = " << alignment;
}

// The output extents that every input seen so far can be scaled to.
struct ExtentRange {
  // The lower end is rounded up and the upper end down, so that clamping to either keeps the
  // alignment. A 2000-wide input at ratios 0.25 to 1 allows 500 to 2000. Rounding can lift the
  // cropped extent above the input, hence the cap.
  void Tighten(float cropped_extent, int32_t input_extent, FloatRange ratio, int32_t alignment) {
    const float extent = std::min(RoundToAlignment(alignment, cropped_extent), input_extent);
    lower = std::max(lower, AlignUp(SaturatingCast<int32_t>(ratio.min * extent), alignment));
    upper = std::min(upper, AlignDown(SaturatingCast<int32_t>(ratio.max * extent), alignment));
  }
  // Inputs of very different sizes can push lower above upper, where std::clamp would be
  // undefined. Here an extent below lower then gives lower, and any other gives upper.
  int32_t Clamp(int64_t extent) const { return static_cast<int32_t>(extent < lower ? lower : std::min(extent, upper)); }

  int64_t lower = 0;
  int64_t upper = kMaxInt32;
};

// Rounds both sides, then lengthens one for as long as that brings the aspect ratio closer.
Size AlignKeepingAspectRatio(Size target, int32_t alignment) {
  const auto ratio = [](Size size) { return static_cast<double>(size.width) / size.height; };
  const auto error = [&](Size size) { return std::abs(ratio(target) - ratio(size)); };
  Size size = {RoundToAlignment(alignment, target.width), RoundToAlignment(alignment, target.height)};
  // The width grows if rounding made the shape too narrow, otherwise the height. At 16, 1920x1080
  // rounds to 1920x1088 (1.765 against 1.778); width 1936 gives 1.779 and 1952 gives 1.794, so
  // 1936x1088 wins.
  const Size step = ratio(target) > ratio(size) ? Size{alignment, 0} : Size{0, alignment};
  while (true) {
    const Size next = {size.width + step.width, size.height + step.height};
    // The negated less-than also stops on a tie and on the NaN of 0x0. A height of 0 beside a
    // positive width has an infinite error, so it grows by at least one step.
    if (!(error(next) < error(size))) return size;
    size = next;
  }
}

FloatRange LimitCropShare(float min_extent, float max_extent, float input_extent, FloatRange target) {
  const float a = min_extent / input_extent;
  const float b = max_extent / input_extent;
  return {std::max(std::min(a, b), target.min), std::min(std::max(a, b), target.max)};
}

int32_t AlignCenterCoordinate(float coordinate, int32_t image_extent, const PixelAlignment& alignment) {
  const int32_t inside = std::max(0, std::min(SaturatingCast<int32_t>(coordinate), image_extent - 1));
  // A crop's left edge is the centre minus half the size, and that half moves in steps of size /
  // 2. A centre on a multiple of the smaller of size / 2 and crop_start therefore leaves some edge
  // aligned. With {2, 4}, 2011 becomes 2012. The added 1 keeps a size alignment of 1 from giving
  // step 0.
  return inside + GetOffsetToGuaranteeAlign(inside, (alignment.size + 1) / 2, alignment.crop_start);
}

}  // namespace

int32_t RoundToAlignment(uint64_t alignment, float value) {
  // The whole part only picks the two candidates; the distances use the full value. At alignment
  // 4, 5.9 is 1.9 from 4 and 2.1 from 8, so it goes down. Negative values give 0.
  const int64_t whole = std::max(0, SaturatingCast<int32_t>(value));
  const int64_t down = AlignDown(whole, static_cast<int64_t>(alignment));
  const int64_t up = AlignUp(whole, static_cast<int64_t>(alignment));
  return static_cast<int32_t>(up <= kMaxInt32 && value - down >= up - value ? up : down);
}

int32_t GetOffsetToGuaranteeAlign(int32_t value, int32_t step, int32_t alignment) {
  CheckAlignArguments("GetOffsetToGuaranteeAlign", value, step, alignment);
  // From a multiple of the smaller power of two, whole steps can land on an aligned value. For 6
  // with step 4 and alignment 8 the rest is 2, a tie, so the offset is 2.
  const int32_t unit = std::min(step, alignment);
  const int32_t rest = value % unit;
  return rest >= unit - rest ? unit - rest : -rest;
}

std::optional<int32_t> AlignToWithStep(int32_t alignment, AlignDirection direction, int32_t step, float value) {
  CheckAlignArguments("AlignToWithStep", value, step, alignment);
  const int32_t rounded = SaturatingRound<int32_t>(value);
  if (direction == AlignDirection::kExact) return rounded % alignment == 0 ? std::optional(rounded) : std::nullopt;
  // Steps don't change the remainder by the smaller of the two: from 9, steps of 2 stay odd and
  // miss every multiple of 4.
  if (rounded % std::min(step, alignment) != 0) return std::nullopt;

  if (direction == AlignDirection::kDown) {
    // With a step no smaller than the alignment, the value is already aligned here and one step
    // keeps it so. With smaller steps, taking off 1 first makes an aligned 8 go down to 4, while 9
    // goes to 8.
    return step >= alignment ? rounded - step : static_cast<int32_t>(AlignDown(std::max(rounded, 1) - 1, alignment));
  }
  // Summed in 64 bits, since the value may have saturated at the int32_t maximum; a sum that
  // doesn't fit becomes nothing.
  const int64_t above = step >= alignment ? int64_t{rounded} + step : AlignUp(int64_t{rounded} + 1, alignment);
  return above <= kMaxInt32 ? std::optional(static_cast<int32_t>(above)) : std::nullopt;
}

StatusOr<ScalerSpec> MergeScalerSpecs(Span<const ScalerSpec> specs) {
  if (specs.empty()) return InvalidArgumentError("The scaler spec is empty");
  for (const ScalerSpec& spec : specs) {
    if (IsPowerOf2(spec.alignment.crop_start) && IsPowerOf2(spec.alignment.size)) continue;
    return InvalidArgumentErrorBuilder() << "Pixel alignment is not power of 2 in the scaler spec, " << spec.alignment;
  }
  ScalerSpec merged = specs.front();
  for (const ScalerSpec& spec : specs.subspan(1)) {
    FloatRange& ratio = merged.supported_scale_ratio;
    const FloatRange next = spec.supported_scale_ratio;
    // Compares with the intersection so far. The ends are inclusive: [0.25, 1] and [1, 2] merge to
    // [1, 1].
    if (ratio.min > next.max || ratio.max < next.min) {
      return InvalidArgumentErrorBuilder()
             << "Two supported scale ratios are not overlapped at all, " << ratio << ", " << next;
    }
    ratio = {std::max(ratio.min, next.min), std::min(ratio.max, next.max)};
    // The larger of two powers of two is a multiple of the smaller, so it suits both scalers. The
    // check above makes this hold.
    merged.alignment = {std::max(merged.alignment.crop_start, spec.alignment.crop_start),
                        std::max(merged.alignment.size, spec.alignment.size)};
  }
  return merged;
}

Size ExpandToAspectRatio(Size size, AspectRatio aspect_ratio) {
  CHECK_NE(size.width, 0);
  CHECK_NE(size.height, 0);
  CHECK_NE(aspect_ratio.numerator, 0);
  CHECK_NE(aspect_ratio.denominator, 0);
  // Cross products compare the shapes without dividing, and doubles avoid int32_t overflow. For
  // 4000x2000 and 4:3 they are 12000 and 8000: too wide, so the height becomes 12000 / 4 = 3000.
  const double scaled_width = static_cast<double>(aspect_ratio.denominator) * size.width;
  const double scaled_height = static_cast<double>(aspect_ratio.numerator) * size.height;
  if (scaled_width < scaled_height) size.width = SaturatingRound<int32_t>(scaled_height / aspect_ratio.denominator);
  if (scaled_width > scaled_height) size.height = SaturatingRound<int32_t>(scaled_width / aspect_ratio.numerator);
  return size;
}

SizeF FitToAspectRatio(SizeF size, Size reference) {
  const float ratio = static_cast<float>(reference.width) / reference.height;
  // Here the side in excess is cut: 4000x3000 for 1920x1080 becomes 4000x2250. Equal products
  // return the size untouched by any rounding.
  const float scaled_width = size.width * reference.height;
  const float scaled_height = size.height * reference.width;
  if (scaled_width < scaled_height) return {size.width, size.width / ratio};
  if (scaled_width > scaled_height) return {ratio * size.height, size.height};
  return size;
}

StatusOr<Size> SelectScalerOutputSize(Span<const Size> input_sizes, Size target, const ScalerSpec& spec,
                                      std::optional<int32_t> alignment) {
  if (target.width <= 0 || target.height <= 0) return InvalidArgumentErrorBuilder() << "Empty target size: " << target;
  const int32_t output_alignment = std::max(spec.alignment.size, alignment.value_or(1));
  ExtentRange widths, heights;
  for (const Size input : input_sizes) {
    if (input.width % spec.alignment.size != 0 || input.height % spec.alignment.size != 0) {
      return InvalidArgumentErrorBuilder() << "Input size: " << input << " is not aligned with " << spec.alignment.size;
    }
    const SizeF cropped = FitToAspectRatio(ToSizeF(input), target);
    widths.Tighten(cropped.width, input.width, spec.supported_scale_ratio, output_alignment);
    heights.Tighten(cropped.height, input.height, spec.supported_scale_ratio, output_alignment);
  }
  const Size aligned = AlignKeepingAspectRatio(target, output_alignment);
  // Each side is clamped on its own, so the shape may give way. For 320x240 from 4000x3000 at
  // ratios 0.25 to 1 and alignment 4, the lower ends are 1000 and 752, and these are the result.
  return Size{widths.Clamp(aligned.width), heights.Clamp(aligned.height)};
}

CropLimits ComputeCropLimits(Size input_size, Size output_size, FloatRange supported_scale_ratio,
                             std::optional<FloatRange> target_crop_ratio) {
  // The ratio is output over crop, so the largest ratio gives the smallest crop: a 1000x750 output
  // at 0.25 to 1 takes crops from 1000x750 to 4000x3000.
  const auto crop_at = [&](float ratio) { return SizeF{output_size.width / ratio, output_size.height / ratio}; };
  const SizeF min = crop_at(supported_scale_ratio.max);
  const SizeF max = crop_at(supported_scale_ratio.min);
  const Rect bounds(0, 0, input_size.width, input_size.height);
  if (!target_crop_ratio) return {min, max, bounds};

  const SizeF input = FitToAspectRatio(ToSizeF(input_size), output_size);
  const FloatRange width = LimitCropShare(min.width, max.width, input.width, *target_crop_ratio);
  const FloatRange height = LimitCropShare(min.height, max.height, input.height, *target_crop_ratio);
  if (width.min > width.max || height.min > height.max) {
    LOG_EVERY_N_SEC(WARNING, 2) << "Width or height limit has no intersection with defined target crop limit. "
                                << "Crop limit information: Min " << min << " Max " << max << " Input size "
                                << input_size << " Input size after aspect ratio crop " << input
                                << " Target output size " << output_size << " Target crop limit " << *target_crop_ratio;
  }
  // Turns shares back into pixels. For that 1000x750 output and a 4000x3000 input, a target of 0.5
  // to 1 raises the minimum to 2000x1500. Crossed shares are kept, so the caller sees a minimum
  // above the maximum.
  return {{input.width * width.min, input.height * height.min},
          {input.width * width.max, input.height * height.max},
          bounds};
}

RectF MakeCenteredRect(SizeF max_size, Point center, SizeF requested_size) {
  const float width = std::min(requested_size.width, max_size.width);
  const float height = std::min(requested_size.height, max_size.height);
  const float left = center.x - width / 2;
  const float top = center.y - height / 2;
  return OrderedRect(left, top, left + width, top + height);
}

Point GetRoiCenter(const RectF& roi, Size image_size, const PixelAlignment& alignment) {
  CHECK(IsPowerOf2(alignment.crop_start))
      << "GetRoiCenter expects crop_start alignment to be power of 2, but got `crop_start` = " << alignment.crop_start;
  CHECK(IsPowerOf2(alignment.size)) << "GetRoiCenter expects size alignment to be power of 2, but got `size` = "
                                    << alignment.size;
  PointF exact = {roi.left() + roi.width() * 0.5f, roi.top() + roi.height() * 0.5f};
  const PointF middle = {image_size.width * 0.5f, image_size.height * 0.5f};
  // Both axes must be close, or neither snaps. A NaN compares false, so it prevents the snap too.
  if (std::abs(exact.x - middle.x) < kCenterSnapPixels && std::abs(exact.y - middle.y) < kCenterSnapPixels) {
    exact = middle;
  }
  const Point center = {AlignCenterCoordinate(exact.x, image_size.width, alignment),
                        AlignCenterCoordinate(exact.y, image_size.height, alignment)};
  // Rounding can push a centre off the image: with {2, 4} and a width of 4000, 3999 becomes 4000.
  // It is still returned.
  if (center.x >= image_size.width) {
    LOG_EVERY_N_SEC(WARNING, 2)
        << "The width coordinate of the adjusted center exceeds the input image, valid width range is [0, "
        << image_size.width << "), but the adjusted_center_w = " << center.x;
  }
  if (center.y >= image_size.height) {
    LOG_EVERY_N_SEC(WARNING, 2)
        << "The height coordinate of the adjusted center exceeds the input image, valid height range is [0, "
        << image_size.height << "), but the adjusted_center_h = " << center.y;
  }
  return center;
}

Point GetRoiCenter(const Rect& roi, Size image_size, const PixelAlignment& alignment) {
  return GetRoiCenter(ToOrderedRectF(roi), image_size, alignment);
}

StatusOr<Rect> CropToAspectRatio(Size input_size, Size output_size, const PixelAlignment& alignment) {
  // In whole numbers: a side that comes out a hair short would lose a whole step of alignment.
  const auto side = [&](int64_t input, int64_t other_input, int64_t output, int64_t other_output) {
    // A zero output side gives a crop side of 0 and so the error below, not a division by zero.
    if (other_output <= 0) return 0;
    return static_cast<int32_t>(AlignDown(std::min(input, other_input * output / other_output), alignment.size));
  };
  const int32_t width = side(input_size.width, input_size.height, output_size.width, output_size.height);
  const int32_t height = side(input_size.height, input_size.width, output_size.height, output_size.width);
  if (width <= 0 || height <= 0) {
    return InvalidArgumentErrorBuilder() << "No crop of " << input_size << " has the aspect ratio of " << output_size
                                         << " and the alignment " << alignment;
  }
  // Rounding the margin down keeps the far edge inside: 4000x3000 cropped for 1920x1080 with {2,
  // 4} is 2248 high, starts at 376 and ends at 2624.
  const auto left = static_cast<int32_t>(AlignDown((input_size.width - width) / 2, alignment.crop_start));
  const auto top = static_cast<int32_t>(AlignDown((input_size.height - height) / 2, alignment.crop_start));
  return Rect(left, top, left + width, top + height);
}

}  // namespace rezaz
