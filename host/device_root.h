// The directory that stands for a phone's file system.
#pragma once

#include <filesystem>
#include <string>

namespace host {

std::filesystem::path ProgramDirectory();

// Fills the directory with what a phone has before its camera first starts, keeps what is there already, and makes it
// the root of the library's file names. An empty `root` means the one that the properties name, else camera_root beside
// the program. False, and *error, when it cannot be written.
bool SetUpDeviceRoot(std::filesystem::path root, std::string* error);

}  // namespace host
