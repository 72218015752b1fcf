// Whether frames are denoised, for the nodes that must agree on it. Their request input lists
// ANDROID_NOISE_REDUCTION_MODE.
#pragma once

#include "rezaz/core/data_types/request_payload.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {

// What the request says alone, for the image pipe, whose link has a say of its own. The request may be null, as when it
// was dropped.
inline bool IsNoiseReductionOff(const RequestPayload* request) {
  return request != nullptr && request->request_metadata() != nullptr &&
         request->request_metadata()->GetFirst<uint8_t>(ANDROID_NOISE_REDUCTION_MODE) ==
             ANDROID_NOISE_REDUCTION_MODE_OFF;
}

// Whether the frame passes temporal denoising by: its request wants none, or the device is too hot or the scene too
// bright for it.
inline bool PassesDenoisingBy(const EffectivePowerMode& power_mode, int64_t frame_number, const RequestPayload* request,
                              const ExposureConfig* exposure = nullptr) {
  return IsNoiseReductionOff(request) ||
         power_mode.IsBypassed(ThrottleFeature::kTnrDenoise, frame_number, /*request_metadata=*/nullptr, exposure);
}

}  // namespace rezaz
