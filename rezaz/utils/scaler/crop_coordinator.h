// Knows which crops of the sensor's output the scalers of another block can follow. A CropCalculator asks it, so that
// picture and statistics show the same region.
#pragma once

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/status/status.h"
#include "rezaz/utils/scaler/scaler_spec.h"

namespace rezaz {

class CropCoordinator {
 public:
  virtual ~CropCoordinator() = default;

  // The crop of the highest zoom, which is the smallest.
  virtual StatusOr<Size> GetMaxSupportedCropSize(Size input_size) = 0;

  // A crop near `crop` that can be followed.
  virtual StatusOr<Rect> Process(const Rect& crop, Size input_size, const PixelAlignment& alignment) = 0;

  // What crops of about that size must keep. Fails for one that has to be processed first.
  virtual StatusOr<PixelAlignment> GetAlignment(const Rect& crop, Size input_size) = 0;
};

}  // namespace rezaz
