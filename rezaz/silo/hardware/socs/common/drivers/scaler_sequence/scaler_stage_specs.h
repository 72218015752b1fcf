// What the three stages of a scaler can do. The first serves all outputs; each output has the other two for itself.
#pragma once

#include "rezaz/utils/scaler/scaler_spec.h"

namespace rezaz {

struct ScalerStageSpecs {
  ScalerSpec crop_and_up_scaler;
  ScalerSpec crop_and_scaler;
  ScalerSpec down_scaler;
};

// What the second does to the result of the first; for one output.
ScalerSpec CombineScalerSpecs(const ScalerSpec& first, const ScalerSpec& second);
ScalerSpec CombineScalerSpecs(const ScalerStageSpecs& stages);

}  // namespace rezaz
