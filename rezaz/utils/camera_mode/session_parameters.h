// Reads of session parameters and request settings that may be null.
#pragma once

#include <algorithm>
#include <optional>

#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/sensor/exposure_mode.h"

namespace rezaz {

template <typename T>
std::optional<T> GetSessionParameter(const CameraMetadata* parameters, Tag<T> tag) {
  return parameters != nullptr ? parameters->GetFirst(tag) : std::nullopt;
}

// A byte that is there and not 0.
inline bool IsSessionSwitchOn(const CameraMetadata* parameters, Tag<uint8_t> tag) {
  return GetSessionParameter(parameters, tag).value_or(0) != 0;
}

// In frames a second, the smaller first; 7.5 to 30 when none is asked for.
inline rezaz_api::Range<float> GetAeTargetFpsRange(const CameraMetadata* metadata) {
  constexpr rezaz_api::Range<float> kDefault = {7.5f, 30};
  if (metadata == nullptr) return kDefault;
  const auto range = metadata->GetEntryData<int32_t>(ANDROID_CONTROL_AE_TARGET_FPS_RANGE);
  if (range.size() < 2) return kDefault;
  return {static_cast<float>(std::min(range[0], range[1])), static_cast<float>(std::max(range[0], range[1]))};
}

}  // namespace rezaz
