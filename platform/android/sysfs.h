// The display and clock files of a phone, as plain files that a test or a user may change.
#pragma once

#include <string>

namespace platform {
// `root` is the directory that the device's paths lie under. Existing files are kept.
bool CreateSysfsNodes(const std::string& root);  // false with errno; refuses an empty root
}  // namespace platform
