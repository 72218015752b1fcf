// The short name by which the hardware layer knows the camera framework, and the framework's way to report errors.
#pragma once

#include "platform/android/utils.h"
#include "platform/camera_framework/hal_types.h"

namespace rezaz {

namespace zch = ::android::vorivu_camera_hal;

using ::android::OK;
using ::android::status_t;

}  // namespace rezaz
