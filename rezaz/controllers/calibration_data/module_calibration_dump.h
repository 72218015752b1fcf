// Writes all that is known of a module's calibration into files, for the factory and for debugging.
#pragma once

#include <string>

#include "rezaz/controllers/calibration_data/module_calibration.h"

namespace rezaz {

// Each path is `directory`, the module's name and a suffix for the kind. Every outcome is logged; no failure keeps the
// other files from being written.
void DumpModuleCalibration(const CalibrationDataConfig& config, const ModuleCalibration& data,
                           const StatusOr<Span<const EepromImage>>& raw_blocks, const std::string& directory);

}  // namespace rezaz
