/*
 * Answers a crop calculator's questions by turning a crop in sensor pixels into a request to the
 * scaler chain and asking a strategy, chosen at construction, whether and how the chain can serve
 * it. Processing tries the crop as it is, then enlarges it to the least supported size, then grows
 * it step by step until the strategy accepts it or the image ends. The scaler sizes are read anew
 * for each request, so they may become known after construction but must be there before the first
 * question.
 */
#include "rezaz/silo/hardware/socs/common/drivers/z3aa_scaler_chain/z3aa_lmp_crop_coordinator.h"

#include <algorithm>
#include <cmath>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/api/util/chip_revision.h"

namespace rezaz {
namespace {

constexpr int32_t kGrowthStep = 8;  // pixels of width

// For these revisions the crop is passed through unchanged and the default alignment is reported.
bool ChipFollowsAnyCrop() { return kChipRevision < ChipRevision::kRuzB0; }

// Around its centre; an odd pixel goes to the right or the bottom.
StatusOr<Rect> GrowCropRect(const Rect& rect, Size new_size, Size image_size) {
  // The rectangle is not shifted to stay inside: a crop close to an edge fails even if the image
  // has room on the other side.
  const int32_t left = rect.left() - ((new_size.width - rect.width()) >> 1);
  const int32_t top = rect.top() - ((new_size.height - rect.height()) >> 1);
  if (left >= 0 && top >= 0 && left + new_size.width <= image_size.width && top + new_size.height <= image_size.height)
    return Rect(left, top, left + new_size.width, top + new_size.height);
  return InvalidArgumentError(
      fmt::format("Updated crop rectange is outside sensor image size {}x{} with left {}, width {}, top {}, height {}",
                  image_size.width, image_size.height, left, new_size.width, top, new_size.height));
}

// Keeps the aspect ratio.
StatusOr<Rect> ExpandCropToMinimum(Size image_size, const Rect& crop, Size minimum) {
  // The side that falls shortest of the minimum sets the factor for both. A 400x300 crop with a
  // minimum of 800x400 has fills 0.5 and 0.75, so it doubles to 800x600.
  const float fill =
      std::min(static_cast<float>(crop.width()) / minimum.width, static_cast<float>(crop.height()) / minimum.height);
  if (fill >= 1) return crop;
  const auto expand = [factor = 1 / fill](int32_t length, int32_t least) {
    const auto expanded = static_cast<int32_t>(std::ceil(factor * length));
    // Float rounding can leave the scaled side just short of the minimum, which the extra pixel
    // makes up for.
    return expanded < least ? expanded + 1 : expanded;
  };
  return GrowCropRect(crop, {expand(crop.width(), minimum.width), expand(crop.height(), minimum.height)}, image_size);
}

}  // namespace

Z3aaLmpCropCoordinator::Z3aaLmpCropCoordinator(Size sensor_output_size, Deferrable<Size>& rgb_scaler_output_size,
                                               std::array<Deferrable<Size>, 3>& general_scaler_output_sizes,
                                               bool use_dds_crop)
    : sensor_output_size_(sensor_output_size) {
  rgb_scaler_output_size_.Follow(rgb_scaler_output_size);
  for (size_t i = 0; i < general_scaler_output_sizes.size(); ++i)
    general_scaler_output_sizes_[i].Follow(general_scaler_output_sizes[i]);
  if (use_dds_crop) {
    strategy_ = std::make_unique<Z3aaLmpDdsCropStrategy>();
  } else {
    strategy_ = std::make_unique<Z3aaLmpDdsNoCropStrategy>();
  }
}

StatusOr<Size> Z3aaLmpCropCoordinator::GetMaxSupportedCropSize(Size input_size) {
  CheckPreconditions(input_size);
  // Asks with the full frame as the crop. Process and GetAlignment use the answer as the smallest
  // crop that can be served, whatever the name suggests.
  return strategy_->GetMaxCropSize(input_size, MakeRequest(Rect(0, 0, input_size.width, input_size.height)));
}

StatusOr<Rect> Z3aaLmpCropCoordinator::Process(const Rect& crop, Size input_size, const PixelAlignment&) {
  CheckPreconditions(input_size);
  if (ChipFollowsAnyCrop()) return crop;
  // The divisions by the crop's width and by its fill below need a crop that is not empty.
  if (crop.width() <= 0 || crop.height() <= 0) return InvalidArgumentErrorBuilder() << "Empty crop " << crop;
  if (StatusOr<Rect> aligned = Evaluate(crop); aligned.ok()) return aligned;

  ASSIGN_OR_RETURN(const Size minimum, GetMaxSupportedCropSize(input_size));
  ASSIGN_OR_RETURN(Rect candidate, ExpandCropToMinimum(input_size, crop, minimum));
  while (true) {
    if (StatusOr<Rect> aligned = Evaluate(candidate); aligned.ok()) return aligned;
    const int32_t width = candidate.width() + kGrowthStep;
    // The height comes from the original crop, so rounding does not add up over the steps: for
    // 400x300, width 808 gives 606. The loop ends because the width rises each time and
    // GrowCropRect fails at the image's edge.
    const StatusOr<Rect> grown = GrowCropRect(candidate, {width, width * crop.height() / crop.width()}, input_size);
    if (!grown.ok()) return UnservableScalerSizesError(input_size, MakeRequest(crop));
    candidate = *grown;
  }
}

StatusOr<PixelAlignment> Z3aaLmpCropCoordinator::GetAlignment(const Rect& crop, Size input_size) {
  CheckPreconditions(input_size);
  if (ChipFollowsAnyCrop()) return PixelAlignment();
  ASSIGN_OR_RETURN(const Size minimum, GetMaxSupportedCropSize(input_size));
  if (crop.width() < minimum.width || crop.height() < minimum.height) {
    return InvalidArgumentError(
        fmt::format("Z3aa Scaler supported maximum crop {}X{} is smaller than requested crop {}X{}.", minimum.width,
                    minimum.height, crop.width(), crop.height()));
  }
  ASSIGN_OR_RETURN(const int ratio, strategy_->GetBdsDownsampleRatio(input_size, MakeRequest(crop)));
  // Scaler margins are even after the downscaler, and two pixels there span twice the ratio on the
  // sensor: a ratio of 4 gives 8.
  return PixelAlignment{2 * ratio, 2 * ratio};
}

void Z3aaLmpCropCoordinator::CheckPreconditions(Size image_size) const {
  CHECK(rgb_scaler_output_size_.HasValue());
  CHECK(general_scaler_output_sizes_[0].HasValue());
  CHECK_EQ(image_size, sensor_output_size_) << "For z3aa, scaler input size should be the same as sensor output";
}

ScalerChainRequest Z3aaLmpCropCoordinator::MakeRequest(const Rect& crop) const {
  // Floats, since integer division would turn the fractions below into 0.
  const float width = sensor_output_size_.width;
  const float height = sensor_output_size_.height;
  const NormalizedCrop normalized(crop.left() / width, crop.top() / height, crop.width() / width,
                                  crop.height() / height);
  ScalerChainRequest request = {.rgb = {rgb_scaler_output_size_.Get(), normalized}, .yuv = {}};
  for (const Deferrable<Size>& size : general_scaler_output_sizes_) {
    // Unknown sizes are left out, so a position in yuv need not be the scaler's number.
    if (size.HasValue()) request.yuv.push_back({size.Get(), normalized});
  }
  return request;
}

// The rectangle that the YUV scalers really take for this crop.
StatusOr<Rect> Z3aaLmpCropCoordinator::Evaluate(const Rect& crop) const {
  const ScalerChainRequest request = MakeRequest(crop);
  ASSIGN_OR_RETURN(const int ratio, strategy_->GetBdsDownsampleRatio(sensor_output_size_, request));
  ASSIGN_OR_RETURN(const int downsample, strategy_->GetYuvDownsample(sensor_output_size_, request, ratio));
  // The crop is rounded on the reduced image and scaled back. With 4000 columns and a total of 4,
  // a crop from 1012 to 3012 has margins 253 and 247 of 1000, made even as 252 and 246, and so
  // becomes 1008 to 3016.
  const int total = ratio * downsample;
  const ScalerPixelCrop taken = ComputeScalerCrop(DivideSize(sensor_output_size_, total), request.rgb.crop);
  return Rect(taken.left * total, taken.top * total, (taken.left + taken.size.width) * total,
              (taken.top + taken.size.height) * total);
}

}  // namespace rezaz
