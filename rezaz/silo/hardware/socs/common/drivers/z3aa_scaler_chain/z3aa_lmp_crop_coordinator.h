// Tells a camera's crop calculator which crops the statistics engine's scalers can follow. Their output sizes are fixed
// when the graph is built, while the crop changes from request to request.
#pragma once

#include <array>
#include <memory>

#include "rezaz/silo/hardware/socs/common/drivers/z3aa_scaler_chain/z3aa_lmp_scaler_strategy.h"
#include "rezaz/utils/deferrable.h"
#include "rezaz/utils/scaler/crop_coordinator.h"

namespace rezaz {

// Thread-safe. The RGB size and the first general size must be known, and the input size must be the sensor's, when it
// is asked; anything else is fatal.
class Z3aaLmpCropCoordinator final : public CropCoordinator {
 public:
  // Follows the deferrable sizes. `use_dds_crop`: the Bayer input is cropped before it is downscaled.
  Z3aaLmpCropCoordinator(Size sensor_output_size, Deferrable<Size>& rgb_scaler_output_size,
                         std::array<Deferrable<Size>, 3>& general_scaler_output_sizes, bool use_dds_crop);

  StatusOr<Size> GetMaxSupportedCropSize(Size input_size) override;
  // Aligns the crop, after growing it around its centre until it can be served.
  StatusOr<Rect> Process(const Rect& crop, Size input_size, const PixelAlignment& alignment) override;
  StatusOr<PixelAlignment> GetAlignment(const Rect& crop, Size input_size) override;

 private:
  void CheckPreconditions(Size image_size) const;
  ScalerChainRequest MakeRequest(const Rect& crop) const;
  StatusOr<Rect> Evaluate(const Rect& crop) const;

  const Size sensor_output_size_;
  Deferrable<Size> rgb_scaler_output_size_;
  std::array<Deferrable<Size>, 3> general_scaler_output_sizes_{Deferrable<Size>(), Deferrable<Size>(),
                                                               Deferrable<Size>()};
  std::unique_ptr<Z3aaLmpScalerStrategy> strategy_;
};

}  // namespace rezaz
