// The tone-map controls of a request and of its result, for the nodes whose blocks apply a tone curve.
#pragma once

#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tonemap_config.h"

namespace rezaz {

// InvalidArgument for a mode that is missing or not supported, and for a contrast curve that is missing.
StatusOr<TonemapConfig> ReadTonemapSettings(const CameraMetadata& request);

void WriteTonemapSettings(const TonemapConfig& tonemap, CameraMetadata& result);

}  // namespace rezaz
