// Finds sizes and crops that hardware scalers accept. To crop a region for an output:
//
//   const CropLimits limits = ComputeCropLimits(input_size, output_size, spec.supported_scale_ratio);
//   const Point center = GetRoiCenter(roi, input_size, spec.alignment);
//   ASSIGN_OR_RETURN(Rect crop, FindValidRoi(roi, center, output_size, spec.alignment, limits));
//
// Regions may come from applications. An alignment or step that is no power of two is fatal.
#pragma once

#include <cstdint>
#include <optional>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/util/containers.h"
#include "rezaz/utils/scaler/scaler_spec.h"

namespace rezaz {

struct AspectRatio {
  int32_t numerator = 1;
  int32_t denominator = 1;
};

// In pixels of a scaler's input image. A valid crop lies inside the bounds and has a size between the two.
struct CropLimits {
  SizeF min_crop_size;
  SizeF max_crop_size;
  Rect bounds;
};

enum class AlignDirection : int32_t { kDown = 0, kExact = 1, kUp = 2 };

// The nearest multiple; ties go up.
int32_t RoundToAlignment(uint64_t alignment, float value);

// What to add to `value`, which is not negative, to reach the nearest multiple of the smaller of step and alignment.
int32_t GetOffsetToGuaranteeAlign(int32_t value, int32_t step, int32_t alignment);

// The rounded value if it is aligned (kExact), or else the first aligned value below or above it that whole steps
// reach; the one below may be negative. Nothing when there is none. `value` is not negative.
std::optional<int32_t> AlignToWithStep(int32_t alignment, AlignDirection direction, int32_t step, float value);

// What all of these scalers can do, for using them one after the other. InvalidArgument for none, for a bad alignment
// and for ranges without a common ratio.
StatusOr<ScalerSpec> MergeScalerSpecs(Span<const ScalerSpec> specs);

// The smallest size of that ratio that contains `size`. Fatal when any number is 0.
Size ExpandToAspectRatio(Size size, AspectRatio aspect_ratio);

// The largest size inside `size` that has the ratio of `reference`.
SizeF FitToAspectRatio(SizeF size, Size reference);

// The size nearest to the target to which every input size can be cropped and scaled. `alignment` may raise the spec's.
StatusOr<Size> SelectScalerOutputSize(Span<const Size> input_sizes, Size target, const ScalerSpec& spec,
                                      std::optional<int32_t> alignment = std::nullopt);

// `target_crop_ratio`: the share of the input, cropped to the output's aspect ratio, that a crop may have. When the
// scaler supports none of that range, the minimum comes out above the maximum.
CropLimits ComputeCropLimits(Size input_size, Size output_size, rezaz_api::Range<float> supported_scale_ratio,
                             std::optional<rezaz_api::Range<float>> target_crop_ratio = std::nullopt);

// Of the requested size, but no larger than `max_size`.
RectF MakeCenteredRect(SizeF max_size, Point center, SizeF requested_size);

// A point near the region's centre around which aligned crops exist. A centre within ten pixels of the image's becomes
// that; one outside the image moves to its edge.
Point GetRoiCenter(const RectF& roi, Size image_size, const PixelAlignment& alignment);
Point GetRoiCenter(const Rect& roi, Size image_size, const PixelAlignment& alignment);

// The aligned crop nearest to the region that has the output's aspect ratio and keeps the limits, if possible around
// `center` and inside `containing`. InvalidArgument for an empty region or output and for limits that no crop can keep;
// NotFound when the search fails.
StatusOr<Rect> FindValidRoi(const RectF& roi, Point center, Size output_size, const PixelAlignment& alignment,
                            const CropLimits& limits, std::optional<Rect> containing = std::nullopt);
StatusOr<Rect> FindValidRoi(const Rect& roi, Point center, Size output_size, const PixelAlignment& alignment,
                            const CropLimits& limits, std::optional<Rect> containing = std::nullopt);

// The largest aligned crop in the middle of the input that has the output's aspect ratio; InvalidArgument when it would
// be empty.
StatusOr<Rect> CropToAspectRatio(Size input_size, Size output_size, const PixelAlignment& alignment);

}  // namespace rezaz
