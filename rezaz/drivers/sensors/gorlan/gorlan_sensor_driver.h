// The driver of the Gorlan sensor: 3280 x 2464 pixels, RAW10, with the CCS register map.
#pragma once

#include <memory>
#include <string_view>

#include "rezaz/drivers/sensors/common/sensor_generic_driver.h"
#include "rezaz/drivers/sensors/common/sensor_product.h"

namespace rezaz {

// Variant names of modules that have mode lists of their own.
inline constexpr std::string_view kGorlanFirstVariant = "fyx";
inline constexpr std::string_view kGorlanSecondVariants[] = {"f2", "f2plus"};

class GorlanSensorDriver : public SensorGenericDriver {
 public:
  GorlanSensorDriver(std::unique_ptr<QmisClient> client, const SensorModuleInfo& module,
                     const SensorDriverOptions& options);
  // For a sensor of the same family: see GorlanVariant.
  GorlanSensorDriver(std::unique_ptr<QmisClient> client, SensorTables tables, const SensorModuleInfo& module,
                     const SensorDriverOptions& options);
};

}  // namespace rezaz
