// Reads the white-balance calibration of the LED flash in either of the forms that factories write. Paths are those of
// the device. Every failure is Internal, and gives no table.
#pragma once

#include <string_view>

#include "rezaz/api/calibration_data/led_flash_wb_calibration.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

// One AwbCalibrationPack, which may be empty. A ratio that it leaves out is 0.
StatusOr<LedFlashWbCalibration> ParseLedAwbCalibrationProto(std::string_view path);

// Lines such as "rear wide rg 0.61", two for each of at least one module.
StatusOr<LedFlashWbCalibration> ParseLedAwbCalibrationText(std::string_view path);

}  // namespace rezaz
