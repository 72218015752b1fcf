// The display and clock files of a phone, as plain files that a test or a user may change.
#pragma once

#include <string>
#include <string_view>

namespace platform {
// `root` is the directory that the device's paths lie under. Existing files are kept.
bool CreateSysfsNodes(const std::string& root);  // false with errno; refuses an empty root

// Off, LP, MP, On or HBM, of the primary display. Readers never see half of it. False with errno.
bool SetDisplayState(const std::string& root, std::string_view state);
}  // namespace platform
