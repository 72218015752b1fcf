// Decides how the buffers of the framework's streams have to be made: their format, usage and number.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/sensor/exposure_mode.h"
#include "rezaz/core/data_types/hwl_types.h"

namespace rezaz {

using FrameRateRange = std::optional<rezaz_api::Range<float>>;

// The parameters may be null.
FrameRateRange GetFrameRateRange(const CameraMetadata* session_params);

// One record for each stream. Gives implementation-defined streams their real format, in `streams` too.
std::vector<HalStreamInfo> DeriveHalStreamInfos(std::vector<HwlStreamInfo>& streams, FrameRateRange frame_rate_range,
                                                bool use_video_format_variants);

// Sets the format, and with it the usage bit that keeps the graphics allocator from compressing it.
void SetOverrideFormat(HalPixelFormat format, HalStreamInfo& stream);

}  // namespace rezaz
