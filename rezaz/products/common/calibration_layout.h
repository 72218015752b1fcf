// The blocks with which the factory starts every module's EEPROM: identity, white balance, lens distortion and shading.
#pragma once

#include <string_view>

#include "rezaz/controllers/calibration_data/calibration_data_config.h"

namespace rezaz {

// `name` must outlive the result. They end below 0x1000; a product may add blocks from there on.
CalibrationDataConfig MakeBasicCalibrationConfig(std::string_view name, const ModuleSpec& module, Size pixel_array,
                                                 FatpTag serial_number_tag);

}  // namespace rezaz
