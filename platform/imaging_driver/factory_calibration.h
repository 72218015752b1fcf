// Plays the factory: calibrates the simulated camera modules and programs their EEPROMs.
#pragma once

#include <string>
#include <string_view>

namespace imaging_driver {

// Writes the file of each EEPROM of the product into `eeprom_dir`, for MachineOptions; one that differs is replaced
// whole. The values are what a factory would measure on the simulated module: its answer to three lights, its falloff,
// and a lens without distortion. False, and errno, when a file cannot be written or there is no such product.
bool ProgramEeproms(const std::string& eeprom_dir, std::string_view product = "vistelpro");

}  // namespace imaging_driver
