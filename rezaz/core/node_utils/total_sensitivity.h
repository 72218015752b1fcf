// The gain by which the enhancement nodes judge a picture's noise.
#pragma once

#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {

// The ISO sensitivity of a result, with what was added after the RAW image. ISO 100 when it does not say; may be null.
inline float GetTotalSensitivity(const CameraMetadata* result) {
  constexpr int32_t kNominal = 100;
  if (result == nullptr) return kNominal;
  return static_cast<float>(result->GetFirst<int32_t>(ANDROID_SENSOR_SENSITIVITY).value_or(kNominal)) *
         result->GetFirst<int32_t>(ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST).value_or(kNominal) / kNominal;
}

}  // namespace rezaz
