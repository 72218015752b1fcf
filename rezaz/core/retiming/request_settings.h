// What a request's settings say about the frames that stand for it.
#pragma once

#include <cstdint>
#include <optional>

#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/core/data_types/graph_request.h"
#include "rezaz/core/data_types/hwl_types.h"
#include "rezaz/core/data_types/power_mode.h"

namespace rezaz {

// Empty ones for a request without settings.
const CameraMetadata& SettingsOf(const GraphRequestParam& param);

// The tag is the coordinator's, but an application can write it too: what is no mode counts as absent.
std::optional<PowerMode> GetRequestedPowerMode(const CameraMetadata& settings);
PowerMode GetThermalPowerMode(ThrottlingSeverity severity);
PowerModeUpdateInfo ReadPowerModeUpdateInfo(uint32_t request_id, const CameraMetadata& settings);

// A high-speed session that only previews asks for [30, 240]: the sensor makes eight frames for each request.
int64_t GetFramesPerRequest(const CameraMetadata& settings);

}  // namespace rezaz
