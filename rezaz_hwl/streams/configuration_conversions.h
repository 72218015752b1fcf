// What the framework's stream configuration says to the graph, and what the graph answers.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/controllers/powerhal/power_hal_session_config.h"
#include "rezaz/core/data_types/hwl_types.h"
#include "rezaz/utils/camera_mode/guess_camera_mode.h"
#include "rezaz_hwl/zch.h"

namespace rezaz {

// Empty also without parameters.
template <typename T>
std::span<const T> GetSessionParameter(const zch::StreamConfiguration& config, uint32_t tag) {
  return config.session_params != nullptr ? config.session_params->Get<T>(tag) : std::span<const T>();
}

// Null without parameters.
std::shared_ptr<const CameraMetadata> CopySessionParameters(const zch::StreamConfiguration& config);

// Nothing, with the reason logged, when a value has no counterpart.
std::optional<std::vector<HwlStreamInfo>> ConvertStreams(const std::vector<zch::Stream>& streams, uint32_t camera_id,
                                                         const std::vector<uint32_t>& physical_camera_ids);

PowerHalSessionConfig MakePowerHints(const zch::StreamConfiguration& request_config,
                                     const zch::StreamConfiguration& overall_config, AppType app_type,
                                     bool is_front_camera);

// The stream as the graph serves it. Fatal for a format that the framework does not know.
zch::HalStream MakeHalStream(const zch::Stream& stream, const HalStreamInfo& info);

// Whether a graph that was built with the old session parameters can run on with the new ones. `is_batched`: requests
// enter it in batches.
bool CanGraphFollow(const zch::HalCameraMetadata& old_params, const zch::HalCameraMetadata& new_params,
                    zch::StreamConfigurationMode mode, bool is_batched);

}  // namespace rezaz
