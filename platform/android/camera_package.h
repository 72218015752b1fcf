// On a phone the camera's library and tuning files come with its package. Here the build puts them beside the programs.
#pragma once

#include <filesystem>
#include <string_view>

namespace platform {

// Links the running program's directory, which has the libraries, and its tuning/<product>/ into the device's root.
// Files of the user's own that lie there already stay. False with errno set when the root cannot be written.
bool InstallCameraPackage(const std::filesystem::path& root, std::string_view product = "vistelpro");

}  // namespace platform
