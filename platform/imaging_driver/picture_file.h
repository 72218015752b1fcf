// The user's own picture as a scene.
#pragma once

#include <optional>
#include <string>

#include "platform/imaging_driver/chart.h"

namespace imaging_driver {

// Reads a JPEG file, or a binary PPM file of 8 or 16 bits, as sRGB. Nothing, and one line in *error, when it is neither
// or is damaged. A JPEG picture stands upright, as its Exif data say, and one far larger than any sensor is reduced.
std::optional<Picture> ReadPictureFile(const std::string& path, std::string* error);

}  // namespace imaging_driver
