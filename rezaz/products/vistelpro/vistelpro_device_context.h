// The device context of the tablet. It adds only data to that of its chip: its two camera modules and its choices.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "rezaz/products/common/product_device_context.h"

namespace rezaz {

class VistelProDeviceContext : public ProductDeviceContext {
 public:
  static constexpr uint32_t kDeviceIdentifier = 0xEA089015;  // names the product to tuning and algorithms

  static bool SupportsDevice(std::string_view device_name);

  // The opener is used during the call only.
  static StatusOr<std::unique_ptr<DeviceContext>> Create(const RealDeviceFactory& device_opener);

  static std::vector<SensorModuleInfo> GetSensorStaticDescriptions();  // rear, front
};

// The driver of both modules, whatever their revision.
std::unique_ptr<SensorDriver> MakeSensorDriver(std::unique_ptr<QmisClient> client, const SensorModuleInfo& description,
                                               const SensorDriverOptions& options,
                                               std::optional<uint8_t> module_revision);

}  // namespace rezaz
