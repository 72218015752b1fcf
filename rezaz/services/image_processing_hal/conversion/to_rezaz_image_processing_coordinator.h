#pragma once

#include <vector>

#include "platform/android/services/image_processing.h"
#include "rezaz/api/status/status.h"
#include "rezaz/services/image_processing_coordinator/single_frame_processing.h"

namespace rezaz {

// Only the first request of a call, the first buffer and crop in it, and the first output buffer count; no other is
// taken in. InvalidArgument when one of them is wrong. Inputs are complete; the fences of outputs are pending.
StatusOr<std::vector<SingleFrameRequest>> ToRezazSingleFrameRequests(
    const std::vector<aidl::com::vorivu::android::imageprocessing::hal::SingleFrameRequest>& requests);
StatusOr<std::vector<SingleFrameResponse>> ToRezazSingleFrameResponses(
    const std::vector<aidl::com::vorivu::android::imageprocessing::hal::SingleFrameResponse>& responses);

}  // namespace rezaz
