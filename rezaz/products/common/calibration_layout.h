// Reads the blocks with which the factory programs the EEPROMs of camera modules. EepromLayout says where they are.
#pragma once

#include <initializer_list>
#include <string_view>

#include "platform/imaging_driver/eeprom_layout.h"
#include "rezaz/controllers/calibration_data/calibration_data_config.h"

namespace rezaz {

using imaging_driver::EepromLayout;

// What every module has: identity, white balance, lens distortion and shading. `name` must outlive the result.
CalibrationDataConfig MakeBasicCalibrationConfig(std::string_view name, const ModuleSpec& module, Size pixel_array,
                                                 FatpTag serial_number_tag, const EepromLayout& layout = {});

// Of a module with an actuator, and of one with phase detection, whose kinds all turn into a defocus alike.
FocusCalibrationLayout FocusLayout(const EepromLayout& layout = {});
PdafCalibrationLayouts PhaseDetectionLayouts(std::initializer_list<PdDataType> types, const EepromLayout& layout = {});

}  // namespace rezaz
