// Describes a remote camera as a local one, so that the framework can use it.
#pragma once

#include <memory>

#include "rezaz/api/camera/camera_characteristics.h"

namespace rezaz {

// Of the remote camera count its active array, facing, orientation and the sizes of its YUV streams.
std::unique_ptr<CameraCharacteristics> MakeProxyCameraCharacteristics(const CameraCharacteristics& remote);

}  // namespace rezaz
