// How graph builders ask a controller or a driver that has a scaler what it can do.
#pragma once

#include <vector>

#include "rezaz/utils/scaler/scaler_spec.h"

namespace rezaz {

class ScalerSpecProvider {
 public:
  virtual ~ScalerSpecProvider() = default;

  // One for each scaler. From any thread.
  virtual std::vector<ScalerSpec> GetScalerSpecs() const = 0;
};

}  // namespace rezaz
