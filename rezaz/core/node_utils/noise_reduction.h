// What a request wants of noise reduction, for the nodes that must agree on it.
#pragma once

#include "rezaz/core/data_types/request_payload.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {

// Whether the frame passes temporal denoising by. The image pipe and the merge block ask the same question: over a link
// one would else wait for the other. The request may be null, as when it was dropped.
inline bool IsNoiseReductionOff(const RequestPayload* request) {
  return request != nullptr && request->request_metadata() != nullptr &&
         request->request_metadata()->GetFirst<uint8_t>(ANDROID_NOISE_REDUCTION_MODE) ==
             ANDROID_NOISE_REDUCTION_MODE_OFF;
}

}  // namespace rezaz
