// The directory that stands for a phone's file system.
#pragma once

#include <filesystem>
#include <string>

#include "host/device.h"

namespace host {

std::filesystem::path ProgramDirectory();

// The one that "ro.hardware" names; the tablet for a name that is unknown.
const Device& CurrentDevice();

// Fills the directory with what a phone has before its camera first starts, keeps what is there already, and makes it
// the root of the library's file names. An empty `root` means the one that the properties name, else the device's
// beside the program. False, and *error, when it cannot be written.
bool SetUpDeviceRoot(std::filesystem::path root, std::string* error);

}  // namespace host
