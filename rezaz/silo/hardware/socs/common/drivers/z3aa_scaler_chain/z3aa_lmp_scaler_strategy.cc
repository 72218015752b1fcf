#include "rezaz/silo/hardware/socs/common/drivers/z3aa_scaler_chain/z3aa_lmp_scaler_strategy.h"

#include <algorithm>
#include <string>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/api/util/chip_revision.h"

namespace rezaz {
namespace {

Size LargestYuvOutputTimes(const ScalerChainRequest& request, int factor) {
  Size largest;
  for (const ScalerOutputRequest& yuv : request.yuv)
    largest = {std::max(largest.width, yuv.size.width * factor), std::max(largest.height, yuv.size.height * factor)};
  return largest;
}

void AddUncroppedOutput(ScalerChainRequest& request) { request.yuv.push_back({request.yuv.front().size, {}}); }

}  // namespace

Status UnservableScalerSizesError(Size image_size, const ScalerChainRequest& request) {
  std::string yuv_sizes;
  for (const ScalerOutputRequest& yuv : request.yuv)
    yuv_sizes += fmt::format("{}{}X{}", yuv_sizes.empty() ? "" : ", ", yuv.size.width, yuv.size.height);
  return InvalidArgumentError(
      fmt::format("Z3aa Scaler constraints cannot be satisfied with image size {}X{}, rgb_scaler size {}X{}, "
                  "general_scaler size {}.",
                  image_size.width, image_size.height, request.rgb.size.width, request.rgb.size.height, yuv_sizes));
}

StatusOr<Size> Z3aaLmpDdsCropStrategy::GetMaxCropSize(Size, const ScalerChainRequest& request) const {
  return LargestYuvOutputTimes(request, GetBdsRatio(0));
}

StatusOr<int> Z3aaLmpDdsCropStrategy::GetYuvDownsample(Size image_size, ScalerChainRequest request,
                                                       int bds_ratio) const {
  return FindYuvDownsample(DivideSize(image_size, bds_ratio), request.yuv, /*full_frame=*/true);
}

StatusOr<int> Z3aaLmpDdsCropStrategy::GetBdsDownsampleRatio(Size image_size, ScalerChainRequest request) const {
  ASSIGN_OR_RETURN(const int exponent, FindBdsDownsampleRatio(image_size, request, /*crop_before_dds=*/true));
  return GetBdsRatio(exponent);
}

StatusOr<Size> Z3aaLmpDdsNoCropStrategy::GetMaxCropSize(Size image_size, const ScalerChainRequest& request) const {
  for (const int ratio : {2, 4, 8, 16}) {
    const auto can_serve = [&](const ScalerOutputRequest& output) {
      return CheckScalerRatio(DivideSize(image_size, ratio), output.size, /*allow_8x=*/true).ok();
    };
    if (can_serve(request.rgb) && std::ranges::all_of(request.yuv, can_serve))
      return LargestYuvOutputTimes(request, ratio);
  }
  ScalerChainRequest all_three = request;
  all_three.yuv.resize(3);
  return UnservableScalerSizesError(image_size, all_three);
}

StatusOr<int> Z3aaLmpDdsNoCropStrategy::GetYuvDownsample(Size image_size, ScalerChainRequest request,
                                                         int bds_ratio) const {
  AddUncroppedOutput(request);
  return FindYuvDownsample(DivideSize(image_size, bds_ratio), request.yuv, /*full_frame=*/false);
}

StatusOr<int> Z3aaLmpDdsNoCropStrategy::GetBdsDownsampleRatio(Size image_size, ScalerChainRequest request) const {
  AddUncroppedOutput(request);
  if (kChipRevision <= ChipRevision::kRuzProA0) request.rgb.crop = NormalizedCrop();
  ASSIGN_OR_RETURN(const int exponent, FindBdsDownsampleRatio(image_size, request, /*crop_before_dds=*/false));
  return GetBdsRatio(exponent);
}

}  // namespace rezaz
