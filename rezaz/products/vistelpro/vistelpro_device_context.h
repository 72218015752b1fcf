// The device context of the tablet. It adds only data to that of its chip: its two camera modules and its choices.
#pragma once

#include <cstdint>

#include "rezaz/products/common/product_device_context.h"

namespace rezaz {

class VistelProDeviceContext : public ProductDeviceContext<VistelProDeviceContext> {
 public:
  static constexpr char kDeviceName[] = "vistelpro";
  static constexpr uint32_t kDeviceIdentifier = 0xEA089015;  // names the product to tuning and algorithms

  static ProductSetup MakeSetup();
};

}  // namespace rezaz
