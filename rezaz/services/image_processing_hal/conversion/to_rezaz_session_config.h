#pragma once

#include "platform/android/services/image_processing.h"
#include "rezaz/api/status/status.h"
#include "rezaz/services/image_processing_coordinator/single_frame_processing.h"

namespace rezaz {

// The first of the client's configurations counts. InvalidArgument without one, and for a missing pixel format.
StatusOr<SingleFrameProcessingConfig> ToRezazSessionConfig(
    const aidl::com::vorivu::android::imageprocessing::common::sessionconfig::SessionConfig& config);

}  // namespace rezaz
