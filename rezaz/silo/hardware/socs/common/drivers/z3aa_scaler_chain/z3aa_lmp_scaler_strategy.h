// The two places at which the statistics engine's scaler chain can take a crop, for the crop coordinator.
#pragma once

#include "rezaz/silo/hardware/socs/common/drivers/z3aa_scaler_chain/z3aa_lmp_scale_crop.h"

namespace rezaz {

// A request has at least one YUV output.
class Z3aaLmpScalerStrategy {
 public:
  virtual ~Z3aaLmpScalerStrategy() = default;

  // The smallest crop that still fills the outputs; the request's own crops do not count.
  virtual StatusOr<Size> GetMaxCropSize(Size image_size, const ScalerChainRequest& request) const = 0;
  virtual StatusOr<int> GetYuvDownsample(Size image_size, ScalerChainRequest request, int bds_ratio) const = 0;
  // 2, 4 or 8.
  virtual StatusOr<int> GetBdsDownsampleRatio(Size image_size, ScalerChainRequest request) const = 0;
};

// Crops the Bayer input, before the downscaler.
class Z3aaLmpDdsCropStrategy final : public Z3aaLmpScalerStrategy {
 public:
  StatusOr<Size> GetMaxCropSize(Size image_size, const ScalerChainRequest& request) const override;
  StatusOr<int> GetYuvDownsample(Size image_size, ScalerChainRequest request, int bds_ratio) const override;
  StatusOr<int> GetBdsDownsampleRatio(Size image_size, ScalerChainRequest request) const override;
};

// Downscales the whole input and crops in each scaler, so one output can stay uncropped.
class Z3aaLmpDdsNoCropStrategy final : public Z3aaLmpScalerStrategy {
 public:
  StatusOr<Size> GetMaxCropSize(Size image_size, const ScalerChainRequest& request) const override;
  StatusOr<int> GetYuvDownsample(Size image_size, ScalerChainRequest request, int bds_ratio) const override;
  StatusOr<int> GetBdsDownsampleRatio(Size image_size, ScalerChainRequest request) const override;
};

// InvalidArgument with all the sizes.
Status UnservableScalerSizesError(Size image_size, const ScalerChainRequest& request);

}  // namespace rezaz
