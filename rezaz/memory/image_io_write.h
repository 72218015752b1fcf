// Dumps the pixels of an image for debugging.
#pragma once

#include <memory>
#include <string>

#include "rezaz/api/memory/image.h"

namespace rezaz {

// The image's buffers one after the other, without format or size. `path` is one of the device.
Status WriteImageToFile(const std::shared_ptr<const Image>& image, const std::string& path);

}  // namespace rezaz
