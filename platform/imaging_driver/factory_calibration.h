// Plays the factory: calibrates the simulated camera modules and programs their EEPROMs.
#pragma once

#include <span>
#include <string>

#include "platform/imaging_driver/camera_module.h"

namespace imaging_driver {

// Writes the file of each module's EEPROM into `eeprom_dir`, for MachineOptions; one that differs is replaced whole.
// The values are what a factory would measure on the simulated module: its answer to three lights, its falloff, and a
// lens without distortion. False, and errno, when a file cannot be written.
bool ProgramEeproms(const std::string& eeprom_dir, std::span<const CameraModuleSpec> modules = ProductModules());

}  // namespace imaging_driver
