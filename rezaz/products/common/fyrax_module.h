// The camera module with a Gorlan sensor behind a fixed lens and an EEPROM, as the tablet has it twice. Other products
// may have it too.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "rezaz/api/camera/module_spec.h"
#include "rezaz/drivers/sensors/sensor_module_info.h"
#include "rezaz/products/common/product_device_context.h"

namespace rezaz {

inline constexpr ModuleSpec kFyraxRear = {.position = CameraPosition::kRear};
inline constexpr ModuleSpec kFyraxFront = {.position = CameraPosition::kFront};

// For its sensor's driver and its characteristics. The argument is one of the two above.
SensorModuleInfo DescribeFyraxModule(const ModuleSpec& module);

// Where its EEPROM has its calibration. It lives as long as the process.
const CalibrationDataConfig* GetFyraxCalibrationConfig(CameraPosition position);

// Adds its sensor and its EEPROM.
void AddFyraxModule(const ModuleSpec& module, ProductSetup& setup);

std::unique_ptr<SensorDriver> MakeSensorDriver(std::unique_ptr<QmisClient> client, const SensorModuleInfo& description,
                                               const SensorDriverOptions& options,
                                               std::optional<uint8_t> module_revision);

}  // namespace rezaz
