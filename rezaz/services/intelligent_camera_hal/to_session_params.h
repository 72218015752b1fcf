#pragma once

#include "platform/android/services/intelligent_camera.h"
#include "rezaz/controllers/intelligent_camera/intelligent_camera_controller.h"

namespace rezaz {

// A number that has no name becomes the enumeration's kUnknown, which no session accepts.
IntelligentCameraSessionParams ToSessionParams(
    const aidl::com::vorivu::android::rezaz::intelligentcamerahal::SessionParams& params);

}  // namespace rezaz
