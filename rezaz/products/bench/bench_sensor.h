// The sensors of the bench's modules, with Gorlan's registers.
//
// On an array of 2560 x 1920 pixels, mode 0 is 1280 x 960 and mode 1 is 1280 x 720, both binned; modes 2 and 3 are the
// same unbinned; modes 4 and 5 are mode 1 at 60 and 120 frames a second. The ultra-wide has only mode 0, 2048 x 1536,
// and mode 1, 2048 x 1152.
#pragma once

#include <memory>
#include <optional>

#include "rezaz/drivers/sensors/common/sensor_product.h"
#include "rezaz/drivers/sensors/sensor_module_info.h"

namespace rezaz {
class QmisClient;
class SensorDriver;
}  // namespace rezaz

namespace rezaz::bench {

SensorTables MakeSensorTables(const SensorModuleInfo& module);

std::unique_ptr<SensorDriver> MakeSensorDriver(std::unique_ptr<QmisClient> client, const SensorModuleInfo& module,
                                               const SensorDriverOptions& options,
                                               std::optional<uint8_t> module_revision);

}  // namespace rezaz::bench
