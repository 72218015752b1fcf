// The device context of the bench; README.md says where a device or a feature is added.
#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "rezaz/products/common/product_device_context.h"

namespace rezaz {

class BenchDeviceContext : public ProductDeviceContext {
 public:
  static constexpr uint32_t kDeviceIdentifier = 18;  // names the product to tuning and algorithms

  static bool SupportsDevice(std::string_view device_name);

  // The opener is used during the call only.
  static StatusOr<std::unique_ptr<DeviceContext>> Create(const RealDeviceFactory& device_opener);

  static std::vector<SensorModuleInfo> GetSensorStaticDescriptions();
};

}  // namespace rezaz
