#pragma once

#include <algorithm>
#include <cstdint>

#include "rezaz/core/data_types/multicam_state.h"

namespace rezaz {

// Whether that camera only accompanies another in the request. The samples of the phone's motion sensors are then
// queried by the other.
inline bool IsFollower(const MulticamState& state, uint32_t camera_number) {
  const auto count = std::min<size_t>(state.num_followers, state.followers.size());
  return state.num_active_cameras >= 2 &&
         std::ranges::any_of(state.followers.begin(), state.followers.begin() + count,
                             [&](const MulticamState::Follower& f) { return f.camera_id == camera_number; });
}

}  // namespace rezaz
