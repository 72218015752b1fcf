// What segmentation tells an application, as metadata.
#pragma once

#include <memory>

#include "rezaz/api/memory/image.h"
#include "rezaz/api/metadata/camera_metadata.h"

namespace rezaz {

// The mask of a portrait's subject. Without pixels when the mask has failed or cannot be mapped.
std::shared_ptr<CameraMetadata> MakePortraitMaskMetadata(const Image& mask);

}  // namespace rezaz
