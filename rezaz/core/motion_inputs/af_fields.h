#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "rezaz/core/data_types/af_frame_data.h"

namespace rezaz {

// What stabilisation and rectification want to know of focus.
struct AfFields {
  float focus_distance = 0;          // dioptres
  std::optional<uint32_t> af_state;  // an ANDROID_CONTROL_AF_STATE
  // Three values; the last two are published with the result of stabilisation.
  std::optional<std::array<float, 3>> object_distance_range;
};

AfFields ReadAfFields(const AfFrameData& data);

}  // namespace rezaz
