// Plays the factory: calibrates the simulated camera modules and programs their EEPROMs.
#pragma once

#include <string>

namespace imaging_driver {

// Writes the file of each EEPROM that has none yet into `eeprom_dir`, for MachineOptions. The values are what a factory
// would measure on the simulated sensor: its answer to three lights, and a lens without shading or distortion. False,
// and errno, when a file cannot be written.
bool ProgramEeproms(const std::string& eeprom_dir);

}  // namespace imaging_driver
