// Counters that show in a trace what the algorithms think of a camera's frames: "light_kelvin (camera 2)".
#pragma once

#include <cstdint>
#include <string_view>

#include "platform/android/trace.h"

namespace rezaz::z3a {

// Ask this before anything is calculated for a counter. It costs one load.
inline bool IsTraced() { return atrace_is_tag_enabled(ATRACE_TAG_CAMERA); }

// Rounds.
void TraceCounter(std::string_view name, uint32_t camera_id, double value);

}  // namespace rezaz::z3a
