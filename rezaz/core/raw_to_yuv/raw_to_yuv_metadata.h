// Between a capture request and the image pipe: the controls that it obeys, and the result that it reports.
#pragma once

#include <memory>
#include <optional>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/status/status.h"
#include "rezaz/controllers/raw_to_yuv/raw_to_yuv_settings.h"

namespace rezaz {

// InvalidArgument for a control that is missing or has a value that is not supported.
StatusOr<RawToYuvRequestSettings> ReadRawToYuvRequestSettings(const CameraMetadata& request);

void WriteRawToYuvResultSettings(const RawToYuvRequestSettings& settings, const std::optional<Rect>& crop_region,
                                 CameraMetadata& result);

}  // namespace rezaz
