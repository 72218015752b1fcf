#include "rezaz/silo/hardware/socs/common/drivers/scaler_sequence/scaler_stage_specs.h"

#include <algorithm>
#include <numeric>

namespace rezaz {

ScalerSpec CombineScalerSpecs(const ScalerSpec& first, const ScalerSpec& second) {
  const float low = first.supported_scale_ratio.min * second.supported_scale_ratio.min;
  const float high = first.supported_scale_ratio.max * second.supported_scale_ratio.max;
  return {.supported_scale_ratio = {std::min(low, high), std::max(low, high)},
          .alignment = {std::lcm(first.alignment.crop_start, second.alignment.crop_start),
                        std::lcm(first.alignment.size, second.alignment.size)}};
}

ScalerSpec CombineScalerSpecs(const ScalerStageSpecs& stages) {
  return CombineScalerSpecs(CombineScalerSpecs(stages.crop_and_up_scaler, stages.crop_and_scaler), stages.down_scaler);
}

}  // namespace rezaz
