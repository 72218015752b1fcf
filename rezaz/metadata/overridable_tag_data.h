// Which tags of a request a later request may override. The tracking of overrides asks for every request.

#pragma once

#include <cstdint>
#include <span>

#include "rezaz/api/metadata/camera_metadata.h"

namespace rezaz {

struct OverridableTagData {
  int32_t type;  // a value of android.control.settingsOverride
  std::span<const uint32_t> tags;
};

// A constant; null when the request allows no override or asks for an unknown one.
const OverridableTagData* GetOverridableTagData(const CameraMetadata& request);

}  // namespace rezaz
