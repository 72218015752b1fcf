// The device context of the bench; README.md says where a device or a feature is added.
#pragma once

#include <cstdint>

#include "rezaz/products/common/product_device_context.h"

namespace rezaz {

class BenchDeviceContext : public ProductDeviceContext<BenchDeviceContext> {
 public:
  static constexpr char kDeviceName[] = "bench";
  static constexpr uint32_t kDeviceIdentifier = 18;  // names the product to tuning and algorithms

  static ProductSetup MakeSetup();
  void AddOwnControllers();
};

}  // namespace rezaz
