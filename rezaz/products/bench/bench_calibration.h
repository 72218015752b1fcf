// Which calibration each of the bench's modules has in its EEPROM.
#pragma once

#include "rezaz/api/camera/module_spec.h"

namespace rezaz {
struct CalibrationDataConfig;
}

namespace rezaz::bench {

// It lives as long as the process. The twin's describes the wide's EEPROM.
const CalibrationDataConfig* GetCalibrationConfig(const ModuleSpec& module);

}  // namespace rezaz::bench
