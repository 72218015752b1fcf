#include "platform/algorithms/z3a/camera_trace.h"

#include <fmt/format.h>

#include "rezaz/api/util/saturating_cast.h"

namespace rezaz::z3a {

void TraceCounter(std::string_view name, uint32_t camera_id, double value) {
  atrace_int64(ATRACE_TAG_CAMERA, fmt::format("{} (camera {})", name, camera_id).c_str(),
               SaturatingRound<int64_t>(value));
}

}  // namespace rezaz::z3a
