// Matches a stream configuration against a camera's lists of combinations that it cannot serve, or only in a part of
// its zoom range.
#pragma once

#include <memory>
#include <vector>

#include "rezaz/api/camera/session_setting_combination.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/status/status.h"
#include "rezaz_hwl/zch.h"

namespace rezaz {

// Whether every part of the combination is met. InvalidArgument when either side cannot be evaluated.
StatusOr<bool> MatchSessionSettingCombination(const zch::StreamConfiguration& config,
                                              const SessionSettingCombination& combination);

// The list may be null. An entry that cannot be evaluated does not match.
bool MatchesUnsupportedCombination(const zch::StreamConfiguration& config,
                                   const std::vector<std::shared_ptr<const SessionSettingCombination>>* combinations);

struct SessionZoom {
  float min_ratio = 1;
  float max_ratio = 1;
  float max_digital_zoom = 1;
};

// The camera's whole zoom range. Internal when the characteristics are null or lack it.
StatusOr<SessionZoom> InitializeSessionCharacteristics(const CameraMetadata* characteristics);

// Narrows `*zoom` by every combination that the camera's own streams match, without those of physical cameras. False
// when nothing is left.
bool LimitSessionZoom(const zch::StreamConfiguration& config, const std::vector<ZoomLimitedCombination>& combinations,
                      SessionZoom* zoom);

}  // namespace rezaz
