// Request settings as a user writes them.
#pragma once

#include <memory>
#include <span>
#include <string>

#include "platform/camera_framework/hal_camera_metadata.h"

namespace host {

// Each text is TAG=VALUE[,VALUE]..., with a tag's full name or its number; a rational is written 1/3 or 2. Vendor tags
// are known once the library has started. Null, and *error, for an unknown tag or a value that is not of its type.
std::unique_ptr<android::vorivu_camera_hal::HalCameraMetadata> ParseSettings(std::span<const std::string> texts,
                                                                             std::string* error);

// One line for each entry, as ParseSettings takes it, in the order of the names. Lists of tags are written by name.
std::string FormatSettings(const android::vorivu_camera_hal::HalCameraMetadata& metadata);

}  // namespace host
