// Turns the camera that 3A wishes for into votes.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string_view>
#include <vector>

#include "platform/algorithms/z3a/st_3a_overwrite.h"
#include "rezaz/controllers/multicam/selection/transition_table.h"

namespace rezaz {

std::string_view St3aOverwriteToString(St3aOverwrite overwrite);

// The first of the candidates that is there and can lead at that ratio.
std::optional<uint32_t> GetCameraIdByZoomRatio(float zoom_ratio, const LeadMinZoomRatios& zoom_min_map,
                                               std::initializer_list<std::optional<uint32_t>> candidates);

// A lead and perhaps a follower; none for a wish that cannot be met. From `tele_required_from` on the tele leads even
// when 3A would block it.
std::vector<ActivationVote> ConvertSt3aOverwrite(St3aOverwrite overwrite, float zoom_ratio,
                                                 uint32_t framework_request_id, const CameraRoles& roles,
                                                 const LeadMinZoomRatios& zoom_min_map,
                                                 std::optional<float> tele_required_from);

}  // namespace rezaz
