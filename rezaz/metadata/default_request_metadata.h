// Turns the default settings of a request template into the metadata that the framework gets for it.

#pragma once

#include <cstdint>

#include "absl/container/flat_hash_set.h"
#include "rezaz/api/camera/default_request_settings.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

// Writes the settings whose tags are allowed, which are usually the camera's request keys.
Status BuildDefaultRequestMetadata(const DefaultRequestSettings& settings, const absl::flat_hash_set<uint32_t>& allowed,
                                   CameraMetadata* metadata);

}  // namespace rezaz
