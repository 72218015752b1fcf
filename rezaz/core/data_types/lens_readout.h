#pragma once

#include <cstdint>
#include <vector>

#include "platform/algorithms/z3a/z3a_coordinator.h"

namespace rezaz {

// Where the lens was while a frame was exposed, oldest first.
struct LensReadout {
  std::vector<RawFocusTarget> positions;
  std::vector<int64_t> timestamps;  // one for each position, ns of the boot clock
};

}  // namespace rezaz
